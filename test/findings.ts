/** What an inspection found, by area. */
export type Findings = Map<string, string[]>

/** The area of a launcher that ended before it could tell anything. */
export const NO_RESULT = 'a whole look'

/**
 * A busy computer causes false alarms, so a fault counts only when a second look finds it too. One that ended
 * without a result clears nobody, and is a fault itself.
 */
export function confirmed(first: Findings, second: Findings): { lasting: Findings; once: string[] } {
  if (second.has(NO_RESULT)) return { lasting: new Map([...first, ...second]), once: [] }
  const again = new Set([...second.values()].flat().map(alike))
  const lasting: Findings = new Map()
  const once: string[] = []
  for (const [area, failures] of first) {
    const counts = (text: string) => area === NO_RESULT || again.has(alike(text))
    lasting.set(area, failures.filter(counts))
    once.push(...failures.filter(text => !counts(text)))
  }
  return { lasting, once }
}

/** The same fault measured a second time may differ by some pixels. */
function alike(failure: string): string {
  return failure.replace(/[\d.]+/g, '0')
}
