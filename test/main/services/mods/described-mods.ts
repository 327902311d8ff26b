/**
 * Descriptions of mods as their makers write them, with what the player should see. The texts are made up,
 * but each format was found in released mods.
 */
import { skinPicture } from '../../../world/sign-in/skin-picture.js'

/**
 * One row is a jar to build and the listing it must lead to. mods.test.ts makes a test of each
 * row: it packs `files` into `case.jar`, puts that into an empty instance, lists the folder and
 * compares the entry with `expected`.
 */
export interface DescribedMod {
  /** What is special about it. */
  why: string
  /**
   * Paths inside the jar with their contents. They are packed as written here, so a row can get
   * one wrong on purpose, as `META-INF/Mods.toml` does.
   */
  files: Record<string, Buffer | string>
  /**
   * Left-out fields aren't compared, so a row names what it is about. A field set to null is
   * different: the comparison is strict, and the listing must then hold null, not undefined. The
   * listing must also report no error, even for a description that can't be parsed.
   */
  expected: {
    /**
     * Compared with `displayName`. A row without a name in its description expects the id, as in
     * `boats`, and one without a readable description expects `case`, the file name without its
     * ending.
     */
    name: string
    modId?: string | null
    version?: string | null
    loader?: string
    authors?: string[]
    description?: string
    mcVersions?: string[]
    /**
     * Ids of other mods that are needed. The game, the loader and Java don't belong here: of the
     * four entries in `depends` of `lamp`, only `fabric-api` remains. Optional ones are left out
     * too.
     */
    requires?: string[]
    provides?: string[]
    /**
     * True demands a cached picture with exactly the bytes of PICTURE. Without this field, the
     * picture isn't looked at.
     */
    hasIcon?: boolean
  }
}

const FABRIC = 'fabric.mod.json'
const FORGE = 'META-INF/mods.toml'
const NEOFORGE = 'META-INF/neoforge.mods.toml'
/**
 * Supplies the version where the description has a placeholder. A line that starts with a space
 * continues the one before, so `1.16.5-` and ` 5.1.0` give `1.16.5-5.1.0`. The 9 after the blank
 * line belongs to another section and doesn't count.
 */
const MANIFEST = 'META-INF/MANIFEST.MF'
/** The only picture of any mod here that can be shown. */
export const PICTURE = skinPicture('mod')
/** Its header asks for 23,000 points in each direction, which would take 2 GB. */
const HUGE_PICTURE = Buffer.from(PICTURE)
// In a PNG, the width is the 4 bytes at offset 16 and the height those at 20, both big-endian.
// Buffer.from made a copy, so PICTURE keeps its real size.
HUGE_PICTURE.writeUInt32BE(23_000, 16)
HUGE_PICTURE.writeUInt32BE(23_000, 20)
/** Placeholders as build tools write them. */
const placeholder = (name: string) => `$\{${name}}`

