/*
 * Drives the mod requests of one running launcher from outside: mods are written to a temporary
 * folder, requests go through `launcher.ask`, and the outcome is read from replies, from the
 * events told to the pages and from the mods folders on the disk. The tests share that launcher
 * and its data, so their order matters: what the first ones install is still counted later. Events
 * arrive independently of replies, so they are awaited with `until` instead of being checked at
 * once.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startLauncher } from '../../launcher.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'
import { jar } from '../../world/jar.js'
import { fabricMod } from '../services/mods/mods-folder.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-mod-requests-'))
const dataDir = join(folder, 'data')
mkdirSync(dataDir)
const launcher = await startLauncher({ dataDir })
after(async () => {
  // The launcher has to end first, because its data folder lies inside the folder that is removed.
  await launcher.stop()
  await removeOnceClosed(folder)
})

const put = (name: string, content: Buffer | string) => {
  writeFileSync(join(folder, name), content)
  return join(folder, name)
}

test('dropped files are installed, and every page gets the progress, its end and the new count', async () => {
  const { mods: none } = await launcher.ask('shell:state')
  assert.equal(none.count, 0)
  const good = put('good.jar', fabricMod('good'))
  const wurst = put('wurst.jar', jar({ 'net/wurstclient/W.class': '' }))
  // A path may be a plain text or a record with a `path`, so one of each is sent.
  const reply = await launcher.ask('mods:install', { payload: { paths: [good, { path: wurst }] } })
  assert.deepEqual([reply.installed.length, reply.mods.length, reply.stats.count], [2, 2, 2])
  // Reads all events again at each call, so that `until` notices phases that arrive later.
  const phases = () => launcher.told('event:modProgress').map(({ phase }) => phase)
  await until(() => phases().includes('done'))
  assert.deepEqual(phases().slice(-2), ['copy', 'done'])
  const { position, count } = launcher.told('event:modProgress').at(-1) ?? {}
  assert.deepEqual([position, count], [2, 2])
  // State events without `mods` add nothing to the list, so its last entry is the newest count
  // that was told.
  const counts = () => launcher.told('event:state').flatMap(({ mods }) => (mods ? [Object(mods).count] : []))
  await until(() => counts().at(-1) === 2)
  await until(() => launcher.told('event:toast').some(({ title }) => /^Wurst/.test(String(title))))

  const off = await launcher.ask('mods:setEnabled', 'good.jar', false)
  // The id of a mod is its file name. Switching it off renames the file, so the old id is no
  // longer valid and the deletion below has to use `off.id`.
  assert.deepEqual([off.id, off.previous, off.stats.enabled], ['good.jar.disabled', 'good.jar', 0])
  const gone = await launcher.ask('mods:delete', off.id)
  // Two were installed and one is gone. `wurst.jar` stays, and the following tests count on it.
  assert.deepEqual([gone.removed, gone.stats.count], [off.id, 1])
  await until(() => counts().at(-1) === 1)
})

test('the progress ends even if the install fails', async () => {
  const ends = () => launcher.told('event:modProgress').filter(({ phase }) => phase === 'done').length
  // The first test has already caused such an event, so only the difference counts.
  const before = ends()
  const { failed } = await launcher.ask('mods:install', { payload: { paths: [put('text.jar', 'text')] } })
  assert.equal(failed.length, 1)
  await until(() => ends() === before + 1)
  // `good.jar` still exists in the temporary folder, so it is the number of paths that gets this
  // list refused, not a missing file.
  const many = Array(201).fill(join(folder, 'good.jar'))
  // Too many paths, none, and one that is too long: the whole request is rejected, whereas an
  // unusable file above is merely listed in `failed`.
  for (const paths of [many, [], ['x'.repeat(4096)]]) {
    await assert.rejects(launcher.ask('mods:install', { payload: { paths } }), /file|mods/)
  }
  assert.equal((await launcher.ask('mods:list')).stats.count, 1)
})

test('the most mods that an instance ever had earn a badge', async () => {
  // Together with the mod left by the first test, this instance now has 11, which the next test
  // expects.
  const paths = Array.from({ length: 10 }, (_, index) => put(`m${index}.jar`, fabricMod(`m${index}`)))
  await launcher.ask('mods:install', { payload: { paths } })
  await until(() =>
    launcher.told('event:toast').some(({ kind, title }) => kind === 'badge' && title === 'Tinkerer'),
  )
})

test('pages show the number of mods of another instance as soon as it is selected', async () => {
  const { selectedId } = await launcher.ask('instances:list')
  const { instance } = await launcher.ask('instances:create', { payload: { name: 'Other' } })
  // No request announces this file, so a count of 1 can only come from looking into the folder.
  writeFileSync(join(instance.gameDir, 'mods', 'by-hand.jar'), fabricMod('by-hand'))
  const counts = () => launcher.told('event:state').flatMap(({ mods }) => (mods ? [Object(mods).count] : []))
  await until(() => counts().at(-1) === 1)
  await launcher.ask('instances:select', selectedId ?? '')
  // Back in the first instance: 1 mod from the first test and 10 from the badge test.
  await until(() => counts().at(-1) === 11)
})

test('an instance on a disconnected drive has no mods, and blocks nothing', async () => {
  // On Linux, this folder never accepts others, whatever its permissions.
  const away = process.platform === 'linux' ? '/proc/away' : join(put('file', ''), 'away')
  const { instance } = await launcher.ask('instances:create', { payload: { name: 'Away' } })
  // Where `/proc` doesn't exist, the path leads through an ordinary file, below which no folder
  // can be created either.
  await launcher.ask('instances:update', instance.id, { gameDirOverride: away })
  assert.equal((await launcher.ask('mods:list')).missing, true)
  const good = put('good.jar', fabricMod('good'))
  await assert.rejects(
    launcher.ask('mods:install', { payload: { paths: [good] } }),
    /is missing\. Connect its drive/,
  )
  await assert.rejects(launcher.ask('mods:revealFolder'))
  await assert.rejects(launcher.ask('logs:reveal'))
})

test('a mod is changed in the instance that the page has shown, even if another is selected by now', async () => {
  const shown = (await launcher.ask('instances:create', { payload: { name: 'Shown' } })).instance
  const other = (await launcher.ask('instances:create', { payload: { name: 'Selected later' } })).instance
  const [first, second] = [shown, other].map(({ gameDir }) => join(gameDir, 'mods'))
  for (const folder of [first, second])
    for (const name of ['a', 'b']) writeFileSync(join(folder ?? '', `${name}.jar`), fabricMod(name))
  // Both folders hold files of the same names, so a change in the wrong instance would succeed
  // unnoticed if only the reply were checked.
  await launcher.ask('mods:delete', 'a.jar', shown.id)
  // The order counts: the second change switches on again what the first has switched off. `a.jar`
  // was deleted before and must not come back.
  const changes = [
    { change: () => launcher.ask('mods:setEnabled', 'b.jar', false, shown.id), left: 'b.jar.disabled' },
    { change: () => launcher.ask('mods:setEnabledBulk', true, shown.id), left: 'b.jar' },
  ]
  for (const { change, left } of changes) {
    await change()
    assert.deepEqual(
      [readdirSync(first ?? ''), readdirSync(second ?? '').sort()],
      [[left], ['a.jar', 'b.jar']],
    )
  }
})

test('removing an instance during a search switches its mods back on', async () => {
  const { selectedId } = await launcher.ask('instances:list')
  const { instance } = await launcher.ask('instances:create', { payload: { name: 'Searched' } })
  const folder = join(instance.gameDir, 'mods')
  for (const name of ['a', 'b']) writeFileSync(join(folder, `${name}.jar`), fabricMod(name))
  // Selecting another instance first shows that the search works on the one whose id it gets.
  await launcher.ask('instances:select', selectedId ?? '')
  await launcher.ask('mods:bisectStart', instance.id)
  // The search renames the files of the player, here all of them at its start. If it were just
  // dropped, they would stay switched off.
  assert(readdirSync(folder).every(name => name.endsWith('.disabled')))
  await launcher.ask('instances:remove', instance.id)
  // The folder outlives the removal of its instance, so its files must have their old names again.
  assert.deepEqual(readdirSync(folder).sort(), ['a.jar', 'b.jar'])
  assert.equal((await launcher.ask('mods:bisect')).run, null)
})
