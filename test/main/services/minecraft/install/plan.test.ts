// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the game's own placeholders
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { documentPath } from '#app/main/services/minecraft/install/manifest.js'
import { artifactPath, buildPlan, nativesSubdir } from '#app/main/services/minecraft/install/plan.js'
import { paths } from '#app/main/services/paths.js'
import { removeOnceClosed } from '../../../../remove.js'
import { GameFiles, type GameVersion } from '../../../../world/game-files.js'
import { onMachine } from '../machine.js'

const root = mkdtempSync(join(tmpdir(), 'pelto-plan-'))
// Has to come before the documents are stored, because `store` reads `paths.versions` while this
// module is still loading.
paths.init(root)
after(() => removeOnceClosed(root))

const game = new GameFiles({ versions: ['26.2', '1.21.11', '1.20.4', '1.16.5', '1.8.9', 'b1.7.3'] })
// The documents are written to disk up front, where `buildPlan` finds them, so no file server is
// started here. All tests share this one folder, which is why each stores its own documents under
// ids that no other test uses.
for (const id of game.versions) {
  const document = game.get(game.documentOf(id).url)
  store(id, JSON.parse(String(document)))
}

/**
 * Already called above while the module loads. That works because function declarations are
 * hoisted; a `const` with an arrow function would not be initialized yet.
 */
function store(id: string, document: object): void {
  const path = documentPath(paths.versions, id)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, JSON.stringify({ id, ...document }))
}

/**
 * `modern('3.3.2', 'macos')` starts with `lwjgl-3.3.2-natives-macos.jar`. The order of the modules
 * matters, since the plan's natives are compared in order.
 */
function modern(version: string, ending: string): string[] {
  return ['lwjgl', 'lwjgl-glfw', 'lwjgl-openal'].map(module => `${module}-${version}-natives-${ending}.jar`)
}

test('natives that a version lists in both ways belong together', async () => {
  const name = 'org.lwjgl:lwjgl:3.3.1'
  const file = (ending: string) => ({ path: `lwjgl-${ending}.jar`, url: `https://files.example/${ending}` })
  // The first entry finds its file through the `natives` map, the second has the classifier in its
  // coordinate. They must be treated as one library: on ia32 the map alone would still choose
  // `natives-windows`, and the plan would hold two natives although only `windows-x86` fits.
  store('22w18a', {
    libraries: [
      {
        name,
        natives: { windows: 'natives-windows' },
        downloads: { classifiers: { 'natives-windows': file('windows') } },
      },
      { name: `${name}:natives-windows-x86`, downloads: { artifact: file('windows-x86') } },
    ],
  })
  for (const [arch, native] of [
    ['x64', 'windows'],
    ['ia32', 'windows-x86'],
  ] as const) {
    // The platform and processor apply to the callback, so the plan has to be built inside it.
    const { nativeLibraries } = await onMachine('win32', arch, () => buildPlan('home', '22w18a'))
    assert.deepEqual(
      nativeLibraries.map(({ relative }) => relative),
      [`lwjgl-${native}.jar`],
    )
  }
})

test('the logging configuration is only optional if the logging library is safe without it', async () => {
  const file = { id: 'client.xml', url: 'https://files.example/client.xml' }
  // The parts of a version have to be compared as numbers. As text, 2.17.0 comes before 2.8.1, and
  // no single limit could then put both on the right side. A suffix such as `-beta9` must not get
  // in the way either.
  for (const [version, isOptional] of [
    ['2.0-beta9', false],
    ['2.8.1', false],
    ['2.17.0', true],
  ] as const) {
    const libraries = [{ name: `org.apache.logging.log4j:log4j-core:${version}` }]
    store(`logs-${version}`, { logging: { client: { file } }, libraries })
    // A plan without a logging configuration gives `undefined` here, which strict comparison
    // doesn't accept as `false`.
    assert.equal((await buildPlan('home', `logs-${version}`)).loggingConfig?.optional, isOptional)
  }
})

