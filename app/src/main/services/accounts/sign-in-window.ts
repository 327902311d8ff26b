/** The window in which the player signs in at Microsoft. It shares nothing with the launcher's own page. */
import { windows } from '../../../platform/index.js'
import { logger } from '../../util/logger.js'
import { withoutQuery } from '../../util/mask-tokens.js'

export interface SignInWindow {
  /**
   * Resolves with the address that ended the sign-in. Rejects with an error for the player if there was none.
   */
  redirected: Promise<string>
}

export interface SignInWindowOptions {
  authorizeUrl: string
  /** The sign-in ends at the first address that begins like this. The address itself is never loaded. */
  redirectUri: string
  /** Closes the window when it is aborted. */
  signal: AbortSignal
}

export const SIGN_IN_MS = 5 * 60_000
const SESSION = 'sign-in'
const WIDTH = 520
const HEIGHT = 700
const MIN_WIDTH = 400
const MIN_HEIGHT = 520
const BACKGROUND_COLOUR = '#ffffff'
/** A browser can take this long to start on a busy computer. */
const OPEN_MS = 60_000

const log = logger.scope('sign-in-window')

/** The next player of this computer mustn't find the last one signed in at Microsoft. */
export function forgetPlayer(): void {
  windows.forgetSession(SESSION)
}

/** Resolves once the window is open. Rejects if it can't open. */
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
    // Keeps the player signed in at Microsoft, so that they needn't enter everything again the next time.
    session: SESSION,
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
    window.on('opened', opened)
    window.on('willNavigate', ({ url, cancel }) => {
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
  await Promise.race([opening, redirected]).catch(error => {
    close()
    throw error
  })
  return { redirected }
}

/**
 * Whether an address belongs to the redirect address: `http://localhost.example` doesn't belong to
 * `http://localhost`.
 */
export function leadsTo(redirectUri: string, url: string): boolean {
  return url.startsWith(redirectUri) && /^([/?#]|$)/.test(url.slice(redirectUri.length))
}
