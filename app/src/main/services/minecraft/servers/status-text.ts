/** Converts what a server says about itself into short, plain values for the pages. */
import type { ChatSegment, ChatStyle, ServerStatus } from '../../../../shared/records/servers.js'
import { imageSize } from '../../../util/image-size.js'
import { isPlainObject } from '../../../util/objects.js'

export const MOTD_PLACEHOLDER = 'A Minecraft server'

/** The game's colours, in the order of their codes. */
const PALETTE = {
  black: '#000000',
  dark_blue: '#0000aa',
  dark_green: '#00aa00',
  dark_aqua: '#00aaaa',
  dark_red: '#aa0000',
  dark_purple: '#aa00aa',
  gold: '#ffaa00',
  gray: '#aaaaaa',
  dark_gray: '#555555',
  blue: '#5555ff',
  green: '#55ff55',
  aqua: '#55ffff',
  red: '#ff5555',
  light_purple: '#ff55ff',
  yellow: '#ffff55',
  white: '#ffffff',
}
const LEGACY_COLOURS = Object.values(PALETTE)
const NAMED_COLOURS = new Map([...Object.entries(PALETTE), ['grey', PALETTE.gray]])

const PLAIN: ChatStyle = { bold: false, italic: false, underline: false, strike: false, obfuscated: false }
const FORMATS = new Map<string, ChatStyle>([
  ['k', { obfuscated: true }],
  ['l', { bold: true }],
  ['m', { strike: true }],
  ['n', { underline: true }],
  ['o', { italic: true }],
])
/** The style flags, by their names in the game's text components. */
const FLAGS = [
  ['bold', 'bold'],
  ['italic', 'italic'],
  ['underline', 'underlined'],
  ['strike', 'strikethrough'],
  ['obfuscated', 'obfuscated'],
] as const

const CODE = /(§[0-9a-fk-or])/i
const MAX_DEPTH = 512
/** More than fits into the game's two lines, even with a colour for each letter. */
const MAX_SEGMENTS = 600
const MOTD_LENGTH = 2048
/** Limit for one piece of text including its codes. */
const MAX_TEXT = 4 * MOTD_LENGTH
const MAX_SAMPLE = 24
const NAME_LENGTH = 64
const MAX_MODS = 40
const MOD_VERSION_LENGTH = 32
/** Width and height of a server's picture. A small file may hold one that fills the memory. */
const FAVICON_SIZE = 64

/**
 * Splits a text component of the game into pieces of the same style. Codes inside a text change the style of
 * everything after them.
 */
export function parseChat(
  component: unknown,
  style: ChatStyle = {},
  out: ChatSegment[] = [],
  depth = 0,
): ChatSegment[] {
  if (depth > MAX_DEPTH) throw new Error('The text is nested too deeply.')
  const parseAll = (list: unknown, inherited: ChatStyle) => {
    if (Array.isArray(list)) for (const child of list) parseChat(child, inherited, out, depth + 1)
  }
  if (component === null || component === undefined) return out
  if (typeof component === 'string') return parseLegacyCodes(component, style, out)
  if (Array.isArray(component)) {
    parseAll(component, style)
    return out
  }
  if (!isPlainObject(component)) {
    out.push({ text: String(component), ...style })
    return out
  }

  const own = styleOf(component, style)
  const { text, translate, extra, with: values } = component
  if (typeof text === 'string' && text !== '') parseLegacyCodes(text, own, out)
  else if (translate) out.push({ text: String(translate), ...own })
  parseAll(extra, own)
  parseAll(values, own)
  return out
}

/** The text of all segments together, without white space at the end. */
export function toPlainText(segments: readonly ChatSegment[]): string {
  return segments
    .map(({ text }) => text)
    .join('')
    .trimEnd()
}

/** Throws only if the reply is useless as a whole. */
export function normaliseStatus(reply: unknown): ServerStatus {
  if (reply === null) throw new Error('The server said nothing about itself.')
  const status = recordOf(reply)
  const version = recordOf(status.version)
  const players = recordOf(status.players)
  return {
    version: {
      name: typeof version.name === 'string' ? version.name.slice(0, NAME_LENGTH) : null,
      protocol: numberOf(version.protocol) || null,
    },
    players: {
      online: headsOf(players.online),
      max: headsOf(players.max),
      sample: sampleOf(players.sample),
    },
    motd: motdOf(status.description ?? ''),
    favicon: checkFavicon(status.favicon),
    enforcesSecureChat: status.enforcesSecureChat === true,
    previewsChat: status.previewsChat === true,
    modInfo: status.modinfo ? modInfoOf(recordOf(status.modinfo)) : null,
  }
}

