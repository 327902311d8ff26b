/** Reads and writes the addresses of game servers. */

export interface ServerAddress {
  host: string
  port: number
}

/** The game's default port, which players usually leave out. */
export const DEFAULT_PORT = 25565

const HIGHEST_PORT = 65_535
const HOST_LENGTH = 253
const SCHEME = /^[a-z][a-z0-9+.-]*:\/\//i
const BRACKETED = /^\[([^\]]+)\](?::(\d{1,5}))?$/

/** The host in lower case, without the extra parts of a web address. */
export function sanitiseHost(value: unknown): string {
  return trimmed(value)
    .toLowerCase()
    .replace(/^[a-z]+:\/\//, '')
    .replace(/[/\\?#\s]/g, '')
    .slice(0, HOST_LENGTH)
}

/**
 * Splits an address into host and port; null if the text is empty. `addressProblem` says whether the result
 * can be right.
 */
export function parseAddress(value: unknown): ServerAddress | null {
  // Of a web address, only the server counts.
  const text = trimmed(value).replace(/^[a-z][a-z0-9+.-]*:\/\/([^/?#]*).*/is, '$1')
  if (text === '') return null
  const [, literal, literalPort] = BRACKETED.exec(text) ?? []
  if (literal) return { host: literal, port: Number(literalPort ?? DEFAULT_PORT) }
  const [host, port = '', ...more] = text.split(':')
  if (more.length === 0 && /^\d{1,5}$/.test(port)) return { host: sanitiseHost(host), port: Number(port) }
  return { host: sanitiseHost(text), port: DEFAULT_PORT }
}

/** Tells the player why a text can't be the address of a server; undefined if it can. */
export function addressProblem(value: unknown): string | undefined {
  const text = trimmed(value)
  if (text === '') return 'Type the address of a server, like play.example.com.'
  const [scheme] = SCHEME.exec(text) ?? []
  if (scheme) return `Leave out the “${scheme}” at the start.`
  if (/\s/.test(text)) return 'An address can’t have spaces.'
  // The rest could mean something else to a program that gets the address.
  if (/[/\\?#@"'<>;|&$`(){}=%*\p{Cc}]|^-/u.test(text))
    return 'An address looks like play.example.com or play.example.com:25570.'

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

/** The shortest form of an address. The game and `parseAddress` understand it. */
export function addressOf(server?: { host?: string; port?: number | string } | null): string {
  const { host = '', port = DEFAULT_PORT } = server ?? {}
  const number = Number(port)
  if (!number || number === DEFAULT_PORT) return host
  return host.includes(':') ? `[${host}]:${number}` : `${host}:${number}`
}

export function isPort(value: unknown): boolean {
  return /^\d{1,5}$/.test(String(value)) && Number(value) >= 1 && Number(value) <= HIGHEST_PORT
}

/** Texts that are copied from web pages and chats often have invisible characters. */
function trimmed(value: unknown): string {
  return value === undefined || value === null
    ? ''
    : String(value)
        .replace(/[\p{Cf}\p{Default_Ignorable_Code_Point}]/gu, '')
        .trim()
}
