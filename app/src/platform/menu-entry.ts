/** Adds the launcher to the system's applications menu. */
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { desktopEntry, setFile } from './autostart.js'
import { startCommand } from './life.js'

export interface MenuEntry {
  name: string
  comment: string
  /** Path of a picture. */
  icon: string
}

/**
 * Does nothing on other systems, where players create their own shortcuts. In an entry that is there, only the paths
 * follow the launcher: everything else is as the player wants it.
 */
export async function addToMenu(entry: MenuEntry): Promise<void> {
  if (process.platform !== 'linux') return
  const folder = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
  const file = join(folder, 'applications', 'pelto-launcher.desktop')
  const [program = ''] = startCommand()
  const present = await readFile(file, 'utf8').catch(() => '')
  await setFile(file, present ? withPaths(present, entry, program) : menuEntry(entry, program))
}

function withPaths(present: string, entry: MenuEntry, program: string): string {
  const valueIn = (key: string, text: string) => new RegExp(`^${key}=(.*)$`, 'm').exec(text)?.[1] ?? ''
  const oldProgram = valueIn('TryExec', present).replaceAll('\\\\', '\\')
  if (!oldProgram) return present
  const [before, now] = [menuEntry(entry, oldProgram), menuEntry(entry, program)]
  return present
    .split('\n')
    .map(line => {
      // The player may have chosen another picture.
      if (line.startsWith('Icon='))
        return basename(line) === basename(entry.icon) ? `Icon=${valueIn('Icon', now)}` : line
      // The command may have got more words around the program.
      const key = ['Exec', 'TryExec'].find(key => line.includes(valueIn(key, before)))
      return key ? line.replace(valueIn(key, before), () => valueIn(key, now)) : line
    })
    .join('\n')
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