/** The message of the day, or a placeholder if it is empty. */
export function motdOf(description: unknown): ServerStatus['motd'] {
  const segments: ChatSegment[] = []
  let room = MOTD_LENGTH
  for (const segment of parseChat(description).slice(0, MAX_SEGMENTS)) {
    if (room <= 0) break
    const text = segment.text.slice(0, room)
    segments.push({ ...segment, text })
    room -= text.length
  }
  return {
    segments: segments.length > 0 ? segments : [{ text: MOTD_PLACEHOLDER }],
    text: toPlainText(segments) || MOTD_PLACEHOLDER,
  }
}

function parseLegacyCodes(text: string, style: ChatStyle, out: ChatSegment[]): ChatSegment[] {
  let current = style
  // `split` puts the codes at the odd positions.
  for (const [index, piece] of text.slice(0, MAX_TEXT).split(CODE).entries()) {
    if (index % 2 === 1) current = afterCode(piece.charAt(1).toLowerCase(), current)
    else if (piece !== '') out.push({ text: piece, ...current })
  }
  return out
}

function afterCode(code: string, style: ChatStyle): ChatStyle {
  if (code === 'r') return {}
  const format = FORMATS.get(code)
  return format ? { ...style, ...format } : { color: LEGACY_COLOURS[Number.parseInt(code, 16)], ...PLAIN }
}

function styleOf(component: Record<string, unknown>, inherited: ChatStyle): ChatStyle {
  const own: ChatStyle = { ...inherited }
  const color = resolveColour(component.color)
  if (color) own.color = color
  for (const [name, key] of FLAGS) {
    const flag = component[key]
    if (flag !== undefined && flag !== null) own[name] = Boolean(flag)
  }
  return own
}

function resolveColour(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  return /^#[0-9a-f]{6}$/i.test(value) ? value : NAMED_COLOURS.get(value.toLowerCase())
}

function sampleOf(sample: unknown): ServerStatus['players']['sample'] {
  if (!Array.isArray(sample)) return []
  const players: ServerStatus['players']['sample'] = []
  for (const entry of sample) {
    const { name, id } = recordOf(entry)
    if (typeof name !== 'string') continue
    players.push({
      name: name.replace(/§./g, '').slice(0, NAME_LENGTH),
      id: typeof id === 'string' ? id.slice(0, NAME_LENGTH) : null,
    })
    if (players.length === MAX_SAMPLE) break
  }
  return players
}

function modInfoOf({ type, modList }: Record<string, unknown>): ServerStatus['modInfo'] {
  if (modList !== undefined && modList !== null && !Array.isArray(modList)) {
    throw new Error('The list of mods isn’t a list.')
  }
  return {
    type: typeof type === 'string' ? type.slice(0, NAME_LENGTH) : null,
    mods: (modList ?? []).slice(0, MAX_MODS).map((mod: unknown) => {
      if (mod === null) throw new Error('The list of mods has an empty entry.')
      const { modid, version } = recordOf(mod)
      return {
        id: String(modid ?? '').slice(0, NAME_LENGTH),
        version: String(version ?? '').slice(0, MOD_VERSION_LENGTH),
      }
    }),
  }
}

function checkFavicon(value: unknown): string | null {
  const [, content] = /^data:image\/png;base64,([A-Za-z0-9+/=]+)$/.exec(String(value)) ?? []
  const { width, height } = imageSize(Buffer.from(content ?? '', 'base64')) ?? {}
  return width === FAVICON_SIZE && height === FAVICON_SIZE ? String(value) : null
}

function recordOf(value: unknown): Record<string, unknown> {
  return isPlainObject(value) ? value : {}
}

/** Some servers make their numbers up. The game itself only knows those of 32 bits. */
function headsOf(value: unknown): number {
  return Math.max(0, Math.min(Math.trunc(numberOf(value)), 2 ** 31 - 1))
}

function numberOf(value: unknown): number {
  const number = typeof value === 'string' || typeof value === 'number' ? Number(value) : 0
  return Number.isFinite(number) ? number : 0
}
