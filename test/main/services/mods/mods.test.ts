/*
 * Runs the mod library on real folders: it lists, switches, installs, removes, inspects and
 * watches jars that the tests build themselves. Usually a test takes an empty instance, writes
 * files straight into its mods folder, calls the library, and then compares both the answer and
 * what is left on the disk. One launcher with its settings, index and cache serves the whole file,
 * so a test that changes shared state has to put it back. Calling `mods.init()` again stands for a
 * restart. Much of the library works in the background, which is why several tests wait with
 * `until` before they go on.
 */
import assert from 'node:assert/strict'
import fs, {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import * as instances from '#app/main/services/instances.js'
import * as mods from '#app/main/services/mods/index.js'
import { parseLenientJson, parseToml } from '#app/main/services/mods/lenient-parsers.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import type { ModEvent } from '#app/shared/records/mods.js'
import { remove } from '../../../remove.js'
import { replace } from '../../../replace.js'
import { unixOnly } from '../../../unix-only.js'
import { until } from '../../../until.js'
import { workTime } from '../../../work-time.js'
import { jar } from '../../../world/jar.js'
import { onMachine } from '../minecraft/machine.js'
import { DESCRIBED_MODS, PICTURE } from './described-mods.js'
import { fabricMod, startLibrary } from './mods-folder.js'

const { root, emptyInstance } = startLibrary()
/**
 * Neither the id nor the title gives the client away. Only the path of its class does, so these
 * tests also prove that the contents of a jar are searched.
 */
const WURST = jar({ 'fabric.mod.json': '{"id":"w","name":"W"}', 'net/wurstclient/W.class': '' })

/** The events that the library emits while `run` works. */
async function told(run: () => unknown): Promise<ModEvent[]> {
  const events: ModEvent[] = []
  const end = mods.on(event => events.push(event))
  await run()
  end()
  return events
}

for (const { why, files, expected } of DESCRIBED_MODS) {
  test(`a mod is described as its player should see it: ${why}`, async () => {
    const { id, dir } = emptyInstance()
    // The file name matters: rows without a readable description expect the mod to be called
    // `case`.
    writeFileSync(join(dir, 'case.jar'), jar(files))
    const [mod] = (await mods.list(id)).mods
    assert.ok(mod)
    // These two can't be compared under their own names: `name` is `displayName` in the listing,
    // and `hasIcon` is found out from the picture itself. The other fields have the same names on
    // both sides.
    const { name, hasIcon, ...fields } = expected
    assert.deepEqual([mod.displayName, mod.error], [name, null])
    for (const [field, value] of Object.entries(fields)) {
      assert.deepEqual(new Map<string, unknown>(Object.entries(mod)).get(field), value, field)
    }
    if (hasIcon === undefined) return
    const picture = mod.icon?.replace('app://cache', paths.cache)
    assert.equal(picture !== undefined && readFileSync(picture).equals(PICTURE), hasIcon)
  })
}

test('a mod is known to add something to worlds, also by the jars inside it', async () => {
  const { id, dir } = emptyInstance()
  const block = { 'assets/pines/blockstates/pine.json': '{}' }
  const names = (...keys: string[]) => ({
    'assets/pines/lang/en_us.json': JSON.stringify(Object.fromEntries(keys.map(key => [key, 'Name']))),
  })
  // This replaces the whole description that `fabricMod` writes, including the name. The name must
  // therefore equal that of the case, as the results are looked up by it: `forOwner('hats')`
  // belongs to `hats for their owner`.
  const forOwner = (things: string) => ({
    'fabric.mod.json': JSON.stringify({ name: `${things} for their owner`, environment: 'client' }),
  })
  // Puts the files two levels deep, in `core.jar` inside `part.jar`, so looking only into the
  // first inner jar wouldn't be enough.
  const inside = (files: Record<string, string>) => ({
    'META-INF/jars/part.jar': fabricMod(
      'part',
      {},
      { 'META-INF/jars/core.jar': fabricMod('core', {}, files) },
    ),
  })
  // The pairs show where the line is. A mod's own enchantment counts, a changed one of the game
  // doesn't, but a changed `dimension_type` of the game does. A creature counts if its key has the
  // same namespace as the language file: `entity.pines.owl` does, `entity.owls.owl` in the file of
  // `pines` doesn't. Blocks count even if the mod calls itself client-only, while an item model
  // then doesn't.
  const cases: [name: string, files: Record<string, Buffer | string>, addsContent: boolean][] = [
    ['blocks', block, true],
    ['enchantment', { 'data/pines/enchantment/roots.json': '{}' }, true],
    ['only a creature', names('entity.pines.owl'), true],
    ['taller worlds', { 'data/minecraft/dimension_type/overworld.json': '{}' }, true],
    ['landscape in a pack', { 'resourcepacks/hills/data/hills/worldgen/biome/hill.json': '{}' }, true],
    [
      'things of players',
      { 'fabric.mod.json': '{"name":"things of players","custom":{"cardinal-components":["a:bag"]}}' },
      true,
    ],
    ['grave without files for players', { 'data/graves/lang/en_us.json': '{"block.graves.grave":""}' }, true],
    ['hats for their owner', { 'assets/hats/models/item/hat.json': '{}', ...forOwner('hats') }, false],
    ['blocks for their owner', { ...block, ...forOwner('blocks') }, true],
    ['inside', inside(block), true],
    ['creature inside', inside(names('entity.pines.owl')), true],
    ['map with names of others', names('key.pines.open', 'entity.owls.owl'), false],
    ['buildings', { 'data/forts/worldgen/structure_set/forts.json': '{}' }, false],
    ['changed enchantment', { 'data/minecraft/enchantment/mending.json': '{}' }, false],
    ['library inside', inside({ 'assets/pines/lang/en_us.json': '{}' }), false],
  ]
  for (const [name, files] of cases) writeFileSync(join(dir, `${name}.jar`), fabricMod(name, {}, files))
  const found = new Map((await mods.list(id)).mods.map(mod => [mod.displayName, mod.addsContent]))
  for (const [name, , addsContent] of cases) assert.equal(found.get(name), addsContent, name)
})

test('a damaged jar is listed under the name of its file', async () => {
  const { id, dir } = emptyInstance()
  // A ZIP has its table of contents at the end, so the first 60 bytes are no readable archive.
  // From the name, only `.jar.disabled` is taken off; the dots in the version stay.
  writeFileSync(join(dir, 'trinkets-2.0+mc26.2.jar.disabled'), fabricMod('trinkets').subarray(0, 60))
  const [mod] = (await mods.list(id)).mods
  assert.equal(mod?.displayName, 'trinkets-2.0+mc26.2')
  assert.ok(mod.error)
})

test('descriptions that are built to slow down the launcher are read or refused quickly', () => {
  // Each text is about a million characters long, whatever the length of its part: `[[a]]` with
  // its line break has 6 characters and is repeated 166,666 times. Unclosed quotes, comments and
  // brackets make a parser look far ahead, and doing that again at each position would take
  // quadratic time.
  const much = 1_000_000
  const worst = ['"', '/*', '"\\', ' ', '\n', '[', '{a:', "'", '#', '=', 'a.', 'a=[', '[[a]]\n', 'a="""'].map(
    part => Buffer.from(part.repeat(much / part.length)),
  )
  for (const text of worst) {
    const started = workTime()
    parseLenientJson(text)
    parseToml(text)
    // The limit is for both parsers together. What they return isn't checked, since refusing such
    // a text is as good as reading it.
    assert(workTime() - started < 3000, text.toString('utf8', 0, 10))
  }
})

test('a jar is read again only if it has changed, not after it was switched or after a restart', async () => {
  const { id, dir } = emptyInstance()
  const file = join(dir, 'a.jar')
  const time = new Date(2020, 1, 1)
  // The names used here have three letters each, so the size doesn't give a change away, and the
  // time is set by hand. The icon is there for the step that clears the cache.
  const write = (name: string, path: string) => {
    writeFileSync(path, fabricMod(name, { icon: 'i.png' }, { 'i.png': PICTURE }))
    utimesSync(path, time, time)
  }
  const nameNow = async () => (await mods.list(id)).mods[0]?.displayName
  // The launcher counts the mods of a new instance in the background, and would read the file at any moment.
  await until(() => mods.unwatch(id))
  write('one', file)
  assert.equal(await nameNow(), 'one')
  // Size and time are the same, so only reading it again would show the difference.
  write('two', file)
  assert.equal(await nameNow(), 'one')
  // Renaming keeps size and time, so the entry must be taken over under the new file name. The
  // file contains `two` by now, and the name `one` proves that it wasn't read.
  assert.equal((await mods.setEnabled(id, 'a.jar', false)).id, 'a.jar.disabled')
  const [mod] = (await mods.list(id)).mods
  assert.deepEqual([mod?.displayName, mod?.id, mod?.enabled], ['one', 'a.jar.disabled', false])
  const { modIndex } = paths.files
  const isStored = (text: string) => existsSync(modIndex) && readFileSync(modIndex, 'utf8').includes(text)
  // The index is written some time after the listing. A restart before that would find no entry
  // and read the jar again.
  await until(() => isStored(`"${id}/a.jar`))
  mods.init()
  assert.equal(await nameNow(), 'one')

  // "Clear cache" deletes the pictures.
  rmSync(paths.cache, { recursive: true })
  // The stored entry is still valid, but its picture is gone. To get it back, the listing has to
  // open the jar, and that is why the name changes to `two` although size and time don't.
  const icon = (await mods.list(id)).mods[0]?.icon?.replace('app://cache', paths.cache)
  assert.ok(icon && existsSync(icon))
  assert.equal(await nameNow(), 'two')
  write('six', file)
  utimesSync(file, new Date(2021, 1, 1), new Date(2021, 1, 1))
  assert.equal(await nameNow(), 'six')

  // An earlier launcher knew fewer banned clients.
  await until(() => isStored('"displayName":"six"'))
  write('ten', file)
  // The same time as for `six`, so the changed `tables` in the index is the only reason to read
  // the jar again.
  utimesSync(file, new Date(2021, 1, 1), new Date(2021, 1, 1))
  writeFileSync(modIndex, readFileSync(modIndex, 'utf8').replace('"tables":"', '"tables":"older'))
  mods.init()
  assert.equal(await nameNow(), 'ten')
})

test('unfinished pictures of a killed launcher are deleted', () => {
  const folder = join(paths.cache, 'mod-icons')
  mkdirSync(folder, { recursive: true })
  // No process has an id this high.
  const left = join(folder, '.0123456789abcdef.png.x1y2z3a4.4194305.tmp')
  writeFileSync(left, '')
  mods.init()
  assert.equal(existsSync(left), false)
})

test("files that aren't mods, or can't be loaded, are listed with the reason", async () => {
  const { id, dir } = emptyInstance()
  writeFileSync(join(dir, 'text.jar'), 'just text')
  writeFileSync(join(dir, 'huge.jar'), '')
  // Stretches the empty file to 536,870,913 bytes, one more than the limit.
  truncateSync(join(dir, 'huge.jar'), 512 * 1024 * 1024 + 1)
  mkdirSync(join(dir, 'folder.jar'))
  writeFileSync(join(dir, 'notes.txt'), '')
  writeFileSync(join(dir, '._sodium.jar'), 'written by macOS beside each file')
  const lying = fabricMod('liar')
  // `PK\x01\x02` begins an entry in the table of contents of a ZIP, and its uncompressed size is
  // at offset 24. The description now claims to be 4,294,967,294 bytes long. The mod must still be
  // listed without an error and counted as Fabric.
  lying.writeUInt32LE(0xfffffffe, lying.indexOf('PK\x01\x02') + 24)
  writeFileSync(join(dir, 'liar.jar'), lying)
  const { mods: list, stats } = await mods.list(id)
  assert.deepEqual(
    list.map(({ fileName, error }) => [fileName, error?.split('.')[0] ?? null]),
    [
      ['folder.jar', 'This is a folder, not a mod'],
      ['huge.jar', 'This file is larger than 512 MB, too large for a mod'],
      ['liar.jar', null],
      ['text.jar', 'This file is no ZIP archive'],
    ],
  )
  assert.deepEqual([stats.count, stats.byLoader], [4, { unknown: 3, fabric: 1 }])

  // Watching begins in the background. It would create the folder again, and Windows can't delete a watched one.
  await until(() => mods.unwatch(id))
  remove(dir)
  const gone = await mods.list(id)
  // A folder that doesn't exist is an ordinary answer with `missing`, not a rejected promise.
  assert.deepEqual([gone.missing, gone.mods, gone.stats.count], [true, [], 0])
})

test("if a file can't be read, the others are still listed", {
  skip: process.platform === 'win32',
}, async () => {
  const { id, dir } = emptyInstance()
  // The link points to itself, so the name exists in the folder, but opening it fails.
  symlinkSync('loop.jar', join(dir, 'loop.jar'))
  writeFileSync(join(dir, 'fine.jar'), fabricMod('fine'))
  const { mods: list } = await mods.list(id)
  assert.deepEqual(
    list.map(({ fileName, error }) => [fileName, error === null]),
    [
      ['fine.jar', true],
      ['loop.jar', false],
    ],
  )
})

test('a banned client is switched off wherever it is found, and stays off', async () => {
  const { id, dir } = emptyInstance()
  writeFileSync(join(dir, 'w.jar'), WURST)
  // Takes the name that `w.jar` would get when it is switched off. The client therefore has to
  // become `w.1.jar.disabled`, and this file must keep its content.
  writeFileSync(join(dir, 'w.jar.disabled'), 'mine')
  writeFileSync(join(dir, 'baritone.jar'), fabricMod('baritone'))
  writeFileSync(join(dir, 'aristois.jar'), 'by its name alone')
  const events = await told(() => mods.list(id))
  assert.deepEqual(
    events
      .flatMap(event => (event.type === 'flagged' ? [[event.replaces, event.name, event.flag.id]] : []))
      .sort(),
    [
      ['aristois.jar', 'aristois.jar.disabled', 'aristois'],
      ['w.jar', 'w.1.jar.disabled', 'wurst'],
    ],
  )
  assert.equal(readFileSync(join(dir, 'w.jar.disabled'), 'utf8'), 'mine')
  const { stats } = await mods.list(id)
  // Three are flagged, but `baritone.jar` isn't blocked and is the one mod still enabled. The file
  // with `mine` in it is off and not flagged.
  assert.deepEqual([stats.flagged, stats.blocked, stats.enabled], [3, 2, 1])

  // The file is called `w.1.jar.disabled` now, but can be asked for without the ending. The
  // message has to name the client and the evidence.
  await assert.rejects(mods.setEnabled(id, 'w.1.jar', true), /Wurst.*"wurstclient"/)
  await mods.setEnabled(id, 'baritone.jar', false)
  // The two changes are `baritone.jar` and the file with `mine` in it, which becomes `w.jar`. The
  // banned ones are reported by name instead of counting as failures.
  const bulk = await mods.setEnabledBulk(id, true)
  assert.deepEqual(
    [bulk.changed, bulk.blockedNames.sort(), bulk.failed],
    [2, ['aristois.jar.disabled', 'w.1.jar.disabled'], []],
  )
  // Switching it on by hand, past the launcher, doesn't last either: the next listing switches it
  // off again.
  renameSync(join(dir, 'w.1.jar.disabled'), join(dir, 'w.1.jar'))
  const switchedOn = (await mods.list(id)).mods.filter(({ enabled }) => enabled)
  assert.deepEqual(
    switchedOn.map(({ fileName }) => fileName),
    ['baritone.jar', 'w.jar'],
  )
})

test('the counts are those of the folder where an instance plays', async () => {
  const [one, other] = [emptyInstance(), emptyInstance()]
  instances.select(one.id)
  writeFileSync(join(one.dir, 'a.jar'), fabricMod('a'))
  await mods.list(other.id)
  // From here on, `other` plays in the folder of `one`. The counts from its own folder no longer
  // apply, so the overview is undefined until the shared folder has been listed. Listing it for
  // `one` is enough.
  instances.update(other.id, { gameDirOverride: instances.gamePath(one.id) })
  assert.equal(mods.overview(other.id), undefined)
  await mods.list(one.id)
  assert.equal(mods.overview(other.id)?.count, 1)
})

test('switching renames only one file, and never overwrites another', async () => {
  const { id, dir } = emptyInstance()
  const game = instances.gamePath(id)
  const before = readdirSync(game)
  // Without a real file name, these would lead to the mods folder itself or a folder above it, and
  // switching would rename that.
  for (const name of ['', '.', '..', 'x/..', '/'])
    await assert.rejects(mods.setEnabled(id, name, false), /name/)
  assert.deepEqual(readdirSync(game), before)

  // 62 emoji of 4 bytes and `.jar` make 252 bytes, within the usual limit of 255. `.disabled`
  // would make it 261. With 60 emoji, `.jar.disabled` ends at 253, while 61 would give 257.
  const long = `${'😀'.repeat(62)}.jar`
  // Asking for the state that a mod already has changes nothing. If the wanted name is taken, a
  // number goes before the ending, and the next free one is used: with `a.jar` and `a.1.jar`
  // there, the result is `a.2.jar`. Of a path, only the last part counts.
  const cases: [files: string[], asked: string, enabled: boolean, result: string][] = [
    [['a.jar'], 'a.jar', false, 'a.jar.disabled'],
    [['a.jar.disabled'], 'a.jar', true, 'a.jar'],
    [['a.jar.disabled'], 'a.jar', false, 'a.jar.disabled'],
    [['a.jar', 'a.jar.disabled'], 'a.jar', false, 'a.1.jar.disabled'],
    [['a.jar', 'a.1.jar', 'a.jar.disabled'], 'a.jar.disabled', true, 'a.2.jar'],
    [['A b.JAR.DISABLED'], 'A b.JAR.DISABLED', true, 'A b.JAR'],
    [['a.jar'], '../../mods/a.jar', false, 'a.jar.disabled'],
    [['a (off during search).jar.disabled'], 'a (off during search).jar.disabled', true, 'a.jar'],
    // With the ending, the name would be too long for any disk.
    [[long], long, false, `${'😀'.repeat(60)}.jar.disabled`],
  ]
  for (const [files, asked, enabled, result] of cases) {
    for (const name of readdirSync(dir)) rmSync(join(dir, name))
    // Each file contains its own name, so a file that was overwritten or lost shows up in the
    // comparison below.
    for (const name of files) writeFileSync(join(dir, name), name)
    assert.equal((await mods.setEnabled(id, asked, enabled)).id, result)
    // Every file still exists with its content.
    const left = readdirSync(dir).map(name => readFileSync(join(dir, name), 'utf8'))
    assert.deepEqual(left.sort(), files.toSorted())
  }
  await assert.rejects(mods.setEnabled(id, 'none.jar', true), /no longer/)
})

test("if some mods can't be switched, they are listed with the reason", async t => {
  const { id, dir } = emptyInstance()
  writeFileSync(join(dir, 'a.jar'), '')
  writeFileSync(join(dir, 'b.jar.disabled'), '')
  // Read again at each call of the replaced function, so the same replacement can fail in a
  // different way later in the test.
  let code = 'EROFS'
  replace(t, fs, 'renameSync', (path: string) => {
    throw Object.assign(new Error('no'), { code, path })
  })
  // One jar is on and one is off, so each direction has exactly one file to rename: `a.jar` when
  // switching off, `b.jar.disabled` when switching on.
  const results = await Promise.all([false, true].map(enabled => mods.setEnabledBulk(id, enabled)))
  assert.deepEqual(
    results.map(({ changed, failed }) => [changed, failed.map(({ name }) => name)]),
    [
      [0, ['a.jar']],
      [0, ['b.jar.disabled']],
    ],
  )
  assert.match(results[0]?.failed[0]?.reason ?? '', /can’t write to .*mods/)
  code = 'EBUSY'
  // The same code would have other causes too. The game is blamed because this instance counts as
  // running, and the last line of the test takes that back for the tests that follow.
  instances.protectRunning(playing => playing === id)
  await assert.rejects(mods.setEnabled(id, 'a.jar', false), /a\.jar is in use by the running game/)
  instances.protectRunning(() => false)
})

test('mods that a virus scanner is reading are switched once it releases them', async t => {
  const { id, dir } = emptyInstance()
  for (const name of ['a.jar', 'b.jar']) writeFileSync(join(dir, name), '')
  // For 600 ms each rename fails as if another program held the file. The call must try again
  // instead of reporting both mods as failed.
  const released = performance.now() + 600
  const { renameSync: rename } = fs
  replace(t, fs, 'renameSync', (from: string, to: string) => {
    if (performance.now() < released) throw Object.assign(new Error('held'), { code: 'EBUSY', path: from })
    rename(from, to)
  })
  const { changed } = await onMachine('win32', process.arch, () => mods.setEnabledBulk(id, false))
  assert.equal(changed, 2)
})

test('server mods are counted, but not changed', async () => {
  const { id, dir } = emptyInstance()
  const own = 'Pelto-Brand-1.0.0+mc1.21.jar'
  writeFileSync(join(dir, own), fabricMod('pelto-brand'))
  // What counts is the mod inside.
  writeFileSync(join(dir, 'pelto-brand-houses.jar'), fabricMod('houses'))
  const { mods: list, stats } = await mods.list(id)
  // The server's mod isn't listed and not part of `count`, but it has a count of its own. The
  // other jar has a similar file name and still counts as the player's, because its id is
  // `houses`.
  assert.deepEqual(
    [list.map(mod => mod.id), stats.count, stats.managedCount],
    [['pelto-brand-houses.jar'], 1, 1],
  )
  assert.equal(mods.capacity(id).count, 2)
  // Switching all mods passes over the server's mod without calling it a failure. Asking for it by
  // name is an error, as the player expects something to happen.
  const { changed, failed } = await mods.setEnabledBulk(id, false)
  assert.deepEqual([changed, failed], [1, []])
  await assert.rejects(mods.setEnabled(id, own, false), /^Error: Pelto Brand/)
  await assert.rejects(mods.remove(id, own), /^Error: Pelto Brand/)
  assert.ok(existsSync(join(dir, own)))
})

test('a removed mod is kept in the trash, next to others with the same name', async t => {
  // With the clock stopped, the time can't tell the two removed files apart. Both have the same
  // name and are removed at the same moment.
  t.mock.method(Date, 'now', () => new Date(2027, 0, 1).getTime())
  // 251 letters and `.jar` make 255 characters, so there is no room to append anything for the
  // trash.
  const name = `${'x'.repeat(251)}.jar`
  const removed = await Promise.all(
    ['one', 'two'].map(async content => {
      const { id, dir } = emptyInstance()
      writeFileSync(join(dir, name), content)
      // The folder in front of the name is ignored, so the jar in the mods folder is meant.
      const { trash } = await mods.remove(id, `../${name}`)
      assert.deepEqual(readdirSync(dir), [])
      return readFileSync(trash, 'utf8')
    }),
  )
  assert.deepEqual(removed, ['one', 'two'])
  const { id, dir } = emptyInstance()
  writeFileSync(join(dir, 'notes.txt'), '')
  await assert.rejects(mods.remove(id, 'notes.txt'), /not the name of a mod/)
  await assert.rejects(mods.remove(id, 'none.jar'), /no longer/)
})

test('a single mod can be inspected', async () => {
  const { id, dir } = emptyInstance()
  const files = { 'a.mixins.json': '{}', 'com/a/B.class': '', 'com/a/c/D.class': '', 'META-INF/KEY.RSA': '' }
  writeFileSync(join(dir, 'a.jar'), fabricMod('a', {}, files))
  const { entryCount, mixinConfigs, signaturesPresent, topLevel, classCount } = await mods.inspect(
    id,
    'a.jar',
  )
  // Five entries are the four files above and `fabric.mod.json`. In the next line, `com/a` stands
  // for both classes, as folders are shown two levels deep.
  assert.deepEqual([entryCount, classCount, mixinConfigs, signaturesPresent], [5, 2, ['a.mixins.json'], true])
  assert.deepEqual(topLevel, ['fabric.mod.json', 'a.mixins.json', 'com/a', 'META-INF/KEY.RSA'])
})

/** A character that is valid in file names here, but not on every system. */
const ODD = process.platform === 'win32' ? '!' : '?'

test('each jar is copied once, a different one with the same name gets another, and failures are listed', async () => {
  const { id, dir } = emptyInstance()
  const from = join(root, 'downloads')
  mkdirSync(from)
  const put = (name: string, content: Buffer | string) => {
    writeFileSync(join(from, name), content)
    return join(from, name)
  }
  // The emoji is where the name is cut. It has to go as a whole: half of it would be no valid
  // character.
  const long = `${'é'.repeat(99)}😀 and more than any folder shows.jar`
  // A source may be a path or a record with one. Inside `pack.zip`, `x/a.jar` differs from the
  // installed `a.jar` and gets a number, while the inner `a.jar` is the same and becomes a
  // duplicate. The macOS companion file and the path that leads out of the archive are passed over
  // without a failure. The last two sources are a file that doesn't exist and a folder.
  const sources = [
    put('a.JAR', fabricMod('a')),
    { path: put(`a b${ODD}.jar`, fabricMod('ab')) },
    put(
      'pack.zip',
      jar({
        'x/a.jar': fabricMod('other'),
        'a.jar': fabricMod('a'),
        '__MACOSX/._a.jar': 'x',
        '../up.jar': 'x',
        // Recognised only by its name.
        'aristois.jar': fabricMod('a mod'),
      }),
    ),
    put('wurst.jar', WURST),
    put('xray.jar.disabled', fabricMod('xray')),
    put(long, fabricMod('long')),
    put('text.jar', 'text'),
    put('broken-off.jar', fabricMod('broken').subarray(0, 150)),
    put('pack.mrpack', fabricMod('pack')),
    put('empty.zip', jar({ 'readme.txt': 'x' })),
    join(from, 'gone.jar'),
    from,
  ]
  const progress: number[] = []
  const result = await mods.install(id, sources, ({ written, total }) => progress.push(written / total))
  const installed = result.installed.map(({ name }) => name)
  assert.deepEqual(installed.slice(0, 6), [
    'a.jar',
    `a b${ODD === '?' ? '_' : ODD}.jar`,
    'a (1).jar',
    'aristois.jar.disabled',
    'wurst.jar.disabled',
    'xray.jar.disabled',
  ])
  assert.equal(installed[6], `${'é'.repeat(99)}.jar`)
  assert.deepEqual(result.duplicates, [{ name: 'a.jar' }])
  assert.deepEqual(
    [result.blocked, result.flagged.map(({ flag, blocked }) => [flag.id, blocked])],
    [
      2,
      [
        ['aristois', true],
        ['wurst', true],
        ['xray', true],
      ],
    ],
  )
  // Failures come in the order of the sources, each with a reason that is a full sentence.
  assert.deepEqual(
    result.failed.map(({ source, reason }) => [source, /\.$/.test(reason)]),
    ['text.jar', 'broken-off.jar', 'pack.mrpack', 'empty.zip', 'gone.jar', 'downloads'].map(name => [
      name,
      true,
    ]),
  )
  // The folder contains only complete jars, under the reported names.
  assert.deepEqual(readdirSync(dir).sort(), installed.sort())
  assert.ok(readdirSync(dir).every(name => statSync(join(dir, name)).size > 100))
  assert.equal(progress.at(-1), 1)
  // Nothing may be left in the temporary folder, not even by the sources that failed.
  assert.deepEqual(existsSync(paths.temp) ? readdirSync(paths.temp) : [], [])
})

test('an archive with more than mods says what is missing', async () => {
  const list = { minecraft: { version: '1.21.11' }, files: [{ projectID: 1 }, { projectID: 2 }] }
  const own = fabricMod('own')
  // Here a reason in `failed` doesn't mean that nothing was installed: the mod inside is
  // installed, and the reason tells what the archive had besides. Only the world on its own leads
  // to no mod.
  const cases: [files: Record<string, Buffer | string>, count: number, reason: RegExp][] = [
    [
      { 'manifest.json': JSON.stringify(list), 'overrides/mods/own.jar': own },
      1,
      /needs 2 files that its own launcher downloads/,
    ],
    [{ 'mods/own.jar': own, 'saves/Home/level.dat': '', 'kubejs/blocks.js': '' }, 1, /: saves, kubejs\.$/],
    [{ 'Home/level.dat': '' }, 0, /world belongs into .*saves\.$/],
  ]
  for (const [files, count, reason] of cases) {
    const pack = join(root, 'winter.zip')
    writeFileSync(pack, jar(files))
    const { installed, failed } = await mods.install(emptyInstance().id, [pack])
    assert.equal(installed.length, count)
    assert.match(failed[0]?.reason ?? '', reason)
  }
})

test("a mod that an antivirus deletes right away doesn't count as installed", async () => {
  const { id, dir } = emptyInstance()
  const sources = ['risky.jar', 'safe.jar'].map(name => join(root, name))
  // The ids only have to differ: `slice(-8, -4)` gives `isky` and `safe`.
  for (const source of sources) writeFileSync(source, fabricMod(source.slice(-8, -4)))
  const { installed, failed } = await mods.install(id, sources, ({ name }) => {
    // When progress is reported for the second jar, the first is already in the folder and can be
    // deleted there. `force` is needed because progress may be reported more than once.
    if (name === 'safe.jar') rmSync(join(dir, 'risky.jar'), { force: true })
  })
  assert.deepEqual(installed, [{ name: 'safe.jar', blocked: false }])
  assert.match(failed[0]?.reason ?? '', /deleted risky\.jar, probably your antivirus/)
})

test('simultaneous installs never overwrite each other, and add the same jar only once', async () => {
  const { id, dir } = emptyInstance()
  // `four` occurs twice and gives the same path twice, so five installs run at once for four
  // different jars. They all want the name `same.jar`.
  const sources = ['one', 'two', 'three', 'four', 'four'].map(name => {
    const folder = join(root, name)
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'same.jar'), fabricMod(name))
    return join(folder, 'same.jar')
  })
  await Promise.all(sources.map(source => mods.install(id, [source])))
  const names = (await mods.list(id)).mods.map(({ modId }) => modId)
  assert.deepEqual(names.sort(), ['four', 'one', 'three', 'two'])
  assert.equal(readdirSync(dir).length, 4)

  const late = join(root, 'one', 'late.jar')
  writeFileSync(late, fabricMod('late'))
  // The file appears while the install is running, so looking for a free name beforehand isn't
  // enough. The jar has to move to `late (1).jar` and leave the other one alone.
  const { installed } = await mods.install(id, [late], () => writeFileSync(join(dir, 'late.jar'), 'by hand'))
  assert.deepEqual(installed, [{ name: 'late (1).jar', blocked: false }])
  assert.equal(readFileSync(join(dir, 'late.jar'), 'utf8'), 'by hand')
  writeFileSync(late, fabricMod('half'))
  const { failed } = await mods.install(id, [late], ({ written, total }) => {
    // The source grows after its last byte was copied, like a download that isn't finished. The
    // copy must then be dropped: the folder keeps the four jars from above, `late.jar` and `late
    // (1).jar`, six in all.
    if (written === total) appendFileSync(late, 'the rest of the download')
  })
  assert.match(failed[0]?.reason ?? '', /changed while it was copied/)
  assert.equal(readdirSync(dir).length, 6)
})

