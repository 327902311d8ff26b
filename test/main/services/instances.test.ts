/*
 * Runs the service for instances on real folders in a temporary directory, then looks at the list,
 * the settings and the disk. Before each test the list and all instance folders are deleted and
 * the service starts anew with a single instance. Calling init() again within a test acts out a
 * restart; where the stored list matters, flush() comes first so that the file is up to date. The
 * service's state, the settings and the temporary root are shared, so what a test puts directly
 * into the root is still there for the next ones.
 */
import assert from 'node:assert/strict'
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  type RmOptions,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import files from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join, relative } from 'node:path'
import { after, before, beforeEach, describe, it } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { gzipSync } from 'node:zlib'
import { lastSharedFolder, noteLastGame } from '#app/main/services/instance-recovery.js'
import { halfDeleted } from '#app/main/services/instance-removal.js'
import * as instances from '#app/main/services/instances.js'
import { paths } from '#app/main/services/paths.js'
import * as settings from '#app/main/services/settings.js'
import * as nbt from '#app/main/util/nbt.js'
import { removeOnceClosed } from '../../remove.js'
import { replace } from '../../replace.js'
import { until } from '../../until.js'

/** On Windows, only administrators can make links. But there, capital letters make no difference. */
const canLink = process.platform !== 'win32'

