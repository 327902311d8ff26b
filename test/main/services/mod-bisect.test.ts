/*
 * Runs searches for a broken mod on JARs in an instance's mods folder, with simulated answers in
 * place of a real game. After start, report takes whether a round crashed and switches the folder
 * to the next one, until the status is no longer active. The helpers build a folder with
 * dependencies, read which mods are on and answer the rounds. Later tests disturb this cycle with
 * restarts, damaged notes, missing folders and running games, then check what became of the files.
 * The module holds one search at a time, so a test has to end its own before the next can start.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import * as instances from '#app/main/services/instances.js'
import { refuseHalfTheMods } from '#app/main/services/minecraft/launch/refusals.js'
import * as modBisect from '#app/main/services/mod-bisect.js'
import * as mods from '#app/main/services/mods/index.js'
import { paths } from '#app/main/services/paths.js'
import type { BisectStatus } from '#app/shared/records/bisect.js'
import { fabricMod, startLibrary } from './mods/mods-folder.js'

const { emptyInstance } = startLibrary()
modBisect.init()

/**
 * Fills a new instance with mods that depend on each other, and returns the same dependencies as a
 * map, so that search can tell when the loader would refuse a round.
 */
function modsIn(count: number): { id: string; dir: string; requires: Map<string, string[]> } {
  const { id, dir } = emptyInstance()
  // Two digits keep the alphabetical and the numerical order the same. The comparison of enabledIn
  // with the keys of the map relies on that.
  const name = (number: number) => `m${String(number).padStart(2, '0')}`
  const requires = new Map<string, string[]>()
  for (let number = 0; number < count; number += 1) {
    const needed: number[] = []
    // Every third mod is a library for the ones before it, and each library needs the next one.
    if (number % 3 !== 2) needed.push(number + 2 - (number % 3))
    else needed.push(number + 3)
    // These two need each other.
    if (number === 3) needed.push(4)
    if (number === 4) needed.push(3)
    // Needs beyond the last mod are dropped. Among 6 mods, m00 and m01 need m02, m02 needs m05,
    // m03 needs m05 and m04, m04 needs m05 and m03, and m05 would need m08, so it needs nothing.
    const depends = needed.filter(other => other < count).map(name)
    requires.set(name(number), depends)
    const json = { depends: Object.fromEntries(depends.map(other => [other, '*'])) }
    writeFileSync(join(dir, `${name(number)}.jar`), fabricMod(name(number), json))
  }
  return { id, dir, requires }
}

/**
 * Lists the mods that are on, sorted and without their extension. A file that is switched off or
 * set aside doesn't end in .jar, so it drops out.
 */
function enabledIn(dir: string): string[] {
  return readdirSync(dir)
    .filter(name => name.endsWith('.jar'))
    .map(name => name.replace('.jar', ''))
    .sort()
}

/**
 * Plays one game for each round. If a required mod is missing, the loader refuses to start, which looks like
 * a crash.
 */
function search(dir: string, requires: Map<string, string[]>, culprits: string[]): BisectStatus {
  let rounds = 0
  for (;;) {
    const on = enabledIn(dir)
    const isRefused = on.some(name => requires.get(name)?.some(other => !on.includes(other)))
    // This has to be read before the report, which moves the search on to its next round.
    const before = modBisect.status()
    // With two culprits, the game crashes only while both are on. That is how the tests make mods
    // clash.
    const status = modBisect.report(isRefused || culprits.every(name => on.includes(name)))
    rounds += 1
    assert(status && before)
    assert(status.roundsLeft < before.roundsLeft, 'each round brings the search closer to its end')
    if (status.active) continue
    assert(rounds <= status.maxRounds, `${rounds} games of ${status.maxRounds} announced`)
    return status
  }
}

