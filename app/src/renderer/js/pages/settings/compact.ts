/** Sections of one panel that are little more than their rows. */
import { button, settingRow } from '../../components/widgets.js'
import { pageContext } from './open-page.js'
import { choiceRow, sectionPanel, sliderRow, toggleRow } from './rows.js'

export function general(): HTMLElement {
  return sectionPanel(
    'Opening and closing',
    'What happens when you open the launcher, and when you close it.',
    [
      choiceRow('general.startPage', 'First page', 'What you see when the launcher opens.', [
        { value: 'home', label: 'Home' },
        { value: 'instances', label: 'Instances' },
        { value: 'mods', label: 'Mods' },
        { value: 'servers', label: 'Servers' },
      ]),
      toggleRow('general.launchOnStartup', 'Start with the computer', 'Opens when you switch it on.'),
      toggleRow(
        'general.discordRichPresence',
        'Show on Discord what I play',
        'Friends see which version it is.',
      ),
      toggleRow('general.checkUpdatesOnStartup', 'Look for a new version at start'),
      settingRow({
        title: 'First steps',
        hint: 'Set the launcher up again, one question at a time.',
        control: button({
          label: 'Go through them…',
          size: 'sm',
          onClick: async () => {
            const { open } = await import('../../components/wizard.js')
            void open(pageContext())
          },
        }),
      }),
    ],
  )
}

export function performance(): HTMLElement {
  return sectionPanel('Lighter and faster', 'These change the launcher, not the game.', [
    toggleRow('performance.lowMemoryMode', 'Low memory mode', 'Drops blur, grain and everything that moves.'),
    toggleRow(
      'performance.hardwareAcceleration',
      'Draw with the graphics card',
      'Switch off if the window flickers. Counts from the next start.',
    ),
    toggleRow('performance.watchFilesystem', 'Watch the mods folder', 'Mods you copy there appear at once.'),
    choiceRow('performance.animationQuality', 'Effects', 'Shadows, and how much floats in the air.', [
      { value: 'high', label: 'Full' },
      { value: 'medium', label: 'Fewer' },
      { value: 'low', label: 'Few' },
    ]),
    sliderRow(
      'performance.maxConcurrentDownloads',
      'Downloads at once',
      'Fewer leave room for others in the house.',
      { min: 1, max: 24, unit: 'files' },
    ),
    sliderRow('performance.frameRateCap', 'FPS limit', '0 follows the screen.', {
      min: 0,
      max: 144,
      unit: 'fps',
    }),
  ])
}

export function downloads(): HTMLElement {
  return sectionPanel('Files', undefined, [
    toggleRow('downloads.verifyChecksums', 'Check every file', 'Finds broken ones before the game does.'),
    sliderRow('downloads.retries', 'Further tries', 'When a download breaks off.', { min: 0, max: 10 }),
  ])
}

export function notifications(): HTMLElement {
  return sectionPanel('Messages', undefined, [
    toggleRow('notifications.toasts', 'Messages in the corner', 'They leave by themselves.'),
    toggleRow('notifications.badgeUnlocks', 'Earned badges', 'A message for each new one.'),
    toggleRow(
      'notifications.doNotDisturb',
      'Do not disturb',
      'Nothing pops up. The bell at the top keeps what matters.',
    ),
  ])
}
