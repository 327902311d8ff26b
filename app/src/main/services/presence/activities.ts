/** Texts for Discord: which page of the launcher is open, or which game is running. */

import type { GamePresence, PresenceContext } from '../../../shared/records/discord.js'
import type { PageId } from '../../../shared/records/shell.js'
import { amount } from '../../util/amount.js'

interface Activity {
  details: string
  state?: string
  timestamps?: { start: number }
  assets: { large_image: string; large_text: string }
}

const TEXT_BYTES = 128
const ASSETS = { large_image: 'launcher', large_text: 'PeltoLauncher' }

/** The two lines for each page. They contain no names, because anyone on Discord can read them. */
const PRESETS: Readonly<Record<PageId, (context: PresenceContext) => [string, string?]>> = {
  home: () => ['At home'],
  instances: ({ version }) => ['Choosing an instance', version && `Minecraft ${version}`],
  mods: ({ modCount = 0 }) => ['Looking after the mods', amount(modCount, 'mod')],
  servers: () => ['Looking for a server'],
  scanner: () => ['Checking a mod'],
  logs: () => ['Reading the log'],
  settings: () => ['Changing settings'],
  profile: () => ['Looking at the profile'],
}

export function pageActivity(page: string, context: PresenceContext): Activity {
  const preset = new Map(Object.entries(PRESETS)).get(page) ?? PRESETS.home
  const [details, state] = preset(context)
  return activity(details, state)
}

export function gameActivity({ version, instanceName, loader, server, startedAt }: GamePresence): Activity {
  const game = ['Minecraft', version, loader && loader !== 'vanilla' ? `(${loader})` : '']
    .filter(Boolean)
    .join(' ')
  const where = server ? `On ${server}` : instanceName
  return { ...activity(`Playing ${game}`, where), timestamps: { start: Math.floor(startedAt / 1000) } }
}

function activity(details: string, state: string | undefined): Activity {
  const second = state && shortened(state)
  return { details: shortened(details), ...(second && { state: second }), assets: ASSETS }
}

/** Discord refuses texts with less than two characters or more than 128 bytes. */
function shortened(text: string): string {
  let short = text.slice(0, TEXT_BYTES).padEnd(2)
  while (Buffer.byteLength(short) > TEXT_BYTES) short = Array.from(short).slice(0, -1).join('')
  return short
}
