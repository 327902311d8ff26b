/** Installs a few harmless mods, so that the mods page has something to show during an inspection. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import * as instances from '../services/instances.js'
import * as mods from '../services/mods/index.js'
import { messageOf } from '../util/errors.js'
import { logger } from '../util/logger.js'
import { buildStoredZip } from './stored-zip.js'

/**
 * A count of 0 has two meanings: with dir all the files were there already, with reason nothing
 * could be done. Callers tell them apart by the field that is present.
 */
export type DemoSeedResult = { seeded: number; dir: string } | { seeded: 0; reason: string }

interface DemoMod {
  file: string
  name: string
  version: string
  authors: string[]
  vendor: string
}

/**
 * mod is a function declaration and therefore hoisted, so it can be called here above its
 * definition. The set includes a very long name, a mod with two authors and a file that ends in
 * .disabled, so the page has such cases to show.
 */
const DEMO_MODS: readonly DemoMod[] = [
  mod('demo-lanterns-1.2.0.jar', 'Demo Lanterns', '1.2.0', ['Ada Birch']),
  mod('demo-sodium-lights-0.6.3.jar', 'Demo Sodium Lights', '0.6.3', ['Jon Fell']),
  mod('demo-map-of-all-the-northern-islands-4.0.1.jar', 'Demo Map of All the Northern Islands', '4.0.1', [
    'Mira Sund',
    'Tove Lind',
  ]),
  mod('demo-snowshoes-2.0.jar', 'Demo Snowshoes', '2.0', ['Ada Birch']),
  mod('demo-iris-fog-1.1.jar', 'Demo Iris Fog', '1.1', ['Sam Hale']),
  mod('demo-quiet-doors-3.4.5.jar.disabled', 'Demo Quiet Doors', '3.4.5', ['Lena Moor']),
  mod('demo-campfire-tales-0.9.jar', 'Demo Campfire Tales', '0.9', ['Jon Fell', 'Sam Hale']),
]
/**
 * Tested against the file name. It matches demo-sodium-lights and demo-iris-fog, which get an
 * extra shader entry in entriesOf.
 */
const WITH_SHADERS = /sodium|iris/i

const log = logger.scope('inspect')

function mod(file: string, name: string, version: string, authors: string[]): DemoMod {
  return { file, name, version, authors, vendor: authors.join(' and ') }
}

/** Existing files don't change. */
export function seedDemoMods(): DemoSeedResult {
  // Any error ends up as a reason in the result, so callers need no catch. Files written before
  // the error stay, although seeded is then 0.
  try {
    const selected = instances.selected()
    if (!selected) return { seeded: 0, reason: 'There is no instance to put mods into' }
    const dir = instances.modsPath(selected.id)
    // With recursive, a folder that exists already is no error and missing parents are created.
    mkdirSync(dir, { recursive: true })
    // Compares exact file names, including the ending .disabled. This is what makes a second run
    // write nothing.
    const missing = DEMO_MODS.filter(({ file }) => !existsSync(join(dir, file)))
    for (const row of missing) writeFileSync(join(dir, row.file), buildStoredZip(entriesOf(row)))
    if (missing.length > 0) {
      // Nobody waits for the list. The empty catch keeps a failure from becoming an unhandled
      // rejection.
      mods.list(selected.id).catch(() => {})
      log.info(`Demo mods written: ${missing.length} to ${dir}`)
    }
    return { seeded: missing.length, dir }
  } catch (error) {
    log.info(`The demo mods could not be written: ${messageOf(error)}`)
    return { seeded: 0, reason: messageOf(error) }
  }
}

/**
 * Builds the contents of one jar as a map from path to text, which buildStoredZip packs.
 */
function entriesOf({ file, name, version, authors, vendor }: DemoMod): Record<string, string> {
  const metadata = {
    schemaVersion: 1,
    id: file.replace(/[^a-z0-9]+/gi, '-'),
    name,
    version,
    description: `${name} does nothing at all: it is there to be looked at.`,
    authors: authors.map(author => ({ name: author })),
    environment: '*',
    depends: { minecraft: '>=1.16' },
  }
  // The last line of a manifest needs its line break too, or a reader may ignore it. If the test
  // for shaders fails, false is spread, which adds no entry.
  return {
    'fabric.mod.json': JSON.stringify(metadata),
    'META-INF/MANIFEST.MF': `Manifest-Version: 1.0\nImplementation-Title: ${name}\nImplementation-Version: ${version}\nImplementation-Vendor: ${vendor}\n`,
    ...(WITH_SHADERS.test(file) && { 'assets/demo/shaders/readme.txt': 'No shaders in here.\n' }),
  }
}
