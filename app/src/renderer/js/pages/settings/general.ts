/*
 * Builds the section about how the launcher starts, closes and stays in the background. Its
 * toggles and the choice of the first page are tied to settings by path alone. The last row starts
 * the setup wizard instead, and hands it the context of the open page.
 */
import { button, settingRow } from '../../components/widgets/index.js'
import { open as openFirstSteps } from '../../components/wizard/index.js'
import { pageContext } from './open-page.js'
import { choiceRow, sectionPanel, toggleRow } from './rows.js'

export function general(): HTMLElement {
  // The row titles also serve as keys: the settings page looks for them when it jumps to a
  // setting.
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
      'Downloads and the game continue. To see the window or to quit, start the launcher again.',
    ),
    toggleRow(
      'general.discordRichPresence',
      'Show what I’m playing on Discord',
      'Friends see the game version, the name of the instance or server, and which page of the launcher is open.',
    ),
    toggleRow('general.checkUpdatesOnStartup', 'Check for updates at startup'),
    settingRow({
      title: 'Setup',
      hint: 'The first steps again, one question at a time.',
      control: button({
        label: 'Run setup again…',
        size: 'sm',
        // The context is asked for at the click, not while the section is drawn. `void` drops the
        // result, so the button doesn't wait for the wizard.
        onClick: () => void openFirstSteps(pageContext()),
      }),
    }),
  ])
}
