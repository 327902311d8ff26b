import type { ServerModId } from '../../../shared/records/server-mods.js'
import { MOD_IDS } from '../server-mod-names.js'

const FAILURE =
  /Mixin apply failed|Critical injection failure|InvalidInjectionException|InvalidMixinException|MixinApplyError|MixinTransformerError|MixinInitialisationError|Could not load mod|ModResolutionException/gi
/** A failure counts for a mod if it is at most this many characters away from its name. */
const NEAR = 4000
const SHORTEST = 8
/**
 * What surrounds a mod in a list of all mods: `\t- pelto-brand 1.0.0` at startup, `\t\tpelto-brand: Pelto
 * Brand 1.0.0` in a crash report.
 */
const LISTED = { before: /^\s[\s|\\-]*$/, after: /^(?:: | \d)/ }
const LINE_START = 80

/**
 * The server mod that probably caused a crash, by the game's output. Lists of all mods don't count: the
 * loader prints one at every start, close to the failures of other mods.
 */
export function blameFor(output: string): ServerModId | null {
  if (output.length < SHORTEST) return null
  const failures = [...output.matchAll(FAILURE)].map(({ index }) => index)
  if (failures.length === 0) return null
  const isNamed = (name: string) =>
    placesOf(name, output).some(
      place => failures.some(failure => Math.abs(failure - place) < NEAR) && !isListed(output, place, name),
    )
  const spellings = (id: string) => ['-', '.', '_', '/'].map(mark => id.replace('-', mark))
  return MOD_IDS.find(id => spellings(id).some(isNamed)) ?? null
}

function placesOf(name: string, text: string): number[] {
  const places: number[] = []
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) places.push(at)
  return places
}

function isListed(text: string, place: number, name: string): boolean {
  const before = text.slice(Math.max(0, place - LINE_START), place)
  const line = before.slice(before.lastIndexOf('\n') + 1)
  const after = text.slice(place + name.length, place + name.length + 2)
  return LISTED.before.test(line) && LISTED.after.test(after)
}
