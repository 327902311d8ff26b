import type { ServerModId } from '../../../shared/records/server-mods.js'
import { MOD_IDS } from '../../../shared/server-mod-names.js'

const FAILURE =
  /Mixin apply failed|Critical injection failure|InvalidInjectionException|InvalidMixinException|MixinApplyError|MixinTransformerError|MixinInitialisationError|Could not load mod|ModResolutionException/gi
/** Characters between the name of a mod and the failure that it counts for. */
const NEAR = 4000
const SHORTEST = 8
/** As in `\t- pelto-brand 1.0.0` at the start, and in `\t\tpelto-brand: Pelto Brand 1.0.0` of a crash report. */
const LISTED = { before: /^\s[\s|\\-]*$/, after: /^(?:: | \d)/ }
const LINE_START = 80

/**
 * The server mod that a crashed game's output points at. That the loader lists a mod says nothing: it does so at
 * every start, close to the failures of all others.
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
