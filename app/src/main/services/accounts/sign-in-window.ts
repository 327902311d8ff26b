/** The window in which the player signs in at Microsoft. It shares nothing with the launcher's own page. */
import { windows } from '../../../platform/index.js'
import { logger } from '../../util/logger.js'

export interface SignInWindow {
  /** The address that ended the sign-in. Rejects with words for the player when there was none. */
  redirected: Promise<string>
}

export interface SignInWindowOptions {
  authorizeUrl: string
  /** The first address that begins so ends the sign-in. It is never asked for. */
  redirectUri: string
  /** Closes the window. */
  signal: AbortSignal
}

export const SIGN_IN_MS = 5 * 60_000
const WIDTH = 520
const HEIGHT = 700
const MIN_WIDTH = 400
const MIN_HEIGHT = 520
const BACKGROUND_COLOUR = '#ffffff'
/** A busy computer takes its time to start a browser. */
const OPEN_MS = 60_000

const log = logger.scope('sign-in-window')

/** Resolves when the window is there and about to load the page; rejects when there can be none. */
export async function openSignIn({
  authorizeUrl,
  redirectUri,
  signal,
}: SignInWindowOptions): Promise<SignInWindow> {
  const [parent = null] = windows.all()
  const window = windows.openSecond({
    parent,
    title: 'Sign in with Microsoft',
    width: WIDTH,
    height: HEIGHT,
    minWidth: MIN_WIDTH,
    minHeight: MIN_HEIGHT,
    backgroundColour: BACKGROUND_COLOUR,
    // Who has just been at Microsoft needn't enter everything again.
    session: 'sign-in',
  })
  const timers: NodeJS.Timeout[] = []
  let opened = () => {}
  const opening = new Promise<void>((resolve, reject) => {
    opened = resolve
    timers.push(setTimeout(() => reject(new Error('The sign-in window didn’t open.')), OPEN_MS).unref())
  })
  const redirected = new Promise<string>((resolve, reject) => {
    const fail = (words: string) => reject(new Error(words))
    const late = 'The sign-in took longer than five minutes, so its window was closed. Try again.'
    timers.push(setTimeout(() => fail(late), SIGN_IN_MS).unref())
    signal.addEventListener('abort', () => fail('The sign-in was cancelled.'), { once: true })
    window.on('willNavigate', ({ url, cancel }) => {
      opened()
      log.debug(`Next address: ${withoutQuery(url)}`)
      if (!leadsTo(redirectUri, url)) return
      cancel()
      resolve(url)
    })
    window.on('closed', () => fail('The window closed before you were signed in. Try signing in again.'))
    const unreachable =
      'Microsoft’s sign-in page can’t be reached. Check your internet connection, then try again.'
    window.on('loadFailed', ({ reason }) => {
      log.warn(`The sign-in page could not be loaded: ${reason}`)
      fail(unreachable)
    })
    window.load(authorizeUrl).catch(() => fail(unreachable))
  })
  const close = () => {
    for (const timer of timers) clearTimeout(timer)
    window.close()
  }
  redirected.then(close, close)
  // The first address is told before it is loaded, so a failure before that means that there is no window.
  await Promise.race([opening, redirected]).catch(error => {
    close()
    throw error
  })
  return { redirected }
}

/** `http://localhost` must not end in `http://localhost.example`. */
export function leadsTo(redirectUri: string, url: string): boolean {
  return url.startsWith(redirectUri) && /^([/?#]|$)/.test(url.slice(redirectUri.length))
}

function withoutQuery(url: string): string {
  return URL.canParse(url) ? new URL(url).origin + new URL(url).pathname : 'unreadable'
}
