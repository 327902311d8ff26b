/** Which application the launcher signs in as, and where Microsoft answers for it. Read anew each time. */
import {
  type MicrosoftEndpoints,
  MS_OAUTH,
  msEndpoints,
  msUsesLauncherApp,
} from '../../../shared/constants.js'
import * as settings from '../settings.js'

export function msClientId(): string {
  return process.env.PELTO_MS_CLIENT_ID || settings.all().advanced.microsoftClientId || MS_OAUTH.clientId
}

export function hasClientId(): boolean {
  return msClientId() !== ''
}

export function requireMsClientId(): string {
  const id = msClientId()
  if (id === '') throw new Error('Signing in with Microsoft isn’t set up in this launcher.')
  return id
}

export function currentMsEndpoints(): MicrosoftEndpoints {
  return msEndpoints(msClientId())
}

/** True for an application of the game's own, which takes another road to the game services. */
export function usesLauncherApp(): boolean {
  return msUsesLauncherApp(msClientId())
}
