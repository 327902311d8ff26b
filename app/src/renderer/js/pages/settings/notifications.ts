/*
 * Builds the settings panel for messages: six switches, each bound by its dotted path to one
 * boolean setting, which toggleRow sends on as soon as the switch changes and reads again when the
 * settings change elsewhere.
 */
import { sectionPanel, toggleRow } from './rows.js'

export function notifications(): HTMLElement {
  return sectionPanel('Messages', undefined, [
    toggleRow('notifications.toasts', 'Messages in the corner', 'They disappear by themselves.'),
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
