/**
 * Every dialog that the pages can open, by its name in the facade. A dialog is a module beside this one that
 * exports a function of that name.
 */
import type { Dialogs } from '../context.js'
import { about } from './about.js'
import { accountSwitcher, signOut } from './accounts.js'
import { crashReport } from './crash-report.js'
import { discordPanel } from './discord-panel.js'
import { checkFiles } from './file-check.js'
import { flagSummary } from './flag-summary.js'
import { instanceCreator } from './instance-creator.js'
import { instanceDelete } from './instance-delete.js'
import { instanceManager } from './instance-manager.js'
import { quickConnect, togglePlay } from './play.js'
import { signIn } from './sign-in.js'
import { skinChanger } from './skin-changer.js'
import { versionPicker } from './version-picker.js'

export const dialogs: Dialogs = {
  signIn,
  signOut,
  accountSwitcher,
  skinChanger,
  instanceCreator,
  instanceManager,
  instanceDelete,
  versionPicker,
  togglePlay,
  quickConnect,
  checkFiles,
  crashReport,
  discordPanel,
  about,
  flagSummary,
}