test('every system gets one version of the graphics library, with natives that fit', async () => {
  const speech = (system: string) => `text2speech-1.11.3-natives-${system}.jar`
  const old = (version: string, system: string) => [
    `lwjgl-platform-${version}-natives-${system}.jar`,
    `jinput-platform-2.0.5-natives-${system}.jar`,
  ]
  const twitch = 'twitch-external-platform-4.5-natives-windows'
  // Each row holds the version, platform, processor, the one lwjgl version expected and the native
  // jars in plan order. On macOS, 1.16.5 and 1.8.9 use an older lwjgl than on Linux, for example
  // 3.2.1 instead of 3.2.2. Where a processor has no files of its own, the system's general ones
  // are used: 1.16.5 on Windows arm64 gets `natives-windows`. For b1.7.3, the processor decides
  // between the jars ending in 64 and 32.
  const cases: [GameVersion, string, string, string, string[]][] = [
    ['26.2', 'linux', 'x64', '3.4.1', modern('3.4.1', 'linux')],
    ['26.2', 'win32', 'x64', '3.4.1', modern('3.4.1', 'windows')],
    ['26.2', 'win32', 'ia32', '3.4.1', modern('3.4.1', 'windows-x86')],
    ['26.2', 'win32', 'arm64', '3.4.1', modern('3.4.1', 'windows-arm64')],
    ['1.20.4', 'darwin', 'x64', '3.3.2', modern('3.3.2', 'macos')],
    ['1.20.4', 'darwin', 'arm64', '3.3.2', modern('3.3.2', 'macos-arm64')],
    // The game maker has no files for this processor. The existing ones may still work in emulation.
    ['1.20.4', 'linux', 'arm64', '3.3.2', modern('3.3.2', 'linux')],
    ['1.16.5', 'linux', 'x64', '3.2.2', [...modern('3.2.2', 'linux'), speech('linux')]],
    ['1.16.5', 'win32', 'arm64', '3.2.2', [...modern('3.2.2', 'windows'), speech('windows')]],
    ['1.16.5', 'darwin', 'arm64', '3.2.1', modern('3.2.1', 'macos')],
    ['1.8.9', 'linux', 'x64', '2.9.4-nightly-20150209', old('2.9.4-nightly-20150209', 'linux')],
    ['1.8.9', 'darwin', 'x64', '2.9.2-nightly-20140822', old('2.9.2-nightly-20140822', 'osx')],
    [
      'b1.7.3',
      'win32',
      'x64',
      '2.9.4-nightly-20150209',
      [...old('2.9.4-nightly-20150209', 'windows'), `${twitch}-64.jar`],
    ],
    [
      'b1.7.3',
      'win32',
      'ia32',
      '2.9.4-nightly-20150209',
      [...old('2.9.4-nightly-20150209', 'windows'), `${twitch}-32.jar`],
    ],
  ]
  for (const [id, platform, arch, version, natives] of cases) {
    const plan = await onMachine(platform, arch, () => buildPlan('home', id))
    const machine = `${id} on ${platform} ${arch}`
    const graphics = plan.libraries.filter(({ name }) => name.includes('lwjgl'))
    // The third part of a coordinate is its version. If entries meant for another system slipped
    // through, 3.2.1 and 3.2.2 would both be in the set.
    assert.deepEqual([...new Set(graphics.map(({ name }) => name.split(':')[2]))], [version], machine)
    // Two libraries with the same target would make the set smaller than the list.
    assert.equal(new Set(plan.libraries.map(({ dest }) => dest)).size, plan.libraries.length, machine)
    assert.deepEqual(
      plan.nativeLibraries.map(({ dest }) => basename(dest)),
      natives,
      machine,
    )
  }
})

test('every planned file has an address, a digest and a path in the shared folders', async () => {
  const plan = await buildPlan('home', '1.20.4')
  assert.equal(plan.clientJar?.dest, join(paths.versions, '1.20.4', '1.20.4.jar'))
  assert.equal(plan.loggingConfig?.dest, join(paths.assets, 'log_configs', 'client-1.12.xml'))
  assert.equal(plan.loggingConfig?.optional, true)
  // Each address must lead to a file that the game really offers, and the planned size must equal
  // that file's length. The digest is only checked for its form, 40 hexadecimal digits.
  for (const file of [plan.clientJar, plan.loggingConfig, ...plan.libraries, ...plan.nativeLibraries]) {
    const body = game.get(file?.url ?? '')
    assert.ok(body, file?.url)
    assert.equal(file?.size, body.length)
    assert.match(file?.sha1 ?? '', /^[0-9a-f]{40}$/)
  }
  assert.deepEqual(plan.javaVersion, { component: 'java-runtime-gamma', majorVersion: 17 })
})

test('a library that is listed by its coordinate comes from its own repository, with the digest from the profile', async () => {
  store('loader-profile', {
    inheritsFrom: '1.20.4',
    libraries: [
      { name: 'net.example:loader:1.2', url: 'https://maven.example/releases' },
      { name: 'net.example:mixin:0.9', url: 'https://maven.example/releases/', sha1: 'ab12', size: 7 },
      { name: 'net.example:loose:1' },
      { name: 'no-coordinate', url: 'https://maven.example/' },
    ],
  })
  // One repository address ends with a slash and the other doesn't, yet both must be joined to the
  // path with exactly one. An entry without `url` falls back to the game's own library server and
  // is optional. `no-coordinate` can't be turned into a path, so it is left out despite its
  // address.
  const { libraries, clientJar, jarId } = await buildPlan('home', 'loader-profile')
  const added = libraries.filter(({ name }) => name.startsWith('net.example') || name === 'no-coordinate')
  assert.deepEqual(
    added.map(({ url, sha1, size, optional }) => ({ url, sha1, size, optional })),
    [
      {
        url: 'https://maven.example/releases/net/example/loader/1.2/loader-1.2.jar',
        sha1: undefined,
        size: undefined,
        optional: false,
      },
      {
        url: 'https://maven.example/releases/net/example/mixin/0.9/mixin-0.9.jar',
        sha1: 'ab12',
        size: 7,
        optional: false,
      },
      {
        url: 'https://libraries.minecraft.net/net/example/loose/1/loose-1.jar',
        sha1: undefined,
        size: undefined,
        optional: true,
      },
    ],
  )
  // The jar goes by the profile's id, although its download is inherited from 1.20.4.
  assert.equal(jarId, 'loader-profile')
  assert.equal(clientJar?.url, (await buildPlan('home', '1.20.4')).clientJar?.url)
})

