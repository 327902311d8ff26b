/** Sections of one panel that are little more than their rows. */
import { button, settingRow } from '../../components/widgets/index.js'
import { pageContext } from './open-page.js'
import { choiceRow, rangeRow, sectionPanel, sliderRow, toggleRow } from './rows.js'

/**
 * Builds new elements at each call. The rows get the dotted path of a setting and not its value,
 * so reading and saving are left to the row helpers. The setup row is the exception: it belongs to
 * no setting and only holds a button.
 */
export function general(): HTMLElement {
  // In a choice, `value` is what the setting holds and `label` is what the player reads. A label
  // can be reworded on its own, but renaming a value such as 'last' would leave settings saved
  // with the old name without a matching option.
  return sectionPanel('Opening and closing', 'How the launcher comes and goes.', [
    choiceRow('general.startPage', 'First page', 'What you see when the launcher opens.', [
      { value: 'last', label: 'Where I left off' },
      { value: 'home', label: 'Home' },
      { value: 'instances', label: 'Instances' },
      { value: 'servers', label: 'Servers' },
    ]),
    toggleRow('general.launchOnStartup', 'Start with the computer'),
    toggleRow(
      'general.minimizeToTray',
      'Leave the taskbar when minimised',
      'To get the window back, start the launcher again.',
    ),
    toggleRow(
      'general.closeToTray',
      'Keep running in the background when closed',
      'Downloads and the game go on. To see the window or to quit, start the launcher again.',
    ),
    toggleRow(
      'general.discordRichPresence',
      'Show what I’m playing on Discord',
      'Friends also see the version.',
    ),
    toggleRow('general.checkUpdatesOnStartup', 'Check for updates at startup'),
    settingRow({
      title: 'Setup',
      hint: 'Set the launcher up again, one question at a time.',
      control: button({
        label: 'Run setup again…',
        size: 'sm',
        onClick: openFirstSteps,
      }),
    }),
  ])
}

/**
 * Serves as the click handler of the setup button, so drawing the section doesn't need the wizard.
 */
async function openFirstSteps(): Promise<void> {
  // The wizard is loaded at the first click. Later clicks get the same module again from the
  // module cache.
  const { open } = await import('../../components/wizard/index.js')
  // The context is read after the import has finished, so the wizard gets the one of that moment.
  // `void` means that nobody here waits for what `open` returns.
  void open(pageContext())
}

export function performance(): HTMLElement {
  // Titles matter beyond their wording: the settings page finds the row to jump to by its exact
  // title, and takes the first that matches. Keep them distinct within a section.
  return sectionPanel('For slower computers', 'These change the launcher, not the game.', [
    toggleRow('performance.lowMemoryMode', 'Low memory mode', 'Drops blur, grain and everything that moves.'),
    toggleRow(
      'performance.hardwareAcceleration',
      'Draw with the graphics card',
      'Switch off if the window flickers. Needs a restart.',
    ),
    toggleRow(
      'performance.cacheAssets',
      'Keep downloaded pictures',
      'Mod pictures show up faster next time. Needs a restart.',
    ),
    toggleRow('performance.watchFilesystem', 'Watch the mods folder', 'Mods you copy there appear at once.'),
    choiceRow('performance.animationQuality', 'Effects', 'Blurred panels, and how much floats in the air.', [
      { value: 'high', label: 'Full' },
      { value: 'medium', label: 'Medium' },
      { value: 'low', label: 'Low' },
    ]),
    sliderRow(
      'performance.maxConcurrentDownloads',
      'Downloads at once',
      'Lower it if others at home need the internet. Above 16 makes no difference.',
      { min: 1, max: 24, unit: 'files' },
    ),
    rangeRow('performance.frameRateCap', 'FPS limit', 'For what floats behind the pages.', {
      min: 0,
      max: 144,
      // The slider goes down to 0, which means no limit, so that end gets a word: 0 shows “None”,
      // while 60 shows “60 fps”.
      format: value => (value === 0 ? 'None' : `${value} fps`),
    }),
  ])
}

export function downloads(): HTMLElement {
  // The second argument is the panel's hint. It has to be passed as `undefined` when there is
  // none, because the rows come third.
  return sectionPanel('Files', undefined, [
    toggleRow('downloads.verifyChecksums', 'Check every file', 'Finds broken ones before the game does.'),
    sliderRow('downloads.retries', 'Extra tries', 'When a download breaks off.', { min: 0, max: 10 }),
    toggleRow(
      'downloads.keepInstallers',
      'Keep downloaded mods',
      'Installing one again, or for another instance, takes no second download.',
    ),
    choiceRow('downloads.mirror', 'Fabric API from', 'Most mods need it. Automatic tries both places.', [
      { value: 'auto', label: 'Automatic' },
      { value: 'official', label: 'Mod catalogue' },
      { value: 'fabric', label: 'Its makers first' },
    ]),
    toggleRow(
      'downloads.pauseOnMetered',
      'Don’t download on mobile data',
      'Games download once you’re on another connection.',
    ),
  ])
}

export function notifications(): HTMLElement {
  return sectionPanel('Messages', undefined, [
    toggleRow('notifications.toasts', 'Messages in the corner', 'They leave by themselves.'),
    toggleRow('notifications.sounds', 'Sounds', 'One soft note for each message.'),
    toggleRow('notifications.updaterAlerts', 'Updates of the launcher'),
    toggleRow('notifications.badgeUnlocks', 'Earned badges', 'A message for each new one.'),
    toggleRow('notifications.downloadComplete', 'Finished downloads'),
    toggleRow(
      'notifications.doNotDisturb',
      'Do not disturb',
      'Nothing pops up by itself. The bell at the top keeps warnings and errors.',
    ),
  ])
}