// The small counts cover folders in which some needs are cut off: below 5 there is no m04, so the
// pair that needs each other exists from 5 mods on.
for (const count of [2, 3, 4, 5, 6, 7, 8, 9, 16, 17, 40]) {
  test(`any broken mod among ${count} is found within the announced number of rounds`, async () => {
    const { id, dir, requires } = modsIn(count)
    const all = [...requires.keys()]
    for (const culprit of all) {
      await modBisect.start(id)
      const { outcome, culprit: found } = search(dir, requires, [culprit])
      // This is one of two mods that can't run without each other.
      const expected = culprit === 'm04' ? 'm03' : culprit
      // m03 and m04 can run only together, so no round can tell them apart, and the search names
      // m03 for either.
      assert.deepEqual([outcome, found?.label], ['culprit', expected])
      const on = enabledIn(dir)
      assert(!on.includes(expected))
      // What needs the culprit has to be off, too. If m02 is broken, m00 and m01 can't stay on
      // without it.
      assert(on.every(name => requires.get(name)?.every(other => on.includes(other))))
      const names = readdirSync(dir).filter(name => name.endsWith('.disabled'))
      // The next culprit is searched for in the same folder, so it must begin with everything on
      // again.
      for (const name of names) await mods.setEnabled(id, name, true)
      assert.deepEqual(enabledIn(dir), all)
    }
  })
}

test("a mod isn't blamed for one that it needs and another mod contains", async () => {
  const { id, dir } = emptyInstance()
  // The library is two levels deep: inside core, which is inside carrier. A search that looked
  // only at the outer JARs would not know that addon needs carrier.
  const library = fabricMod('core', {}, { 'META-INF/jars/library.jar': fabricMod('library') })
  const files = {
    carrier: fabricMod('carrier', {}, { 'META-INF/jars/core.jar': library }),
    addon: fabricMod('addon', { depends: { library: '*' } }),
    boats: fabricMod('boats'),
    chairs: fabricMod('chairs'),
  }
  for (const [name, file] of Object.entries(files)) writeFileSync(join(dir, `${name}.jar`), file)
  // Without carrier, addon counts as a crash in the simulated rounds. If the search tried it
  // alone, it would blame addon for a crash that isn't its own.
  const requires = new Map([['addon', ['carrier']]])
  for (const culprit of Object.keys(files)) {
    await modBisect.start(id)
    assert.equal(search(dir, requires, [culprit]).culprit?.label, culprit)
    await mods.setEnabledBulk(id, true)
  }
})

test('older versions of libraries make no search blame an innocent mod', async () => {
  const { id, dir } = emptyInstance()
  // Describes one JAR. The same description is used to write the file and to work out in crashes
  // what the loader would do with it.
  interface File {
    /** Each mod with its version. The first one is the file's own. */
    mods: readonly (readonly [id: string, version: number])[]
    /** Needed in version 2. */
    needs?: string
  }
  const files: Record<string, File> = {
    'a core 2': { mods: [['core', 2]] },
    'old core': { mods: [['core', 1]] },
    'old lamps': { mods: [['lamps', 1]] },
    'old paint': { mods: [['paint', 1]] },
    boats: {
      mods: [
        ['boats', 1],
        ['lamps', 2],
      ],
      needs: 'core',
    },
    chairs: { mods: [['chairs', 1]], needs: 'lamps' },
    doors: {
      mods: [
        ['doors', 1],
        ['paint', 2],
      ],
      needs: 'lamps',
    },
    eggs: { mods: [['eggs', 1]], needs: 'paint' },
    flags: { mods: [['flags', 1]], needs: 'core' },
    glass: {
      mods: [
        ['glass', 1],
        ['paint', 1],
      ],
      needs: 'paint',
    },
  }
  for (const [name, { mods, needs }] of Object.entries(files)) {
    // The first mod becomes the JAR itself, the others are nested in it. For doors, that puts
    // paint 2 into META-INF/jars/paint.jar.
    const [[own, version] = ['', 0], ...inner] = mods
    const copies = inner.map(([mod, version]) => {
      return [`META-INF/jars/${mod}.jar`, fabricMod(mod, { version: `${version}` })]
    })
    const json = { version: `${version}`, depends: needs ? { [needs]: '>=2' } : {} }
    writeFileSync(join(dir, `${name}.jar`), fabricMod(own, json, Object.fromEntries(copies)))
  }
  /** Of each mod, the newest version is loaded. */
  const crashes = (culprit: string): boolean => {
    const on = enabledIn(dir).flatMap(name => files[name] ?? [])
    // The versions are sorted upwards, and a later entry replaces an earlier one in a Map. With
    // old lamps and boats both on, lamps is therefore 2.
    const loaded = new Map(on.flatMap(({ mods }) => mods).toSorted(([, one], [, other]) => one - other))
    // A round also fails if a needed mod isn't loaded as version 2. Glass contains paint 1 but
    // needs 2, so it fails unless doors, which brings paint 2, is on as well.
    return loaded.has(culprit) || on.some(({ needs }) => needs && loaded.get(needs) !== 2)
  }
  for (const culprit of ['boats', 'chairs', 'core', 'doors', 'eggs', 'flags', 'glass']) {
    await modBisect.start(id)
    while (modBisect.status()?.active) modBisect.report(crashes(culprit))
    // The label is the id of the mod, not the name of its file: the file “a core 2” is reported as
    // core.
    assert.equal(modBisect.status()?.culprit?.label, culprit)
    // It isn't enough to switch off the culprit. Whatever relied on a version from its file has to
    // be off, too.
    assert(!crashes(culprit), 'the game runs afterwards')
    await mods.setEnabledBulk(id, true)
  }
})

