/** Which of the installed browsers draws the windows: the first that hasn't refused to. */
import { readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { installedBrowsers } from './find-browser.js'
import { dataFolder } from './folders.js'

let refused: string[] | undefined

export function chosenBrowser(): string | undefined {
  const programs = installedBrowsers()
  return programs.find(program => !known().includes(program)) ?? programs[0]
}

/** Where the browser keeps what it needs. One from Ubuntu's store gets into no hidden folder, only into its own. */
export function browserFolder(): string {
  const isShutIn = chosenBrowser()?.startsWith('/snap/')
  return isShutIn
    ? join(homedir(), 'snap', 'chromium', 'common', 'PeltoLauncher')
    : join(dataFolder(), 'browser')
}

/**
 * Remembers that a browser can't be used, also for later starts. True when another one is there. Without one all of
 * them get another chance: an administrator may have changed their mind.
 */
export function passOver(program: string): boolean {
  const all = [...known(), program]
  const hasOther = installedBrowsers().some(other => !all.includes(other))
  refused = hasOther ? all : []
  try {
    writeFileSync(noteFile(), JSON.stringify(refused))
  } catch {
    // The next start finds out by itself.
  }
  return hasOther
}

function known(): string[] {
  if (refused) return refused
  try {
    const note: unknown = JSON.parse(readFileSync(noteFile(), 'utf8'))
    refused = Array.isArray(note) ? note.filter(program => typeof program === 'string') : []
  } catch {
    refused = []
  }
  return refused
}

function noteFile(): string {
  return join(dataFolder(), 'refused-browsers.json')
}
