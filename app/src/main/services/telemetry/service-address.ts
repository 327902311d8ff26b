import * as settings from '../settings.js'

/** Address of a route of the launcher's own service. */
export function serviceAddress(route: string): string {
  return settings.apiBase().replace(/\/+$/, '') + route
}