test('a library is named, too, if only the found mod needs its older version', async () => {
  const { id, dir } = emptyInstance()
  // Lamps accept only a paint below 2, while boats take either. So the old paint is loaded just
  // when lamps are on, and both are suspects together.
  const lamps = { depends: { paint: '<2' } }
  const files = {
    'paint 1': fabricMod('paint', { name: 'Paint' }),
    'paint 2': fabricMod('paint', { name: 'Paint', version: '2' }),
    lamps: fabricMod('lamps', lamps),
    boats: fabricMod('boats', { depends: { paint: '*' } }),
  }
  for (const [name, file] of Object.entries(files)) writeFileSync(join(dir, `${name}.jar`), file)
  await modBisect.start(id)
  // Either the lamps crash, or the old paint, which the loader takes only for them.
  const { culprit, note } = search(dir, new Map(), ['lamps'])
  assert.equal(culprit?.label, 'lamps, or its version of Paint')
  assert.match(note ?? '', /^The reason is lamps, or its version of Paint\. lamps stays off\./)
})

test('a mod isn’t blamed for two that it needs and that clash', async () => {
  const { id, dir } = emptyInstance()
  // Lamps can't run without both of the mods that clash, so whenever lamps are on, the crash
  // happens. A search that ignored this would name lamps.
  const needsBoth = new Map([['lamps', ['boats', 'chairs']]])
  const lamps = fabricMod('lamps', { depends: { boats: '*', chairs: '*' } })
  const files = { boats: fabricMod('boats'), chairs: fabricMod('chairs'), lamps }
  for (const [name, file] of Object.entries(files)) writeFileSync(join(dir, `${name}.jar`), file)
  await modBisect.start(id)
  const { outcome, note } = search(dir, needsBoth, ['boats', 'chairs'])
  assert.equal(outcome, 'combination')
  assert.match(note ?? '', /some of these clash: boats, chairs\./)
  assert.equal(enabledIn(dir).length, 3)
  for (const culprit of ['boats', 'lamps']) {
    await modBisect.start(id)
    assert.equal(search(dir, needsBoth, [culprit]).culprit?.label, culprit)
    await mods.setEnabledBulk(id, true)
  }
})

