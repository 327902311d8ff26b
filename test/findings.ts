/** What an inspection found, by area. */
export type Findings = Map<string, string[]>

/** Stands for a launcher that ended before it could report anything. */
export const NO_RESULT = 'a whole look'

/**
 * A busy computer causes false alarms, so a fault counts only if a second look finds it, too. If a look ended
 * without a result, that is a fault itself, and the other look's faults all count.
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

/** When a fault is measured again, its numbers may differ slightly. */
function alike(failure: string): string {
  return failure.replace(/[\d.]+/g, '0')
}