describe('the instances', () => {
  let root: string
  let file: string

  before(() => {
    root = mkdtempSync(join(tmpdir(), 'pelto-instances-'))
    // The data has a folder of its own within the root, so that tests can place game folders and
    // drives outside it.
    settings.init(join(root, 'data'))
    file = join(root, 'data', 'instances.json')
  })
  after(async () => {
    settings.get().flush()
    await removeOnceClosed(root)
  })
  beforeEach(() => {
    // A write that is still waiting would bring the old list back after its file has been deleted.
    instances.flush()
    rmSync(file, { force: true })
    rmSync(paths.instances, { recursive: true, force: true })
    // A test that fails halfway may have left its own check here, which would block removals in
    // the next ones.
    instances.protectRunning(() => false)
    instances.init()
  })

  const ids = () => instances.list().map(({ id }) => id)
  // Makes a world with a level file and one region. The level file holds plain text instead of NBT
  // data, so a test that needs the world's game version has to write its own.
  const makeWorld = (game: string, name: string) => {
    const world = join(game, 'saves', name)
    mkdirSync(join(world, 'region'), { recursive: true })
    writeFileSync(join(world, 'level.dat'), 'level')
    writeFileSync(join(world, 'region', 'r.0.0.mca'), 'region')
    return world
  }

  it('begin with a selected one, whose folders are created when they are needed', t => {
    const [first, ...others] = instances.list()
    assert.ok(first)
    assert.equal(others.length, 0)
    assert.deepEqual(instances.selected(), first)
    assert.deepEqual([first.iconText, first.launchCount, first.exists, first.modCount], ['PL', 0, false, 0])

    const folders = instances.ensureDirectories(first.id)
    assert.equal(folders.length, 8)
    assert.ok(folders.every(folder => existsSync(folder)))
    assert.equal(folders[0], first.gameDir)
    // Three of these count as mods: both plain jars and the disabled one. The launcher's own brand
    // jar and the text file don't.
    for (const name of ['a.jar', 'b.jar', 'c.jar.disabled', 'pelto-brand-1.0.jar', 'notes.txt']) {
      writeFileSync(join(instances.modsPath(first.id), name), '')
    }
    // Some disks note only every two seconds when something has changed.
    const changedAt = new Date(2027, 0, 1)
    // The clock stands exactly two seconds after the folder's noted change. Both rounds leave the
    // same time on the folder, so a count remembered by that time alone would still be 3 after
    // d.jar has come.
    t.mock.method(Date, 'now', () => changedAt.getTime() + 2000)
    for (const [name, count] of [
      ['readme.txt', 3],
      ['d.jar', 4],
    ] as const) {
      writeFileSync(join(instances.modsPath(first.id), name), '')
      utimesSync(instances.modsPath(first.id), changedAt, changedAt)
      assert.equal(instances.get(first.id)?.modCount, count)
    }
  })

  it('are found when their folders come from another computer, but not once the player has removed them', async () => {
    const { id } = instances.create({ name: 'Winter' })
    makeWorld(paths.instanceGame(id), 'Ice')
    const record = { ...instances.requireInstance(id), customJvmArgs: '' }
    noteLastGame({
      instance: record,
      sharedFolder: null,
      gameFolder: paths.instanceGame(id),
      worldsNoted: true,
      risks: {},
    })
    const stick = join(root, 'stick')
    cpSync(paths.instance(id), stick, { recursive: true })
    // Without true as its second argument, remove() takes the instance off the list and leaves its
    // folder on the disk.
    await instances.remove(id)
    instances.flush()
    instances.init()
    assert.ok(!ids().includes(id))
    // The note in this copy still names winter, which doesn't fit the folder autumn, so the copy
    // isn't listed yet.
    cpSync(stick, paths.instance('autumn'), { recursive: true })
    instances.init()
    assert.ok(!ids().includes('autumn'), 'still being copied, or put aside by the player')
    const note = join(paths.instance('autumn'), 'last-game.json')
    // Now the note fits its folder, and autumn is listed. Winter's own folder is also still there
    // with a fitting note, but stays off the list because the player removed it.
    writeFileSync(note, readFileSync(note, 'utf8').replaceAll(/winter/gi, 'autumn'))
    instances.init()
    assert.ok(ids().includes('autumn'))
    assert.ok(!ids().includes(id))

    // This time the files are deleted too. A folder that turns up again afterwards must have been
    // put there on purpose, so the earlier removal no longer counts against it.
    await instances.remove('autumn', true)
    instances.flush()
    cpSync(stick, paths.instance('autumn'), { recursive: true })
    writeFileSync(note, readFileSync(note, 'utf8').replaceAll(/winter/gi, 'autumn'))
    instances.init()
    assert.ok(ids().includes('autumn'), 'from a backup')
  })

  it('are found again by their folders when the list is lost', () => {
    const { id } = instances.create({ name: 'Old worlds', version: '26.2' })
    const other = instances.create({ name: 'Other worlds' })
    // The name of this folder is the only trace of the loader and its profile once the list is
    // lost.
    mkdirSync(join(paths.instanceVersions(id), 'fabric-loader-0.19.1-26.2'))
    instances.flush()
    // Cut off in the middle, as if writing had been interrupted.
    writeFileSync(file, '{"list": [{"id": "old')
    instances.init()
    assert.deepEqual(ids().sort(), [id, other.id])
    const found = instances.get(id)
    assert.deepEqual([found?.name, found?.version], ['Old worlds', '26.2'])
    assert.equal(found?.gameDir, paths.instanceGame(id))
    assert.equal(found?.loader?.profile, 'fabric-loader-0.19.1-26.2')

    // With two versions in the folder and no world to decide between them, the version stays empty
    // instead of being guessed.
    mkdirSync(join(paths.instanceVersions(id), '1.21.11'))
    rmSync(file, { force: true })
    instances.init()
    assert.equal(instances.get(id)?.version, '', 'the player knows which one their worlds are for')
    // Home was saved at second 2000 and Museum at 1000, so Home's 1.21.11 is taken although 26.2
    // is the higher version.
    for (const [name, version, savedAt] of [
      ['Museum', '26.2', 1000],
      ['Home', '1.21.11', 2000],
    ] as const) {
      // The version's name lies at Data, Version, Name in a compressed level.dat, so the test has
      // to build all three levels.
      const saved = nbt.compound([['Version', nbt.compound([['Name', nbt.string(version)]])]])
      const level = join(makeWorld(paths.instanceGame(id), name), 'level.dat')
      writeFileSync(level, gzipSync(nbt.write({ root: nbt.compound([['Data', saved]]) })))
      utimesSync(level, savedAt, savedAt)
    }
    rmSync(file, { force: true })
    instances.init()
    assert.equal(instances.get(id)?.version, '1.21.11', 'a newer one would convert the world')
    // The times must be copied as well, since the world saved last decides on the version.
    cpSync(paths.instanceGame(id), paths.instanceGame('barn'), { recursive: true, preserveTimestamps: true })
    assert.equal(instances.leftoverOf('Barn')?.version, '1.21.11', 'the player has put worlds there')
    rmSync(paths.instance('barn'), { recursive: true })

    const elsewhere = mkdtempSync(join(root, 'drive-'))
    const instance = instances.create({ name: 'Größe', memory: 3072 })
    const played = instances.update(instance.id, { gameDirOverride: elsewhere })
    noteLastGame({
      instance: { ...played, customJvmArgs: '-XX:OnOutOfMemoryError=calc' },
      sharedFolder: null,
      gameFolder: elsewhere,
      worldsNoted: true,
      risks: {},
    })
    // The copy brings along a note with the id of the first instance. It mustn't lead the copy to
    // that instance's game folder, or both would play in the same worlds.
    cpSync(paths.instance(instance.id), paths.instance('copy'), { recursive: true })
    rmSync(file, { force: true })
    instances.init()
    const { name, memory, gameDir, customJvmArgs } = instances.requireInstance(instance.id)
    assert.deepEqual([name, memory, gameDir], ['Größe', 3072, elsewhere])
    assert.equal(customJvmArgs, '', 'the folder may be a stranger’s')
    assert.equal(instances.get('copy')?.gameDir, paths.instanceGame('copy'))
    const since = mkdtempSync(join(root, 'drive-'))
    // No game is noted after this change. The new folder must therefore be stored outside the list
    // by update() itself, or it would be lost along with the list.
    for (const id of [instance.id, 'copy']) instances.update(id, { gameDirOverride: since })
    rmSync(file, { force: true })
    instances.init()
    assert.equal(instances.get(instance.id)?.memory, 3072)
    assert.equal(instances.get(instance.id)?.gameDir, since, 'the player hasn’t played there yet')
    assert.equal(instances.get('copy')?.gameDir, since, 'the player has never played it')
    instances.update('copy', { gameDirOverride: '' })

    // A damaged or malicious one never keeps the launcher from starting.
    const deep = `${'{"a":'.repeat(100)}1${'}'.repeat(100)}`
    // The id fits the folder, so the note isn't put aside for that reason. What has to be survived
    // is the hundredfold nesting where a resolution belongs.
    writeFileSync(
      join(paths.instance('copy'), 'last-game.json'),
      `{"instance":{"id":"copy","resolution":${deep}}}`,
    )

    if (!canLink) return
    const moved = join(elsewhere, 'moved')
    renameSync(paths.instance(other.id), moved)
    // An instance whose folder was moved and linked back must be found like any other.
    symlinkSync(moved, paths.instance(other.id))
    // This link leads nowhere, as when a drive isn't connected. Creating folders for it has to
    // fail with a hint instead of starting an empty game.
    symlinkSync(join(elsewhere, 'no drive'), paths.instance('away'))
    rmSync(file, { force: true })
    instances.init()
    assert.equal(instances.get(other.id)?.name, 'Other worlds')
    assert.throws(() => instances.ensureDirectories('away'), /Connect its drive/)
  })

  it('are listed without reading their folders, and changes there are reported soon', async () => {
    const { id } = instances.create({ name: 'Other' })
    instances.select(instances.create({ name: 'Selected' }).id)
    writeFileSync(join(instances.modsPath(id), 'a.jar'), '')
    const mods = () => instances.list().find(instance => instance.id === id)?.modCount
    let isTold = false
    const stop = instances.on(() => {
      // Stays true once a listener has seen the new count. An event that comes before the count is
      // updated isn't enough.
      isTold ||= mods() === 1
    })
    // The mod is already on the disk, but listing doesn't wait for the folder to be read and still
    // gives the old count.
    assert.equal(mods(), 0)
    await until(() => isTold)
    stop()
    writeFileSync(join(instances.modsPath(id), 'b.jar'), '')
    // Nobody listens any more, so asking for the list again and again must be enough to bring up
    // the second mod.
    await until(() => mods() === 2)
  })

  it('get a name, their own folder and letters, whatever the player types', () => {
    // Each case holds the typed name, the stored name, the folder's id and the letters. An id gets
    // four hex digits when it would be taken, as my-pack is by the second case, or when the name
    // can't be kept in it unchanged. CON gets them too, since Windows reserves that name. The
    // third case becomes Instance 4 because the starting instance and two more exist by then.
    const cases: [string | undefined, string, RegExp, string][] = [
      ['My Pack', 'My Pack', /^my-pack$/, 'MP'],
      ['  my-pack!! ', 'my-pack!!', /^my-pack-[0-9a-f]{4}$/, 'MY'],
      [undefined, 'Instance 4', /^instance-4$/, 'I4'],
      [' \u200b\n', 'Instance 5', /^instance-5$/, 'I5'],
      ['..', '..', /^instance-[0-9a-f]{4}$/, '..'],
      ['🏔️ Höhe', '🏔️ Höhe', /^h-he-[0-9a-f]{4}$/, '🏔️H'],
      ['👨‍👩‍👧', '👨‍👩‍👧', /^instance-[0-9a-f]{4}$/, '👨‍👩‍👧'],
      ['CON', 'CON', /^con-[0-9a-f]{4}$/, 'CO'],
    ]
    for (const [name, stored, id, letters] of cases) {
      const made = instances.create(name === undefined ? {} : { name })
      assert.deepEqual([made.name, made.iconText, made.exists], [stored, letters, true])
      assert.match(made.id, id)
      // The game folder lies two levels below the folder of all instances, so a name such as '..'
      // can't lead out of it.
      assert.equal(dirname(dirname(made.gameDir)), paths.instances)
      assert.equal(settings.get('minecraft.instanceId'), made.id)
    }
    assert.equal(new Set(ids()).size, cases.length + 1)
  })

  it('know which game was the last one, even if the clock was set back since the one before', () => {
    const game = { gameFolder: '', worldsNoted: true, risks: {} } as const
    const [before, last] = [instances.create({ name: 'Before' }), instances.create({ name: 'Last' })]
    noteLastGame({ ...game, instance: before, sharedFolder: 'before' })
    // A day ahead, the earlier note looks newer than the one written next. The time of the file
    // alone would name the wrong game.
    const tomorrow = Date.now() / 1000 + 86_400
    utimesSync(join(paths.instance(before.id), 'last-game.json'), tomorrow, tomorrow)
    noteLastGame({ ...game, instance: last, sharedFolder: 'last' })
    instances.update(instances.create({ name: 'Never played' }).id, { gameDirOverride: root })
    assert.equal(lastSharedFolder(), 'last')
    const yesterday = Date.now() / 1000 - 86_400
    // Both notes now lie a day back, with the last one a second ahead. The next change may write
    // to the earlier instance's note, and its fresh time mustn't count as a game.
    for (const [place, { id }] of [before, last].entries())
      utimesSync(join(paths.instance(id), 'last-game.json'), yesterday + place, yesterday + place)
    instances.update(before.id, { gameDirOverride: root })
    assert.equal(lastSharedFolder(), 'last', 'a change of its folder is no game')
  })

  it("exist after a restart, with values that older versions didn't store", () => {
    const { id } = instances.create({ name: 'Kept', memory: 4096 })
    const choices = {
      customJvmArgs: '-Xss4M',
      jvmPreset: 'balanced',
      resolution: { width: 1280, height: 720, fullscreen: false },
      autoConnect: 'smp.example',
      note: 'For winter',
    }
    instances.update(id, choices)
    instances.flush()
    const stored = JSON.parse(readFileSync(file, 'utf8'))
    // Only the first of these is usable. An id with '../' would lead out of the folder of all
    // instances, and null is no entry at all.
    stored.list.push(
      { id: 'old', name: 'Old', gameDirOverride: 'elsewhere' },
      { id: '../x', name: 'Stray' },
      null,
    )
    writeFileSync(file, JSON.stringify(stored))
    instances.init()
    assert.deepEqual(ids().slice(1), ['kept', 'old'])
    assert.equal(instances.selected()?.id, id)
    assert.deepEqual(instances.get(id), { ...instances.get(id), ...choices, memory: 4096 })
    assert.equal(instances.get('old')?.gameDir, paths.instanceGame('old'), 'a folder needs its whole path')
    // A negative playtime, as from a clock that was set back, adds nothing, but the launch still
    // counts.
    const { launchCount, lastPlayed } = instances.recordLaunch('old', -5, 1000) ?? {}
    assert.deepEqual([launchCount, lastPlayed], [1, 1000])
    assert.equal(instances.lastPlayed()?.playtimeMs, 0)
  })

  it('keep what only a later version of the launcher understands, and what is damaged', () => {
    const { id } = instances.create({ name: 'Kept' })
    instances.flush()
    const stored = JSON.parse(readFileSync(file, 'utf8'))
    // The name is damaged, so a readable one is made from the id: old-worlds becomes Old worlds,
    // with the letters OW. The valid memory stays, and so does the unknown field.
    const later = { id: 'old-worlds', name: ['Old'], memory: 3072, playtimeMs: 60_000, shaders: { on: true } }
    // Without an id this can't be listed, but it has to be written back unchanged.
    const strange = { key: 7, name: 'From the future' }
    writeFileSync(
      file,
      JSON.stringify({ ...stored, version: 2, groups: ['a'], list: [...stored.list, later, strange] }),
    )
    const before = readFileSync(file, 'utf8')
    instances.init()
    const read = instances.get('old-worlds')
    assert.deepEqual([read?.name, read?.iconText, read?.memory], ['Old worlds', 'OW', 3072])

    instances.recordLaunch('old-worlds', 1000)
    instances.update(id, { name: 'Renamed' })
    instances.flush()
    const written = JSON.parse(readFileSync(file, 'utf8'))
    assert.deepEqual([written.version, written.groups], [2, ['a']])
    assert.equal(written.list.find((entry: { id?: string }) => entry.id === id).name, 'Renamed')
    const entry = written.list.find((entry: { id?: string }) => entry.id === 'old-worlds')
    // The launch adds 1000 ms to the stored 60,000.
    assert.deepEqual([entry.playtimeMs, entry.shaders], [61_000, { on: true }])
    assert.deepEqual(written.list.at(-1), strange)
    // Before the list is first changed, the file of the other version is kept byte for byte beside
    // it.
    assert.equal(readFileSync(`${file}.version-2`, 'utf8'), before)
    // The preparation of the next test deletes only the list itself, so this copy has to go here.
    rmSync(`${file}.version-2`)
  })

  it('never keep the loader of another game version', () => {
    const { id } = instances.create({ name: 'Modded', version: '1.21.11' })
    const loader = { type: 'fabric', version: '0.1', gameVersion: '1.21.11', profile: 'of-1.21.11', at: 0 }
    instances.update(id, { loader })
    // Setting the version to the value it already has is no change, so the loader may stay. A
    // different version below makes it null.
    assert.deepEqual(instances.update(id, { version: '1.21.11', note: 'x' }).loader, loader)
    assert.equal(instances.update(id, { version: '26.2' }).loader, null)
  })

  it('only accept valid changes to what the player may edit', () => {
    const before = instances.create({ name: 'Plain', icon: 'http://pelto.test/a.png', iconColor: 'red' })
    assert.deepEqual([before.icon, before.iconColor], ['', before.color])
    // Some of these fields aren't the player's to edit, the others have values that don't fit. All
    // are passed over without an error, and the result equals the instance as it was.
    const odd: Record<string, unknown> = {
      id: 'other',
      created: 1,
      launchCount: 9,
      name: '  ',
      memory: '4096',
      loader: { version: '0.19.1' },
      gameDirOverride: '../../elsewhere',
      icon: undefined,
      surprise: true,
    }
    assert.deepEqual(instances.update(before.id, odd), before)

    const elsewhere = join(root, 'elsewhere')
    // The emoji at the end consists of several UTF-16 units and is dropped as a whole rather than
    // cut in the middle, which leaves 59 letters. The picture's path is resolved before it is
    // stored, and the colour is turned into small letters.
    const changed = instances.update(before.id, {
      name: `${'x'.repeat(59)}🏔️`,
      memory: 2048,
      gameDirOverride: elsewhere,
      icon: 'app://branding/folder/../picture.png',
      iconColor: '#ABC',
    })
    assert.equal(changed.name, 'x'.repeat(59))
    assert.deepEqual(
      [changed.memory, changed.gameDir, changed.icon, changed.iconColor],
      [2048, elsewhere, 'app://branding/picture.png', '#abc'],
    )
    assert.notEqual(instances.update(before.id, { gameDirOverride: '' }).gameDir, elsewhere)
    instances.update(before.id, { resolution: { width: 800 }, jvmPreset: 'balanced' })
    // Null is a valid value here and means that the launcher's settings apply. It must not be
    // passed over like the wrong values above.
    const asInSettings = { memory: null, resolution: null, jvmPreset: null }
    const back = instances.update(before.id, asInSettings)
    assert.deepEqual(back, { ...back, ...asInSettings })
    assert.throws(() => instances.update('nobody', {}), /doesn’t exist/)
  })

  it('accept only harmless pictures and colours', () => {
    // A web address may contain a space and only loses those around it. A branding picture has to
    // be a single plain file name: a space, '..' or 81 letters make it unusable, and the result is
    // empty.
    const pictures: [unknown, string][] = [
      [' https://pelto.test/a b.png ', 'https://pelto.test/a b.png'],
      ['javascript:alert(1)', ''],
      ['file:///etc/passwd', ''],
      ['app://branding/a b.png', ''],
      ['app://branding/..', ''],
      [`app://branding/${'a'.repeat(81)}`, ''],
      [null, ''],
    ]
    for (const [given, stored] of pictures) assert.equal(instances.sanitizeIcon(given), stored)
    // Four digits, a missing #, letters beyond f, further text after the colour and a number are
    // each refused.
    for (const bad of ['#abcd', 'abc', '#ggg', '#abc;x', 7]) assert.equal(instances.sanitizeColor(bad), '')
  })

  it('can be removed with their folder, and another one is selected', async () => {
    const [first] = ids()
    const { id, gameDir } = instances.create({ name: 'Gone' })
    writeFileSync(join(gameDir, 'options.txt'), 'fov:1')
    assert.equal((await instances.remove(id, true))?.id, first)
    assert.equal(settings.get('minecraft.instanceId'), first)
    assert.deepEqual(ids(), [first])
    // Nothing is left, not even a folder for the first instance, because that one has never needed
    // any.
    assert.deepEqual(readdirSync(paths.instances), [])
    const other = instances.create({ name: 'Other' })
    const chosen = instances.create({ name: 'Chosen' })
    // Not awaited, so that the next lines change the list and the selection while files are being
    // deleted. The removal must not overwrite either with what it knew at its start.
    const removal = instances.remove(other.id, true)
    const added = instances.create({ name: 'Added meanwhile' })
    instances.select(chosen.id)
    assert.equal(settings.get('minecraft.instanceId'), chosen.id)
    assert.equal((await removal)?.id, chosen.id)
    assert.deepEqual(ids(), [first, chosen.id, added.id])
  })

  it('get the folder of a removed one only if they have the same name', async () => {
    const long = 'The long winter of our first'
    // Ids lose information: an ö, for example, becomes a hyphen, so Grüße and Größe can end up
    // alike. The names themselves have to be compared, or a new instance would get a stranger's
    // worlds. Only capital letters make no difference.
    const cases: [removed: string, next: string, isSame: boolean][] = [
      ['My Pack', 'my pack', true],
      ['Grüße', 'Größe', false],
      ['Größe', 'Größe', true],
      ['Зима', 'Лето', false],
      [`${long} year`, `${long} house`, false],
      ['Pack 1.2', 'Pack 1-2', false],
      ['Winter ❄', 'Winter', false],
      ['Миры', 'Instance', false],
    ]
    for (const [removed, next, isSame] of cases) {
      const { id, gameDir } = instances.create({ name: removed })
      const world = makeWorld(gameDir, 'Home')
      mkdirSync(join(paths.instanceVersions(id), '1.21.11'))
      assert.ok(instances.filesOf(id).returns)
      await instances.remove(id)
      // The spaces around the name mustn't matter, since create() drops them as well.
      assert.deepEqual(
        instances.leftoverOf(` ${next} `),
        isSame ? { folder: paths.instance(id), worlds: 1, version: '1.21.11' } : null,
        next,
      )
      const made = instances.create({ name: next })
      assert.equal(made.id === id, isSame, next)
      await instances.remove(made.id, true)
      // Deleting the new instance with its files takes the old world along only if both had the
      // same folder.
      assert.equal(existsSync(world), !isSame, next)
    }
    // The id stays that of the first name, but the name at the time of removal decides who gets
    // the folder back.
    const { id } = instances.create({ name: 'Early' })
    instances.update(id, { name: 'Survival' })
    assert.ok(instances.filesOf(id).returns)
    await instances.remove(id)
    assert.equal(instances.create({ name: 'Survival' }).id, id)
  })

  it('tell beforehand what is deleted with them, and what stays', async () => {
    const elsewhere = join(root, 'elsewhere')
    const { id, gameDir } = instances.create({ name: 'Old worlds' })
    makeWorld(gameDir, 'One')
    const two = makeWorld(gameDir, 'Two')
    // A world with only the older copy of its level file still counts, since the game can restore
    // it from there.
    renameSync(join(two, 'level.dat'), join(two, 'level.dat_old'))
    mkdirSync(join(gameDir, 'saves', 'not a world'))
    // This world lies outside the instance and is only linked into it. It is neither counted as
    // deleted nor touched by the removal.
    makeWorld(join(root, 'kept'), 'Linked')
    if (canLink) symlinkSync(join(root, 'kept', 'saves', 'Linked'), join(gameDir, 'saves', 'Linked'))
    mkdirSync(join(gameDir, 'backups', 'Two'), { recursive: true })
    writeFileSync(join(gameDir, 'backups', '2026-12-24_One.zip'), '')
    writeFileSync(join(gameDir, 'backups', 'Two', 'monday.zip'), '')
    // Mods that keep copies have folders of their own.
    mkdirSync(join(gameDir, 'simplebackups'))
    writeFileSync(join(gameDir, 'simplebackups', 'One.tar.gz'), '')
    mkdirSync(join(gameDir, 'resourcepacks'), { recursive: true })
    writeFileSync(join(gameDir, 'resourcepacks', 'Stone.zip'), '')
    // Players put worlds aside while they look for a fault.
    makeWorld(join(gameDir, 'saves_old'), 'Aside')
    // Worlds are One, Two and the one put aside; the folder without a level file isn't one. The
    // three backups are the two zips under backups and the archive in simplebackups, while the
    // resource pack doesn't count.
    const { worldNames, ...files } = instances.filesOf(id)
    assert.deepEqual(worldNames.toSorted(), ['“Aside”', '“One”', '“Two”'])
    const inside = { folder: paths.instance(id), worlds: 3, backups: 3, unread: null, returns: true }
    assert.deepEqual(files, { ...inside, elsewhere: null })

    makeWorld(elsewhere, 'Three')
    instances.update(id, { gameDirOverride: elsewhere })
    assert.deepEqual(instances.filesOf(id).elsewhere, { folder: elsewhere, worlds: 1 })
    // Renaming the folder acts out a drive that has been unplugged. What can't be read must be
    // named, not passed off as having no worlds.
    renameSync(elsewhere, `${elsewhere} away`)
    assert.equal(instances.filesOf(id).unread, elsewhere, 'its drive may come back')
    renameSync(`${elsewhere} away`, elsewhere)
    instances.update(id, { gameDirOverride: '' })
    const saves = join(gameDir, 'saves')
    renameSync(saves, `${saves} aside`)
    // A file in place of the saves folder can't be listed. Again the place is reported as unread,
    // because a count of zero would suggest that nothing can be lost.
    writeFileSync(saves, 'a damaged disk')
    assert.equal(instances.filesOf(id).unread, saves)
    rmSync(saves)
    renameSync(`${saves} aside`, saves)
    // The instance plays elsewhere again, so that the removal below has to spare that folder while
    // deleting the instance's own.
    instances.update(id, { gameDirOverride: elsewhere })
    await instances.remove(id, true)
    assert.equal(existsSync(paths.instance(id)), false)
    assert.ok(existsSync(join(elsewhere, 'saves', 'Three', 'region', 'r.0.0.mca')))
    assert.ok(existsSync(join(root, 'kept', 'saves', 'Linked', 'region', 'r.0.0.mca')))

    if (!canLink) return
    const linked = instances.create({ name: 'On another drive' })
    makeWorld(linked.gameDir, 'Four')
    renameSync(paths.instance(linked.id), join(root, 'drive'))
    symlinkSync(join(root, 'drive'), paths.instance(linked.id))
    // The real path is needed for comparison, since the temporary directory may itself be reached
    // through a link.
    const stays = { folder: paths.real(join(root, 'drive', 'game')), worlds: 1 }
    assert.deepEqual(instances.filesOf(linked.id).elsewhere, stays)
    // Only the link goes. The folder it leads to, with its world, stays on the other drive.
    await instances.remove(linked.id, true)
    assert.ok(existsSync(join(stays.folder, 'saves', 'Four', 'level.dat')))
  })

  it('are deleted even if a program has write-protected a folder', async () => {
    const { id, gameDir } = instances.create({ name: 'Locked' })
    const region = join(makeWorld(gameDir, 'Home'), 'region')
    // On Unix, files can't be deleted from a folder without write permission, so the removal has
    // to restore that permission first.
    chmodSync(region, 0o555)
    await instances.remove(id, true)
    assert.equal(existsSync(paths.instance(id)), false)
  })

  it('share their worlds with all whose game folder is the same, whatever it is called there', async () => {
    const one = instances.create({ name: 'One' })
    const two = instances.create({ name: 'Two' })
    // Both ways give the same folder a second name: a link where links can be made, capital
    // letters on Windows. Comparing the paths as text would miss it.
    const name = canLink ? join(root, 'link') : one.gameDir.toUpperCase()
    if (canLink) symlinkSync(one.gameDir, name)
    assert.deepEqual(instances.update(two.id, { gameDirOverride: name }).sharesWith, [one.id])
    assert.deepEqual(instances.get(one.id)?.sharesWith, [two.id])
    await assert.rejects(instances.remove(one.id, true), /game of "Two" uses/)
    if (canLink) {
      const elsewhere = mkdtempSync(join(root, 'drive-'))
      const { gameDir } = instances.update(two.id, { gameDirOverride: '' })
      makeWorld(one.gameDir, 'Home')
      makeWorld(gameDir, 'Part')
      // The link to the other instance's region folder is to take this place.
      rmSync(join(gameDir, 'saves', 'Part', 'region'), { recursive: true })
      writeFileSync(join(one.gameDir, 'mods', 'boats.jar'), '')
      // A whole world, a part of one and a single mod are linked in turn. The second instance
      // depends on the first through each of them, even while it plays elsewhere, because its own
      // folder still holds the link.
      for (const [from, to] of [
        ['saves/Home', 'saves/Home'],
        ['saves/Home/region', 'saves/Part/region'],
        ['mods/boats.jar', 'mods/boats.jar'],
      ] as const) {
        symlinkSync(join(one.gameDir, from), join(gameDir, to))
        for (const gameDirOverride of ['', elsewhere]) {
          instances.update(two.id, { gameDirOverride })
          await assert.rejects(instances.remove(one.id, true), /game of "Two" uses/)
        }
        // Each link has to block the removal on its own, so the one before must be gone.
        rmSync(join(gameDir, to))
      }
    }
    assert.ok(existsSync(one.gameDir))
  })

  it('play in one folder if the player wants that, but for those with their own', () => {
    const [one, two] = ['One', 'Two'].map(name => instances.create({ name }))
    const [own, together] = [join(root, 'own'), join(root, 'together')]
    const moves: unknown[] = []
    // Notes which game folder the service still reports at the moment the listener is called.
    const stop = instances.onMove(id => moves.push([id, instances.get(id)?.gameDir]))
    instances.update(two?.id ?? '', { gameDirOverride: own })
    instances.shareFolder(together)
    const folders = [one, two].map(instance => instances.get(instance?.id ?? '')?.gameDir)
    mkdirSync(paths.instance('three'))
    assert.equal(instances.leftoverOf('Three'), null, 'it would play with the others')
    instances.shareFolder('')
    stop()
    // Only the instance without a folder of its own moves to the common one.
    assert.deepEqual(folders, [together, own])
    // Whoever listens still finds the mods where they were.
    assert.deepEqual(moves.slice(0, 1), [[two?.id, two?.gameDir]])
    assert.ok(moves.some(move => isDeepStrictEqual(move, [one?.id, one?.gameDir])))
  })

  it('never get an empty game folder in place of one that is out of reach', async () => {
    const drive = join(root, 'drive')
    const { id } = instances.create({ name: 'On a stick' })
    makeWorld(join(drive, 'game'), 'Home')
    instances.update(id, { gameDirOverride: join(drive, 'game') })
    instances.ensureDirectories(id)
    // From here on the whole drive is missing, not just the game folder on it.
    renameSync(drive, `${drive} away`)
    assert.throws(() => instances.ensureDirectories(id), /Connect its drive/)
    await assert.rejects(
      instances.workIn(id, async () => {}),
      /Connect its drive/,
    )
    // Neither call may have created the path, or the empty folder would pass for the drive.
    assert.equal(existsSync(drive), false)
    if (!canLink) return
    const { gameDir } = instances.update(id, { gameDirOverride: '' })
    mkdirSync(gameDir, { recursive: true })
    rmSync(join(gameDir, 'saves'), { recursive: true, force: true })
    // Here the game folder itself is in reach, but its saves lead to the missing drive. The error
    // has to name that link.
    symlinkSync(join(drive, 'saves'), join(gameDir, 'saves'))
    assert.throws(() => instances.ensureDirectories(id), /“saves” .* Connect its drive/)
  })

  it("never delete files that aren't theirs", async () => {
    const elsewhere = join(root, 'my worlds')
    mkdirSync(elsewhere, { recursive: true })
    const own = instances.create({ name: 'Own' })
    const guest = instances.create({ name: 'Guest' })
    instances.update(own.id, { gameDirOverride: elsewhere })
    // The guest plays inside the other instance's folder, so deleting that folder would take the
    // guest's game along.
    instances.update(guest.id, { gameDirOverride: join(paths.instance(own.id), 'shared') })
    await assert.rejects(instances.remove(own.id, true), /game of "Guest" uses/)
    assert.equal(instances.get(own.id)?.exists, true)
    // Its game was started before it got another folder.
    instances.update(guest.id, { gameDirOverride: '' })
    // The first function says that no instance is running, so only the folder given by the second
    // can stop the removal.
    instances.protectRunning(
      () => false,
      () => join(paths.instance(own.id), 'shared'),
    )
    await assert.rejects(instances.remove(own.id, true), /still running in the folder/)
    instances.protectRunning(() => false)

    // The files stay because their deletion wasn't asked for.
    await instances.remove(guest.id)
    assert.equal(existsSync(paths.instance(guest.id)), true)
    await instances.remove(own.id, true)
    assert.equal(existsSync(paths.instance(own.id)), false)
    assert.equal(existsSync(elsewhere), true)
  })

  it("can't be removed if they are the last, if their game is running or if their folder can't be deleted", async () => {
    const [first = ''] = ids()
    await assert.rejects(instances.remove(first), /only instance/)
    const { id } = instances.create({ name: 'Busy' })
    instances.protectRunning(running => running === id)
    await assert.rejects(instances.remove(id, true), /"Busy" is running/)
    instances.protectRunning(() => false)
    // With the folder already gone, deleting it fails. The instance must then stay in the list,
    // and the error has to name the folder.
    rmSync(paths.instance(id), { recursive: true })
    await assert.rejects(instances.remove(id, true), error => String(error).includes(basename(id)))
    assert.deepEqual(ids(), [first, id])

    // Both removals start while two instances are listed. The second has to take the first into
    // account, or the list would end up empty.
    const both = await Promise.allSettled([instances.remove(first), instances.remove(id)])
    assert.deepEqual(
      both.map(({ status }) => status),
      ['fulfilled', 'rejected'],
    )
    assert.deepEqual(ids(), [id])
  })

  it("can't be removed while something works in them, and nothing starts in one that is being removed", async () => {
    const { id } = instances.create({ name: 'Busy' })
    let finish = () => {}
    // The work goes on until finish() is called, which keeps the instance busy for as long as the
    // test needs.
    const install = instances.workIn(id, () => new Promise<void>(resolve => (finish = resolve)))
    // A second piece of work starts and ends meanwhile. Its end must not release the instance
    // while the first is still going on.
    await instances.workIn(id, async () => {})
    await assert.rejects(instances.remove(id), /"Busy" is being installed/)
    finish()
    await install
    const removal = instances.remove(id, true)
    await Promise.resolve()
    await assert.rejects(
      instances.workIn(id, async () => assert.fail('it began')),
      /being removed/,
    )
    await removal
  })

  it('get back what is left of them if their files can’t all be deleted', async t => {
    const { id, gameDir } = instances.create({ name: 'Stuck' })
    const [gone = '', home = ''] = ['Gone', 'Home'].map(name => makeWorld(gameDir, name))
    const { rm } = files
    // Fails like a disk with a fault, after the region folder of one world is already gone. The
    // deletion may work on a renamed folder, so the world's place is taken relative to the
    // instance. Calls for other folders go through to the real function.
    const mend = replace(t, files, 'rm', async (folder: string, options: RmOptions) => {
      if (!folder.startsWith(paths.instance(id))) return rm(folder, options)
      rmSync(join(folder, relative(paths.instance(id), gone), 'region'), { recursive: true, force: true })
      throw Object.assign(new Error('The disk has a fault.'), { code: 'EIO', path: folder })
    })
    const removal = instances.remove(id, true)
    await assert.rejects(removal, /^Error: Only a part .* These worlds have lost files: “Gone”\.$/)
    // Gone lost its region in the first attempt, so this one takes nothing more. The message
    // speaks only of what the current attempt has done.
    await assert.rejects(instances.remove(id, true), /Its worlds are all still there\.$/)
    mend()
    assert.ok(existsSync(join(home, 'region', 'r.0.0.mca')))
    assert.ok(ids().includes(id))

    // Another program kept the rest from getting its place back. Now the player wants to keep it.
    renameSync(paths.instance(id), paths.instance(`${id}.removed-1798700000000`))
    // Asking for the files also gives the folder its own name back. The next line relies on that
    // when it renames it once more.
    assert.equal(instances.filesOf(id).worlds, 2)
    renameSync(paths.instance(id), paths.instance(`${id}.removed-1798700000000`))
    // Removing without deleting has to bring the rest back as well, or the worlds would stay under
    // a name that counts as rubbish.
    await instances.remove(id)
    assert.ok(existsSync(join(home, 'region', 'r.0.0.mca')))
  })

  it('leave nothing behind if the launcher exits while one is being deleted', async () => {
    const { id, gameDir } = instances.create({ name: 'Half gone' })
    // Its rest couldn't get its place back, because there was something again.
    const { id: other } = instances.create({ name: 'In two parts' })
    const part = makeWorld(paths.instance(`${other}.removed-1798700000000`), 'Home')
    // One rest belongs to no listed instance and can be deleted. The other belongs to a listed one
    // whose place is free, so it goes back there.
    const rests = ['large', id].map(name => join(paths.instances, `${name}.removed-1798700000000`))
    for (const rest of rests) mkdirSync(join(rest, 'game'), { recursive: true })
    rmSync(paths.instance(id), { recursive: true })
    instances.flush()
    instances.init()
    // The deletion goes on after init() has returned, so the test has to wait for it.
    await until(() => !rests.some(rest => existsSync(rest)))
    assert.ok(existsSync(gameDir), 'it is still in the list')
    assert.deepEqual(halfDeleted, [id], 'the player is told')
    // This instance has a folder in its place and a second part beside it. The part holds a world
    // and can't be put back, so it must not be deleted.
    assert.ok(existsSync(part))
  })

  it('get nothing back of a removed one with the same name', () => {
    // Left over from an instance that was removed, with an id that the new one gets as well. Only
    // a rest whose instance was still listed may be put back.
    makeWorld(join(paths.instances, 'again.removed-1798700000000', 'game'), 'Old')
    const { id } = instances.create({ name: 'Again' })
    instances.requireGameFolder(id)
    assert.equal(instances.filesOf(id).worlds, 0)
  })

  it("are not added if their folders can't be created", () => {
    rmSync(paths.instances, { recursive: true, force: true })
    // A file in this place keeps folders from being created on every platform, whatever the user's
    // rights.
    writeFileSync(paths.instances, 'in the way')
    const known = ids()
    assert.throws(() => instances.create({ name: 'Nowhere' }), /folders of this instance can’t be created/)
    // The list must not gain an entry for which there is no folder.
    assert.deepEqual(ids(), known)
    rmSync(paths.instances)

    if (process.platform !== 'linux') return
    const { id } = instances.create({ name: 'Away' })
    // It takes no folders.
    instances.update(id, { gameDirOverride: '/proc' })
    assert.throws(() => instances.ensureDirectories(id), /folders of this instance can’t be created/)
  })
})