test('a search that finds no single culprit leaves every mod as it was', async () => {
  const { id, dir, requires } = modsIn(6)
  // This mod was off before the search, so it must still be off afterwards. The listing taken
  // below includes it.
  writeFileSync(join(dir, 'off.jar.disabled'), fabricMod('off'))
  const before = readdirSync(dir)
  await modBisect.start(id)
  assert.equal(search(dir, requires, ['m00', 'm03']).outcome, 'combination')
  assert.deepEqual(readdirSync(dir), before)

  await modBisect.start(id)
  // In the first round, all mods are off. A crash then can't come from them, which ends the search
  // at once.
  assert.deepEqual(enabledIn(dir), [])
  const { outcome, suspectsServerMods } = modBisect.report(true) ?? {}
  assert.deepEqual([outcome, suspectsServerMods], ['not-mods', false])
  assert(modBisect.hasJustSwitched(id), 'the player isn’t told that their mods have changed')
  assert.deepEqual(readdirSync(dir), before)

  const ours = join(dir, 'pelto-brand-1.0.0+mc1.21.4.jar')
  // This file is the one difference from the search before, and it alone turns suspectsServerMods
  // to true.
  writeFileSync(ours, fabricMod('pelto-brand'))
  await modBisect.start(id)
  assert.equal(modBisect.report(true)?.suspectsServerMods, true)
  rmSync(ours)

  // The first answer says that the game runs without mods, so the search goes on and switches some
  // on. Then a file disappears, and the next answer has to end the search and still restore the
  // others.
  await modBisect.start(id)
  modBisect.report(false)
  const [gone = ''] = readdirSync(dir)
  rmSync(join(dir, gone))
  const ended = modBisect.report(false)
  assert.equal(ended?.outcome, 'error')
  assert.match(ended?.note ?? '', /^m\d\d couldn’t be switched: This mod is no longer in the mods folder/)
  assert.deepEqual(readdirSync(dir), before.slice(1))
})

test('if the launcher exits in the middle of a round, it continues later and loses no mod', async () => {
  const { id, dir } = modsIn(8)
  const before = readdirSync(dir)
  await modBisect.start(id)
  const round = modBisect.report(false)
  const probe = enabledIn(dir)
  // Calling init again acts as a restart of the launcher: the search is read back from its file
  // and must be in the same round.
  modBisect.init().flush()
  assert.deepEqual(modBisect.status(), round)

  await mods.setEnabled(id, `${probe[0]}.jar`, false)
  // The launcher was killed when only some of the files were renamed.
  const file = paths.files.modBisect
  const stored = JSON.parse(readFileSync(file, 'utf8'))
  // The flag says that a switch was under way. On the next start, init must then bring the folder
  // to the state of the round instead of accepting what it finds.
  stored.run.switching = true
  writeFileSync(file, JSON.stringify(stored))
  modBisect.init()
  assert(modBisect.owns(id))
  assert.deepEqual(enabledIn(dir), probe)
  modBisect.cancel()
  assert.deepEqual(readdirSync(dir), before)
})

test('if the launcher is killed while a search ends, the next one completes it, and each mod keeps its name', async () => {
  const { id, dir } = modsIn(4)
  // The usual name for a switched-off m00.jar is already taken by another file. The search must
  // set m00.jar aside under a different name, or one of the two would be overwritten.
  writeFileSync(join(dir, 'm00.jar.disabled'), 'an older version')
  const before = readdirSync(dir)
  const store = modBisect.init()
  await modBisect.start(id)
  const off = readdirSync(dir)
  modBisect.cancel()
  assert.deepEqual(readdirSync(dir), before)

  // The file as it is while the mods are being switched, with two of them still to go.
  const notes = readFileSync(paths.files.modBisect)
  // The store is flushed first, so that no write of its own is left to replace the notes that are
  // put back next.
  store.flush()
  writeFileSync(paths.files.modBisect, notes)
  for (const name of ['m00', 'm02']) {
    // The older file also begins with m00, so it has to be left out here; otherwise m00.jar would
    // be renamed over it.
    const offName = off.find(file => file !== 'm00.jar.disabled' && file.startsWith(name)) ?? ''
    renameSync(join(dir, `${name}.jar`), join(dir, offName))
  }
  modBisect.init()
  assert.equal(modBisect.status()?.outcome, 'cancelled')
  assert.deepEqual(readdirSync(dir), before)
  assert.equal(readFileSync(join(dir, 'm00.jar.disabled'), 'utf8'), 'an older version')

  await modBisect.start(id)
  // Everything is set aside in the first round, so this is the temporary name of m01. It is needed
  // below to undo its last renaming.
  const aside = readdirSync(dir).find(name => name.startsWith('m01')) ?? ''
  while (modBisect.status()?.active) modBisect.report(enabledIn(dir).includes('m01'))
  store.flush()
  const { run } = JSON.parse(readFileSync(paths.files.modBisect, 'utf8'))
  writeFileSync(paths.files.modBisect, JSON.stringify({ run: { ...run, switching: true } }))
  // The culprit is back under its temporary name while the notes say that switching isn't
  // finished. The restart has to complete this as “off”, not switch it on with the others.
  renameSync(join(dir, 'm01.jar.disabled'), join(dir, aside))
  modBisect.init()
  assert(!enabledIn(dir).includes('m01'), 'the broken mod stays off')
})

