/**
 * Finds the address that ends a sign-in in the window. Microsoft accepts only addresses that are registered
 * for the application, and says so only on the page that it would show the player. So the page for each
 * candidate is checked first.
 */
import { messageOf } from '../../util/errors.js'
import { inPlainWords, send } from '../../util/http/index.js'
import { logger } from '../../util/logger.js'
import * as settings from '../settings.js'
import { buildAuthorizeUrl } from './authorize.js'
import { currentMsEndpoints, requireMsClientId } from './client-id.js'

/** The player can't fix this, and has to sign in another way. */
export class RedirectUnavailableError extends Error {
  readonly code = 'E_REDIRECT_UNAVAILABLE'
}

type Verdict = 'ok' | 'refused' | 'error-page' | 'late'

/** After this time the window opens anyway. The player sees there whether the page comes. */
const PROBE_MS = 5000
/** Microsoft's pages have about 100 KB, with the texts for the player near the start. */
const PAGE_CHARACTERS = 1024 * 1024
const OTHER_WAY = 'Sign in with a game session instead.'

const log = logger.scope('accounts')
/** The address that was accepted last, and the application for which it was. */
let accepted: { clientId: string; address: string } | undefined

export async function resolveRedirectUri(): Promise<string> {
  const chosen = process.env.PELTO_MS_REDIRECT_URI || settings.all().advanced.microsoftRedirectUri
  if (chosen) return chosen
  const clientId = requireMsClientId()
  if (accepted?.clientId === clientId) return accepted.address
  const { redirectCandidates, redirectUri } = currentMsEndpoints()
  const refused = (reason: string) => {
    log.warn(`Microsoft accepts no address that ends a sign-in. Register ${redirectUri} for ${clientId}.`)
    return new RedirectUnavailableError(`${reason} ${OTHER_WAY}`)
  }
  for (const address of redirectCandidates) {
    const verdict = await probe(clientId, address)
    if (verdict === 'ok') {
      accepted = { clientId, address }
      return address
    }
    if (verdict === 'late') return address
    if (verdict === 'error-page') throw refused('Microsoft doesn’t accept sign-ins from this launcher.')
  }
  throw refused('This launcher isn’t fully registered with Microsoft yet.')
}

async function probe(clientId: string, redirectUri: string): Promise<Verdict> {
  const url = buildAuthorizeUrl({ clientId, redirectUri, state: 'probe', challenge: 'x'.repeat(43) })
  const signal = AbortSignal.timeout(PROBE_MS)
  try {
    const { body } = await send(url, { headers: { accept: 'text/html' } }, { signal })
    const page = await body.text()
    // The page's text decides, whatever its status.
    return judge(page.slice(0, PAGE_CHARACTERS))
  } catch (error) {
    if (signal.aborted) return 'late'
    const reason = messageOf(inPlainWords(error))
    throw new Error(`Microsoft’s sign-in page can’t be reached: ${reason}`, { cause: error })
  }
}

export function judge(page: string): Verdict {
  if (/redirect_uri(?:'|&#39;) is not valid|matches a redirect URI registered/i.test(page)) return 'refused'
  // Looks only at text that the player would see, because scripts also name errors that haven't happened.
  const [start = '', ...scripts] = page.split(/<script/i)
  const text = [
    start,
    ...scripts.map(part =>
      part
        .split(/<\/script>/i)
        .slice(1)
        .join(' '),
    ),
  ]
    .join(' ')
    .replace(/<[^<>]*>/g, ' ')
    .replaceAll('&nbsp;', ' ')
    .replace(/\s+/g, ' ')
  return /unable to complete your request|AADSTS\d/i.test(text) ? 'error-page' : 'ok'
}