test('no file can be planned outside its folder', async () => {
  const file = { url: 'https://evil.example/file', sha1: 'ab', size: 1 }
  // Paths can lead outside through the `jar` name, the id of the logging file, the path of an
  // artifact, either relative or absolute, and the version part of a coordinate.
  store('hostile', {
    jar: '../../outside',
    downloads: { client: file },
    logging: { client: { file: { id: '../../../.bashrc', ...file } } },
    libraries: [
      { name: 'a:b:1', downloads: { artifact: { path: '../../run.jar', ...file } } },
      { name: 'a:c:1', downloads: { artifact: { path: '/etc/cron.d/run', ...file } } },
      { name: 'a:d:../../../../run', url: 'https://evil.example/' },
      { name: 'a:e:1:natives-linux', downloads: { artifact: { path: '../natives.jar', ...file } } },
    ],
  })
  const plan = await buildPlan('home', 'hostile')
  // Such files are left out and the plan is still built: `null` for the client jar and the logging
  // configuration, and nothing from the two lists.
  assert.deepEqual(
    [plan.clientJar, plan.loggingConfig, ...plan.libraries, ...plan.nativeLibraries],
    [null, null],
  )
})

test('natives without a download for this system are listed, but not those excluded by rules', async () => {
  const url = 'https://libraries.example/natives.jar'
  const natives = { linux: 'natives-linux', windows: 'natives-windows' }
  store('partial', {
    libraries: [
      { name: 'a:speech:1', natives, downloads: { classifiers: { 'natives-windows': { url } } } },
      { name: 'a:bridge:1', natives: { osx: 'natives-osx' } },
      { name: 'a:excluded:1', natives, rules: [{ action: 'allow', os: { name: 'osx' } }] },
      { name: 'a:tracy:1:natives-windows', downloads: { artifact: { url } } },
      { name: 'a:tracy:1:natives-windows-x86', downloads: { artifact: { url } } },
    ],
  })
  const linux = await onMachine('linux', 'x64', () => buildPlan('home', 'partial'))
  // speech names a classifier for Linux but has no download for it, so the classifier is reported.
  // bridge doesn't name one for Linux at all. The excluded library is meant for macOS only, so
  // nothing is lacking and it isn't listed.
  assert.deepEqual(linux.skippedNatives, ['a:speech:1 (natives-linux)', 'a:bridge:1 (none for linux)'])
  const windows = await onMachine('win32', 'arm64', () => buildPlan('home', 'partial'))
  // tracy has no natives for arm64, so the plain Windows ones are taken and the x86 ones are not.
  // Only one file is planned for each `key`, which is the coordinate without its version and
  // classifier.
  assert.deepEqual(
    windows.nativeLibraries.map(({ key, classifier }) => [key, classifier]),
    [
      ['a:speech', 'natives-windows'],
      ['a:tracy', 'natives-windows'],
    ],
  )
})

test('a Maven coordinate is turned into the path of its jar', () => {
  // Dots in the group become folders. A classifier may be passed separately or follow the version
  // in the coordinate, where further parts are joined with a dash: `natives:x` becomes
  // `natives-x`. With fewer than three parts or an empty group there is no path.
  const cases: [string, string | undefined, string | null][] = [
    ['com.example:lib:1.0', undefined, 'com/example/lib/1.0/lib-1.0.jar'],
    ['com.example:lib:1.0', 'natives-linux', 'com/example/lib/1.0/lib-1.0-natives-linux.jar'],
    ['a.b:c:2:natives:x', undefined, 'a/b/c/2/c-2-natives-x.jar'],
    ['a:b', undefined, null],
    [':b:1', undefined, null],
  ]
  for (const [name, classifier, expected] of cases) assert.equal(artifactPath(name, classifier), expected)
})

test("natives are unpacked into the folder that the version's arguments name", () => {
  const folder = '-Djava.library.path=${natives_directory}'
  const cases: [string[], string][] = [
    [['-cp', folder], ''],
    [[`${folder}/java`], 'java'],
    [[`${folder}/x//`], 'x'],
    [[`${folder}/a/b`, `${folder}/java`], ''],
    [[`${folder}/..`], ''],
    [[`${folder}\\up`, `${folder}/java`], 'java'],
  ]
  for (const [list, expected] of cases) assert.equal(nativesSubdir(list), expected, list.join(' '))
  // Arguments can also be objects whose `value` is one string or a list of them, and both forms
  // have to be searched.
  assert.equal(nativesSubdir([{ value: ['-a', '-b'] }, { value: `${folder}/java` }]), 'java')
})