test('a round can be judged once its game has been started, even after a restart', async () => {
  const { id } = modsIn(4)
  const told: string[] = []
  const stop = modBisect.on(({ type }) => told.push(type))
  await modBisect.start(id)
  assert.equal(modBisect.status()?.played, false)
  // A game of another instance says nothing about this round, so played must stay false.
  modBisect.noteGame('another')
  assert.equal(modBisect.status()?.played, false)
  modBisect.noteGame(id)
  modBisect.init().flush()
  assert.equal(modBisect.status()?.played, true)
  // The answer leads to a new round, whose game hasn't been started yet.
  assert.equal(modBisect.report(false)?.played, false)
  modBisect.cancel()
  modBisect.clear()
  stop()
  // The three steps are the start, the noted game and the new round. The game of the other
  // instance must not add one.
  assert.deepEqual(told, ['step', 'step', 'step', 'ended', 'cleared'], 'the page follows')
})

test('a search switches the mods back on if the game gets another folder', async () => {
  const { id, dir } = modsIn(3)
  await modBisect.start(id)
  // Only a new folder for the searched instance ends the search. The change to another instance
  // here must leave it running.
  instances.update(modsIn(1).id, { gameDirOverride: join(dir, 'of another') })
  assert.equal(modBisect.status()?.active, true)
  instances.update(id, { gameDirOverride: join(dir, 'elsewhere') })
  assert.equal(modBisect.status()?.active, false)
  assert.equal(enabledIn(dir).length, 3)
})

test("if a search's file is damaged, the launcher opens and switches the mods back on", async () => {
  // One case can't be parsed at all, the other is valid JSON with a field of the wrong type.
  // Either way the search is dropped, but its files still have to get their names back.
  for (const damage of [() => 'no JSON', (run: object) => JSON.stringify({ run: { ...run, suspect: 0 } })]) {
    const { id, dir } = modsIn(3)
    const before = readdirSync(dir)
    await modBisect.start(id)
    modBisect.init().flush()
    const notes = JSON.parse(readFileSync(paths.files.modBisect, 'utf8'))
    writeFileSync(paths.files.modBisect, damage(notes.run))
    modBisect.init()
    assert.equal(modBisect.status(), null)
    assert.deepEqual(readdirSync(dir), before)
  }
})

test('a search that an older launcher began can still end', async () => {
  const { id, dir } = modsIn(3)
  const before = readdirSync(dir)
  await modBisect.start(id)
  modBisect.init().flush()
  // These four fields are taken out of the stored run, so what is written back below has the older
  // form.
  const { files, asideNames, folder, suspectsServerMods, ...run } = JSON.parse(
    readFileSync(paths.files.modBisect, 'utf8'),
  ).run
  // The files also get the plain .disabled names, as the stored run no longer says how they were
  // set aside.
  for (const name of before) renameSync(join(dir, asideNames[name]), join(dir, `${name}.disabled`))
  writeFileSync(paths.files.modBisect, JSON.stringify({ run }))
  modBisect.init()
  assert.equal(modBisect.cancel()?.outcome, 'cancelled')
  assert.deepEqual(readdirSync(dir), before)
})

