/**
 * The browser refuses schemes it doesn't know. So it is given `https://HOST.app.localhost/…` for
 * `app://HOST/…`; requests for these addresses are answered here and never leave the machine. Only the border
 * of the desktop layer uses these functions: everywhere else, in the page's files too, addresses are `app://`.
 */

let scheme = 'app'
let ours = /(?!)/g
let browsers = /(?!)/g
registerScheme(scheme)

/** Names the application's own scheme. Only before the first window. */
export function registerScheme(name: string): void {
  if (!/^[a-z][a-z0-9]*$/.test(name)) throw new Error(`"${name}" can’t be the name of a scheme`)
  scheme = name
  ours = new RegExp(`(?<![\\w.+-])${name}://([a-z0-9-]+)(?![\\w.-])`, 'g')
  browsers = new RegExp(`\\bhttps://([a-z0-9-]+)\\.${name}\\.localhost(?![\\w.-])`, 'g')
}

/** Every `app://` address in a text becomes one the browser can load. */
export function toBrowser(text: string): string {
  return text.includes(`${scheme}://`) ? text.replace(ours, `https://$1.${scheme}.localhost`) : text
}

/** The way back. */
export function fromBrowser(text: string): string {
  return mentionsOurs(text) ? text.replace(browsers, `${scheme}://$1`) : text
}

export function mentionsOurs(text: string): boolean {
  return text.includes(`.${scheme}.localhost`)
}

/** Whether an address, as the browser writes it, is answered here. */
export function isOurs(url: string): boolean {
  return fromBrowser(url).startsWith(`${scheme}://`)
}

/** Matches every address answered here, in the form the browser's request filter takes. */
export function browserPattern(): string {
  return `https://*.${scheme}.localhost/*`
}

export function hostRule(): string {
  return `MAP *.${scheme}.localhost ~NOTFOUND`
}

/** The same value with every text in it changed, for what is made of plain JSON. */
export function inEveryText(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value)
  if (Array.isArray(value)) return value.map(item => inEveryText(item, change))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, inEveryText(item, change)]))
}