test('a mods folder is still watched after it was replaced, or removed and restored', {
  skip: unixOnly('Windows doesn’t report a renamed folder: the next listing notices it'),
}, async () => {
  const { id, dir } = emptyInstance()
  mods.watch(id)
  // Listens first and then makes the change, so that a quick report isn't missed. The list is read
  // after each report until the expected file is in it.
  const noticed = async (name: string, change: () => void) => {
    let files: string[] = []
    const end = mods.onCounted(async () => {
      files = (await mods.list(id)).mods.map(({ fileName }) => fileName)
    })
    change()
    await until(() => files.includes(name))
    end()
  }
  await noticed('one.jar', () => {
    renameSync(dir, `${dir}-old`)
    mkdirSync(dir)
    writeFileSync(join(dir, 'one.jar'), fabricMod('one'))
  })
  // A second change in the new folder shows that it is really watched. The first could have been
  // noticed merely because the old folder went away.
  await noticed('two.jar', () => renameSync(join(dir, 'one.jar'), join(dir, 'two.jar')))
  remove(dir)
  // Leaves the watcher time to find out that the folder is missing before it is restored.
  await sleep(1000)
  await noticed('three.jar', () => {
    mkdirSync(dir)
    writeFileSync(join(dir, 'three.jar'), fabricMod('three'))
  })
  await noticed('four.jar', () => renameSync(join(dir, 'three.jar'), join(dir, 'four.jar')))
})

