/**
 * The time as the sign-in services have it. The clocks of players' computers are minutes off, sometimes hours,
 * and the services refuse a signed request from another time.
 */
let offsetMs: number | undefined

/** Takes the `date` header of a reply, which counts whole seconds. */
export function learn(date: string | null | undefined): void {
  const time = Date.parse(date ?? '')
  if (!Number.isNaN(time)) offsetMs = time + 500 - Date.now()
}

/** False until a service has answered. */
export function isKnown(): boolean {
  return offsetMs !== undefined
}

/** ms since the epoch. */
export function now(): number {
  return Date.now() + (offsetMs ?? 0)
}
