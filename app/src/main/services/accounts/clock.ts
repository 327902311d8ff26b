/**
 * The time according to the sign-in services. The clocks of players' computers are often minutes off,
 * sometimes hours, and the services refuse requests that are signed with a wrong time.
 */
let offsetMs: number | undefined

/** Sets the clock by the `date` header of a reply, which is exact to the second. */
export function learn(date: string | null | undefined): void {
  const time = Date.parse(date ?? '')
  if (!Number.isNaN(time)) offsetMs = time + 500 - Date.now()
}

/** False until a service has answered. */
export function isKnown(): boolean {
  return offsetMs !== undefined
}

/** Milliseconds since the epoch. */
export function now(): number {
  return Date.now() + (offsetMs ?? 0)
}
