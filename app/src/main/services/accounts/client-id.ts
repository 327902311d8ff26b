/**
 * The application that the launcher signs in as, and the addresses at Microsoft that belong to it. Worked out
 * again for every call.
 */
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

/** Whether the client id belongs to the game itself. Such a sign-in reaches the game services another way. */
export function usesLauncherApp(): boolean {
  return msUsesLauncherApp(msClientId())
}