test('a search that ends while its drive is missing switches the mods on once that is back', async () => {
  const { id, dir } = modsIn(3)
  const before = readdirSync(dir)
  await modBisect.start(id)
  modBisect.noteGame(id)
  // Renaming the folder stands for a drive that was unplugged. An answer or a new round fails
  // without ending the search, whereas cancelling it works and postpones the switching.
  renameSync(dir, `${dir}-unplugged`)
  assert.throws(() => modBisect.report(false), /can’t be found/)
  assert.throws(() => modBisect.prepareRound(id), /can’t be found/)
  assert.match(modBisect.cancel()?.note ?? '', /switched on as soon as/)
  // Listing the mods while the folder is missing must not use up the postponed switching. The
  // listing after its return carries it out.
  await mods.list(id)
  renameSync(`${dir}-unplugged`, dir)
  await mods.list(id)
  assert.deepEqual(readdirSync(dir), before)
})

test('a search counts all instances that play in the same folder', async () => {
  const { id, dir } = modsIn(4)
  const before = readdirSync(dir)
  const guest = instances.create({ name: 'Guest' })
  instances.update(guest.id, { gameDirOverride: instances.gamePath(id) })
  await modBisect.start(id)
  assert.equal(modBisect.searchAround(guest.id)?.instanceId, id)
  // The refusal below has to show the current name, not the one from when the search began.
  instances.update(id, { name: 'Harbour' })
  await assert.rejects(modBisect.start(guest.id), /already running in Harbour/)
  modBisect.report(false)
  // The callback says whether an instance is playing. Its game uses the same folder, so it blocks
  // the search even though that belongs to the other instance.
  instances.protectRunning(playing => playing === guest.id)
  assert.throws(() => modBisect.report(true), /Close the game of Guest first/)
  assert.throws(modBisect.cancel, /Close the game first/)
  instances.protectRunning(() => false)
  while (modBisect.status()?.active) modBisect.report(enabledIn(dir).includes('m01'))
  assert.match(modBisect.status()?.note ?? '', /same goes for Guest/)

  await mods.setEnabledBulk(id, true)
  await modBisect.start(id)
  const told: string[] = []
  const stop = modBisect.on(({ type }) => told.push(type))
  // Removing the instance ends its search and restores the folder, which the guest still uses.
  // Listeners are told “cleared” and no “ended” before it.
  await instances.remove(id)
  stop()
  assert.deepEqual(readdirSync(dir), before)
  assert.deepEqual(told, ['cleared'], 'the page shows no search that is gone')
})

test("no mod is switched off if the search can't be saved", async () => {
  const { id, dir } = modsIn(3)
  modBisect.clear()
  rmSync(paths.files.modBisect, { force: true })
  // A folder in the place of the file makes writing fail. The notes must be saved before the first
  // mod is renamed, since a restart couldn't restore the names without them.
  mkdirSync(paths.files.modBisect)
  await assert.rejects(modBisect.start(id), /no mod was switched/)
  assert.equal(enabledIn(dir).length, 3)
  assert.equal(modBisect.status(), null)
  rmSync(paths.files.modBisect, { recursive: true })
})