export const DESCRIBED_MODS: readonly DescribedMod[] = [
  {
    why: 'of several pictures that may be its logo, the one in the fewest folders is',
    files: {
      [FABRIC]: '{"id":"boats"}',
      'assets/gui/buttons/icon_off.png': HUGE_PICTURE,
      'pack_icon.png': PICTURE,
    },
    expected: { name: 'boats', hasIcon: true },
  },
  {
    why: 'a picture that would fill the memory is left out',
    files: { [FABRIC]: '{"id":"big","icon":"big.png"}', 'big.png': HUGE_PICTURE },
    expected: { name: 'big', hasIcon: false },
  },
  {
    why: 'people as records, icons by size, and parts of other mods inside',
    files: {
      [FABRIC]: JSON.stringify({
        id: 'lamp',
        name: 'Lamp\u200e\u200e',
        version: '1.2.0+mc1.21',
        authors: [{ name: 'Ada' }, 'Ben', { contact: {} }, '', ...'CDEFGHI'],
        icon: { 32: 'small.png', 128: 'large.png' },
        depends: { minecraft: ['1.21', '1.21.1'], fabricloader: '*', java: '>=21', 'fabric-api': '*' },
        provides: ['lantern'],
        jars: [{ file: 'META-INF/jars/inner-1.jar' }],
      }),
      'large.png': PICTURE,
      'META-INF/jars/inner-1.jar': 'PK',
    },
    expected: {
      name: 'Lamp',
      modId: 'lamp',
      version: '1.2.0+mc1.21',
      loader: 'fabric',
      authors: ['Ada', 'Ben', ...'CDEFGH'],
      mcVersions: ['1.21', '1.21.1'],
      requires: ['fabric-api'],
      provides: ['lantern'],
      hasIcon: true,
    },
  },
  {
    why: 'a byte order mark, comments, a comma too many and a text over two lines',
    files: {
      [FABRIC]:
        '\ufeff{ // made by hand\r\n "id": "loose", "name": "Loose",\r\n "description": "One\r\ntwo /* no comment */",\r\n "authors": ["A",], }',
    },
    expected: { name: 'Loose', description: 'One two /* no comment */', authors: ['A'], requires: [] },
  },
  {
    why: 'the oldest form, without a name and with a picture that was never packed',
    files: {
      [FABRIC]: '{"id":"plain","icon":"assets/modid/icon.png","authors":{},"requires":{"fabric":"*"}}',
      'assets/plain/icon.png': PICTURE,
      'logo.png': PICTURE,
    },
    expected: { name: 'plain', version: null, authors: [], requires: ['fabric'], hasIcon: true },
  },
  {
    why: 'a broken description beside a good one for another loader',
    files: { [FABRIC]: '{"id": "x" "name"', [FORGE]: '[[mods]]\nmodId="spare"\ndisplayName="Spare"' },
    expected: { name: 'Spare', loader: 'forge' },
  },
  {
    why: 'bare names, people by what they did, an unfilled version',
    files: {
      'quilt.mod.json5': `{ quilt_loader: { id: "quilted", version: "${placeholder('theVersion')}", metadata: { name: "Quilted", description: "Warm.", contributors: { Ada: "Owner", Ben: "Author" } }, depends: ["quilt_loader", { id: "minecraft", versions: ">=1.20" }, { id: "qsl", versions: "*" }, { id: "lamps", optional: true }] } }`,
    },
    expected: {
      name: 'Quilted',
      version: null,
      loader: 'quilt',
      authors: ['Ada', 'Ben'],
      description: 'Warm.',
      mcVersions: ['>=1.20'],
      requires: ['qsl'],
    },
  },
  {
    why: 'a file name in the wrong case, a text over several lines, and its version in the manifest',
    files: {
      'META-INF/Mods.toml': `modLoader="javafml" #mandatory\n[[mods]] # one\nmodId="anvil"\nversion="${placeholder('file.jarVersion')}"\ndisplayName='Anvil #2'\nauthors="Ada, Ben"\nlogoFile="/anvil.png"\ndescription='''\n§aHeavy\n  thing # really\n'''\n[[dependencies.examplemod]]\nmodId="minecraft"\nversionRange="[1.1]"\n[[dependencies.anvil]]\nmodId="minecraft"\nmandatory=true\nversionRange="[1.16,1.17)"\n[[dependencies.anvil]]\nmodId="hammer"\nmandatory=true\n[[dependencies.anvil]]\nmodId="tongs"\nmandatory=false`,
      [MANIFEST]:
        'Manifest-Version: 1.0\r\nImplementation-Version: 1.16.5-\r\n 5.1.0\r\n\r\nName: x\r\nImplementation-Version: 9\r\n',
      'anvil.png': PICTURE,
    },
    expected: {
      name: 'Anvil #2',
      version: '1.16.5-5.1.0',
      loader: 'forge',
      authors: ['Ada', 'Ben'],
      description: 'Heavy thing # really',
      mcVersions: ['[1.16,1.17)'],
      requires: ['hammer'],
      hasIcon: true,
    },
  },
  {
    why: 'authors above the list of mods, requirements in one plain list, two mods in one file',
    files: {
      [NEOFORGE]:
        'authors = "17"\n[[mods]]\nmodId = "cells"\ndisplayName = "Cells"\nversion = "4.8.1"\n[[mods]]\nmodId = "cells_extra"\n[[dependencies]]\nmodId = "energy"\n[[dependencies]]\nmodId = "neoforge"\ntype = "required"\n[[dependencies]]\nmodId = "more"\ntype = "OPTIONAL"',
    },
    expected: {
      name: 'Cells',
      version: '4.8.1',
      loader: 'neoforge',
      authors: ['17'],
      requires: ['energy'],
      provides: ['cells_extra'],
    },
  },
  {
    why: 'made for NeoForge under the old name of the file, and written in one line',
    files: {
      [FORGE]:
        "mods = [ { modId = 'one', displayName = 'One', authors = ['A', 'B'] }, ]\ndependencies.'one' = [{ modId = 'neoforge' }]",
    },
    expected: { name: 'One', loader: 'neoforge', authors: ['A', 'B'] },
  },
  {
    why: 'a list below another, with requirements in one text',
    files: {
      'mcmod.info':
        '{"modList":[{"modid":"Old","name":"Old Mod","mcversion":"1.7.10","version":"@VERSION@","authorList":["Ada, Ben"],"requiredMods":["Forge@[10.13,)","OldCore@[1.1,2)"],"dependencies":["mod_MinecraftForge,OldCore"]}]}',
    },
    expected: {
      name: 'Old Mod',
      version: null,
      loader: 'forge',
      authors: ['Ada, Ben'],
      mcVersions: ['1.7.10'],
      requires: ['OldCore'],
    },
  },
  {
    why: 'broken beyond repair: known by its file name',
    files: { 'mcmod.info': '[{"modid": "x"\n"name": "X"}]' },
    expected: { name: 'case', modId: null, loader: 'forge' },
  },
  {
    why: 'no description at all',
    files: { 'a/B.class': 'x' },
    expected: { name: 'case', modId: null, loader: 'unknown', hasIcon: false },
  },
]
