/** How the address of a game server is written and read. */

export interface ServerAddress {
  host: string
  port: number
}

/** The game's own port, which players leave out. */
export const DEFAULT_PORT = 25565

const HIGHEST_PORT = 65_535
const HOST_LENGTH = 253
const SCHEME = /^[a-z][a-z0-9+.-]*:\/\//i
const BRACKETED = /^\[([^\]]+)\](?::(\d{1,5}))?$/

/** A host in lower case, without what a web address has around it. */
export function sanitiseHost(value: unknown): string {
  return trimmed(value)
    .toLowerCase()
    .replace(/^[a-z]+:\/\//, '')
    .replace(/[/\\?#\s]/g, '')
    .slice(0, HOST_LENGTH)
}

/** Null for an empty text. Whether the address can be right is for `addressProblem` to say. */
export function parseAddress(value: unknown): ServerAddress | null {
  const text = trimmed(value)
  if (text === '') return null
  const [, literal, literalPort] = BRACKETED.exec(text) ?? []
  if (literal) return { host: literal, port: Number(literalPort ?? DEFAULT_PORT) }
  const [host, port = '', ...more] = text.split(':')
  if (more.length === 0 && /^\d{1,5}$/.test(port)) return { host: sanitiseHost(host), port: Number(port) }
  return { host: sanitiseHost(text), port: DEFAULT_PORT }
}

/** What keeps a text from being the address of a server, as a sentence for the player. */
export function addressProblem(value: unknown): string | undefined {
  const text = trimmed(value)
  if (text === '') return 'Type the address of a server, like play.example.com.'
  const [scheme] = SCHEME.exec(text) ?? []
  if (scheme) return `Leave out the “${scheme}” at the start.`
  if (/\s/.test(text)) return 'An address has no spaces.'
  if (/[/\\?#@"'<>]/.test(text)) return 'An address looks like play.example.com or play.example.com:25570.'

  const isLiteral = /^[0-9a-f:.]+$/i.test(text) && /::|(:.*){7}/.test(text.slice(0, HOST_LENGTH))
  const [, inside, after = ''] = /^\[([0-9a-f:.]+)\](.*)$/i.exec(text) ?? []
  if (isLiteral) return undefined
  if (inside === undefined && /[[\]]/.test(text))
    return 'Leave out the brackets. Only IPv6 addresses need them.'
  const [host = '', ...ports] =
    inside === undefined ? text.split(':') : [inside, ...after.split(':').slice(1)]
  if (host === '' || host.length > HOST_LENGTH || /^\.|\.\./.test(host)) {
    return 'That isn’t a server address. Try one like play.example.com.'
  }
  const [port] = ports
  if (port !== undefined && (ports.length > 1 || !isPort(port))) {
    return `The port after the colon has to be a number from 1 to ${HIGHEST_PORT}.`
  }
  return undefined
}

/** The shortest way to write it, which `parseAddress` and the game read back. */
export function addressOf(server?: { host?: string; port?: number | string } | null): string {
  const { host = '', port = DEFAULT_PORT } = server ?? {}
  const number = Number(port)
  if (!number || number === DEFAULT_PORT) return host
  return host.includes(':') ? `[${host}]:${number}` : `${host}:${number}`
}

export function isPort(value: unknown): boolean {
  return /^\d{1,5}$/.test(String(value)) && Number(value) >= 1 && Number(value) <= HIGHEST_PORT
}

function trimmed(value: unknown): string {
  return value === undefined || value === null ? '' : String(value).trim()
}