test('no mod is switched while the game is running, and an answer given meanwhile counts when it ends', async () => {
  const { id, dir } = modsIn(4)
  let playing = true
  instances.protectRunning(() => playing)
  await assert.rejects(modBisect.start(id), /Close the game first/)
  playing = false
  await assert.rejects(modBisect.start(modsIn(1).id), /at least two mods/)
  await instances.workIn(id, () => assert.rejects(modBisect.start(id), /something is being installed/))
  // Both starts are called before either has finished, and one must win. The results are sorted,
  // so it doesn't matter which.
  const both = await Promise.allSettled([id, modsIn(4).id].map(modBisect.start))
  assert.deepEqual(both.map(({ status }) => status).sort(), ['fulfilled', 'rejected'])
  assert.throws(modBisect.clear, /still running/)
  modBisect.cancel()
  await modBisect.start(id)
  playing = true
  assert.throws(modBisect.cancel, /Close the game first/)
  // The answer is kept while the game runs, but no file is touched. The report without an argument
  // doesn't switch anything either.
  assert.match(modBisect.report(true)?.note ?? '', /Close the game/)
  modBisect.report()
  assert.deepEqual(enabledIn(dir), [])
  playing = false
  // The game ended normally, but the player knows that something was wrong.
  assert.equal(modBisect.report(false)?.outcome, 'not-mods')
  assert.equal(enabledIn(dir).length, 4)

  await modBisect.start(id)
  playing = true
  // This is the reverse order of the case above. In both, a crash outweighs the answer that the
  // game was fine, whichever came first.
  modBisect.report(false)
  playing = false
  // It worked until then, and crashed later.
  assert.equal(modBisect.report(true)?.outcome, 'not-mods')
  // The callback belongs to the instances module and would otherwise stay in place for the tests
  // after this one.
  instances.protectRunning(() => false)
})

test('the Fabric API stays on in every round, and none is refused because of it', async () => {
  const { id, dir } = modsIn(4)
  const versions = ['fabric-api-1', 'fabric-api-2']
  for (const name of versions) writeFileSync(join(dir, `${name}.jar`), fabricMod('fabric-api'))
  const about = { type: 'fabric', version: '1', gameVersion: '1.21.11', profile: '1.21.11', at: 0 }
  // The loader's record names just one of the two files. The other stays on, too, because it
  // contains the same mod.
  instances.update(id, { loader: { ...about, apiFile: 'fabric-api-2.jar' } })
  await modBisect.start(id)
  assert.deepEqual(enabledIn(dir), versions)
  modBisect.prepareRound(id)
  modBisect.cancel()
})

test('a round is played with its own mods, whatever the player has switched meanwhile', async () => {
  const { id, dir } = modsIn(6)
  writeFileSync(join(dir, 'off.jar.disabled'), fabricMod('off'))
  await modBisect.start(id)
  modBisect.report(false)
  const probe = enabledIn(dir)
  // This also switches on off.jar, which isn't part of the search. The round can't be prepared
  // until that is off again, but the search's own mods are put right without asking.
  await mods.setEnabledBulk(id, true)
  assert.throws(() => modBisect.prepareRound(id), /weren’t on when the search began: off\.jar/)
  await mods.setEnabled(id, 'off.jar', false)
  modBisect.prepareRound(id)
  assert.deepEqual(enabledIn(dir), probe)
  // A round that has lost one of its mods can't be played, so the search ends and the five
  // remaining mods come back on.
  rmSync(join(dir, `${probe[0]}.jar`))
  assert.throws(() => modBisect.prepareRound(id), /The search has ended/)
  assert.equal(enabledIn(dir).length, 5)
})

test('during a search, the player is asked once, or at every start if worlds could need a mod that is off', async () => {
  // A mod with block states adds blocks that a world may contain, so the question returns at each
  // start. With mere language files, one question is enough.
  for (const folder of ['lang', 'blockstates']) {
    const { id, dir } = modsIn(2)
    writeFileSync(
      join(dir, 'boats.jar'),
      fabricMod('boats', {}, { [`assets/boats/${folder}/oar.json`]: '{}' }),
    )
    await modBisect.start(id)
    const start = () => refuseHalfTheMods(id, {})
    assert.throws(start, { code: 'E_SEARCH' })
    // A start that is marked as a round of the search goes through without the question.
    refuseHalfTheMods(id, { searchRound: true })
    if (folder === 'lang') start()
    else assert.throws(start, { code: 'E_SEARCH' })
    modBisect.cancel()
  }
})
