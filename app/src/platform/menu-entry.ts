/** The launcher's place in the menu of programs, where installed programs are looked for. */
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

/** Elsewhere the player puts a shortcut where they want one. */
export async function addToMenu(entry: MenuEntry): Promise<void> {
  if (process.platform !== 'linux') return
  const folder = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
  const [program = ''] = startCommand()
  await setFile(join(folder, 'applications', 'pelto-launcher.desktop'), menuEntry(entry, program))
}

/** Menus leave it out once the program is gone, and windows of that class get its icon. */
export function menuEntry({ name, comment, icon }: MenuEntry, program: string): string {
  const text = (value: string) => value.replaceAll('\\', '\\\\')
  return `${desktopEntry(name, [program])}TryExec=${text(program)}
Icon=${text(icon)}
Comment=${comment}
Categories=Game;
StartupWMClass=${name}
`
}
