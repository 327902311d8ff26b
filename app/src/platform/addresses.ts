/**
 * The browser refuses schemes that it doesn't know, so it gets `https://HOST.app.localhost/…` in place of
 * `app://HOST/…`. Requests for these addresses are answered by the desktop layer and never leave the
 * computer. Only the outer edge of this layer converts them: everywhere else, even in the page's files,
 * addresses are `app://`.
 */

let scheme = 'app'
let ours = /(?!)/g
let browsers = /(?!)/g
registerScheme(scheme)

/** Sets the application's own scheme. Call it before the first window opens. */
export function registerScheme(name: string): void {
  if (!/^[a-z][a-z0-9]*$/.test(name)) throw new Error(`"${name}" can’t be the name of a scheme`)
  scheme = name
  ours = new RegExp(`(?<![\\w.+-])${name}://([a-z0-9-]+)(?![\\w.-])`, 'g')
  browsers = new RegExp(`\\bhttps://([a-z0-9-]+)\\.${name}\\.localhost(?![\\w.-])`, 'g')
}

/** Converts every `app://` address in a text into one that the browser can load. */
export function toBrowser(text: string): string {
  return text.includes(`${scheme}://`) ? text.replace(ours, `https://$1.${scheme}.localhost`) : text
}

/** Converts the browser's addresses back. */
export function fromBrowser(text: string): string {
  return mentionsOurs(text) ? text.replace(browsers, `${scheme}://$1`) : text
}

export function mentionsOurs(text: string): boolean {
  return text.includes(`.${scheme}.localhost`)
}

/** Whether an address in the browser's form belongs to the application. */
export function isOurs(url: string): boolean {
  return fromBrowser(url).startsWith(`${scheme}://`)
}

/** Matches all addresses of the application, as a pattern for the browser's request filter. */
export function browserPattern(): string {
  return `https://*.${scheme}.localhost/*`
}

export function hostRule(): string {
  return `MAP *.${scheme}.localhost ~NOTFOUND`
}

/** An address that leads nowhere. */
export function nowhere(): string {
  return `https://nowhere.${scheme}.localhost`
}

/** Applies `change` to every text in a plain JSON value. */
export function inEveryText(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value)
  if (Array.isArray(value)) return value.map(item => inEveryText(item, change))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, inEveryText(item, change)]))
}