test('a jar that is copied by hand is noticed within a second, and only read once it is complete', async () => {
  const { id, dir } = emptyInstance()
  mods.watch(id)
  mods.watch(id)
  const whole = fabricMod('slow', { name: 'Whole' }, { 'a/B.class': 'x'.repeat(40_000) })
  const seen: (string | null | undefined)[] = []
  let noticed = 0
  const end = mods.on(async event => {
    if (event.type !== 'folder' || event.instanceId !== id) return
    const [mod] = (await mods.list(id)).mods
    // An error comes before the name, so each look at the half-copied file leaves a trace in
    // `seen`.
    seen.push(mod?.error ?? mod?.displayName)
    if (mod?.displayName === 'Whole') noticed ||= performance.now()
  })
  // Slower than the pause after which the watcher looks again.
  for (let at = 0; at < whole.length; at += 15_000) {
    // Appends 15,000 bytes at a time. The pause is left out after the last piece, so that
    // `finished` is the moment when the jar is complete.
    writeFileSync(join(dir, 'slow.jar'), whole.subarray(at, at + 15_000), { flag: 'a' })
    if (at + 15_000 < whole.length) await sleep(600)
  }
  const finished = performance.now()
  while (noticed === 0 && performance.now() - finished < 20_000) await sleep(20)
  end()
  assert.equal(seen.at(-1), 'Whole')
  assert.equal((await mods.list(id)).stats.unfinished, 0)
  // While the copy is running, the one acceptable answer is that the file is busy. A message about
  // a damaged archive would mean that it was read too early.
  assert.deepEqual(
    seen.filter(text => text !== 'Another program is still busy with this file.' && text !== 'Whole'),
    [],
  )
})

test("a folder that is no longer watched isn't kept open", { skip: process.platform !== 'linux' }, () => {
  // Each watched folder is a line in this file. On Windows, a watched folder can't be deleted.
  const watched = () =>
    readdirSync('/proc/self/fdinfo')
      .flatMap(name => {
        try {
          return readFileSync(`/proc/self/fdinfo/${name}`, 'utf8').split('\n')
        } catch {
          // It has just been closed.
          return []
        }
      })
      .filter(line => line.startsWith('inotify')).length
  // Earlier tests left folders watched. Without them, the numbers below depend on this test alone.
  mods.unwatchAll()
  const before = watched()
  const { id } = emptyInstance()
  mods.watch(id)
  mods.watch(emptyInstance().id)
  assert.equal(watched(), before + 2)
  mods.unwatch(id)
  assert.equal(watched(), before + 1)
  // Switching the setting off must end the remaining watch without a call of `unwatch`.
  settings.patch({ performance: { watchFilesystem: false } })
  assert.equal(watched(), before, 'the player doesn’t want it')
  settings.patch({ performance: { watchFilesystem: true } })
})
