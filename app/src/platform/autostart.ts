/** Whether the system starts this program when the player signs in to the computer. */
import { execFile } from 'node:child_process'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { startCommand } from './life.js'
import { windowsProgram } from './windows-program.js'

/**
 * Under the current user's part of the registry, so adding an entry needs no administrator rights
 * and affects nobody else.
 */
const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'

/** `name` is shown to the player in the system's own list of such programs. */
export async function setAutostart(name: string, wanted: boolean): Promise<void> {
  const command = startCommand()
  if (process.platform === 'win32') await setRunKey(name, wanted, command)
  else if (process.platform === 'darwin') {
    const file = join(homedir(), 'Library', 'LaunchAgents', `${fileName(name)}.plist`)
    // When `wanted` is false, the expression itself is false, which tells `setFile` to delete the
    // file.
    await setFile(file, wanted && launchAgent(fileName(name), command))
  } else {
    // With `||`, a variable that is set but empty also falls back to `.config`.
    const folder = process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
    await setFile(
      join(folder, 'autostart', `${fileName(name)}.desktop`),
      wanted && desktopEntry(name, command),
    )
  }
}

/**
 * A percent sign is doubled because a single one would start a field code in `Exec`.
 */
export function desktopEntry(name: string, command: readonly string[]): string {
  // Quoted twice: for the command line, and again for the format of the file.
  const quoted = command.map(word => `"${word.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`)
  // Has to run after the quoting above, whose backslashes need doubling too: `a$b` first becomes
  // `"a\$b"`, then `"a\\$b"`.
  const line = quoted.join(' ').replaceAll('\\', '\\\\')
  return `[Desktop Entry]\nType=Application\nName=${name}\nExec=${line}\nTerminal=false\n`
}

function launchAgent(label: string, command: readonly string[]): string {
  // The ampersand goes first, or those of `&lt;` and `&gt;` would be escaped again.
  const text = (value: string) =>
    `<string>${value.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')}</string>`
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
<key>Label</key>${text(label)}
<key>ProgramArguments</key><array>${command.map(text).join('')}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`
}

async function setRunKey(name: string, wanted: boolean, command: readonly string[]): Promise<void> {
  const ask = (...args: string[]) => promisify(execFile)(windowsProgram('reg'), args, { windowsHide: true })
  // Quotes keep a path with spaces together as one word when Windows splits the command.
  const value = command.map(word => `"${word}"`).join(' ')
  if (wanted) await ask('add', RUN_KEY, '/v', name, '/t', 'REG_SZ', '/d', value, '/f')
  // This fails if there is no such entry, which is fine.
  else await ask('delete', RUN_KEY, '/v', name, '/f').catch(() => {})
}

/**
 * Passing false removes the file, and `force` accepts that it may already be gone.
 */
export async function setFile(file: string, content: string | false): Promise<void> {
  if (content === false) {
    await rm(file, { force: true })
    return
  }
  // An unreadable or missing file counts as empty text, so it gets written, while identical
  // content is left untouched.
  if ((await readFile(file, 'utf8').catch(() => '')) === content) return
  await mkdir(dirname(file), { recursive: true })
  await writeFile(file, content)
}

/**
 * Turns `My Game 2` into `my-game-2`. Switching off finds the file only if it gets the same name
 * as switching on.
 */
function fileName(name: string): string {
  return name.toLowerCase().replace(/[^a-z0-9]+/g, '-')
}
