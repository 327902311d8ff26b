// Packages the network's own mods for the launcher, with their index. Needs a Java compiler and a build. The
// same sources always give identical files. An argument sets another target folder.
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { jar } from '../test/dist/world/jar.js'
import { root } from './prepare.mjs'

const VERSION = '1.0.0'
/**
 * Each mod is packed once for each entry, so 2 mods and 20 versions give 40 jars. The class in
 * them is the same; only the file name and the metadata differ.
 */
const GAME_VERSIONS = [
  ...['1.20.4', '1.20.5', '1.20.6', '1.21', '1.21.1', '1.21.2', '1.21.3', '1.21.4', '1.21.5', '1.21.6'],
  ...['1.21.7', '1.21.8', '1.21.9', '1.21.10', '1.21.11', '26.1', '26.1.1', '26.1.2', '26.2', '26.3'],
]
// The oldest Java that these versions use. Later ones can run its classes.
const JAVA = '17'
/**
 * `entry` serves as Fabric's entry point and, with slashes for dots, as the path of source and
 * class: `pelto.brand.PeltoBrand` becomes `pelto/brand/PeltoBrand.java`. Only that one class goes
 * into the jar, so a mod can't rely on a helper or nested class.
 */
const MODS = [
  {
    id: 'pelto-brand',
    name: 'Pelto Brand',
    description: 'Marks the game as one of the Pelto SMP network.',
    entry: 'pelto.brand.PeltoBrand',
  },
  {
    id: 'pelto-quests',
    name: 'Pelto Quests',
    description: 'Tells in the game what was unlocked in the launcher.',
    entry: 'pelto.quests.PeltoQuests',
  },
]

const target = process.argv[2] ?? join(root, 'app', 'assets', 'mods')
/**
 * Comes before anything is written, so a compile error throws and leaves the target folder as it
 * was.
 */
const classes = compile()
mkdirSync(target, { recursive: true })
const jars = MODS.flatMap(mod => GAME_VERSIONS.map(game => pack(mod, game)))
writeFileSync(join(target, 'index.json'), `${JSON.stringify({ version: 1, jars }, null, 2)}\n`)
console.log(`${jars.length} mods in ${target}`)

function pack({ id, name, description, entry }, game) {
  const file = `${id}-${VERSION}+mc${game}.jar`
  const about = {
    schemaVersion: 1,
    id,
    version: `${VERSION}+mc${game}`,
    name,
    description,
    authors: ['Pelto SMP'],
    environment: 'client',
    entrypoints: { client: [entry] },
    depends: { fabricloader: '>=0.15.0', minecraft: game, java: `>=${JAVA}` },
  }
  const path = `${entry.replaceAll('.', '/')}.class`
  const body = jar({
    'META-INF/MANIFEST.MF': 'Manifest-Version: 1.0\r\n\r\n',
    'fabric.mod.json': `${JSON.stringify(about, null, 2)}\n`,
    [path]: classes.get(entry),
  })
  writeFileSync(join(target, file), body)
  // Hash and size come from the very bytes that were written, so the index matches the file.
  const sha1 = createHash('sha1').update(body).digest('hex')
  return { file, sha1, size: body.length, modId: id, mc: [game] }
}

function compile() {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-server-mods-'))
  try {
    const sources = join(root, 'scripts', 'server-mods')
    const paths = MODS.map(({ entry }) => join(sources, `${entry.replaceAll('.', '/')}.java`))
    // `--release` makes a newer compiler keep to the classes and library of Java 17. `-g:none`
    // leaves out debugging details such as source names and line numbers.
    execFileSync('javac', ['-g:none', '--release', JAVA, '-sourcepath', sources, '-d', folder, ...paths])
    return new Map(
      MODS.map(({ entry }) => [entry, readFileSync(join(folder, `${entry.replaceAll('.', '/')}.class`))]),
    )
  } finally {
    // By now the classes are in memory, because the map is complete before this runs. A failed
    // compilation also ends here.
    rmSync(folder, { recursive: true })
  }
}
