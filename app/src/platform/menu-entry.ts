/** Adds the launcher to the system's applications menu. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { desktopEntry, setFile } from './autostart.js'
import { startCommand } from './life.js'

export interface MenuEntry {
  name: string
  comment: string
  /** Path of a picture. */
  icon: string
}

/** Does nothing on other systems, where players create their own shortcuts. */
export async function addToMenu(entry: MenuEntry): Promise<void> {
  if (process.platform !== 'linux') return
  const folder = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
  const [program = ''] = startCommand()
  await setFile(join(folder, 'applications', 'pelto-launcher.desktop'), menuEntry(entry, program))
}

/** `TryExec` hides the entry if the program is deleted, and `StartupWMClass` gives its windows this icon. */
function menuEntry({ name, comment, icon }: MenuEntry, program: string): string {
  const text = (value: string) => value.replaceAll('\\', '\\\\')
  return `${desktopEntry(name, [program])}TryExec=${text(program)}
Icon=${text(icon)}
Comment=${comment}
Categories=Game;
StartupWMClass=${name}
`
}
