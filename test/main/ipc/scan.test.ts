/*
 * Follows one file through the scan requests of a started launcher, from the dialog to the moment
 * it is forgotten. It is a single test because each step needs what the earlier ones left: the
 * stored report, its entry in the history and the id of that entry. The jar is packed from known
 * classes, so the number of analysed ones can be checked exactly.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Launcher, startLauncher } from '../../launcher.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'
import { jar } from '../../world/jar.js'
import { compileGame } from '../../world/stand-in-game/game.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-scan-requests-'))
const mod = join(folder, 'mod.jar')
const { classes } = compileGame()
let launcher: Launcher

before(async () => {
  writeFileSync(mod, jar(classes))
  launcher = await startLauncher()
})
after(async () => {
  await launcher.stop()
  await removeOnceClosed(folder)
})

test('a file is chosen, scanned, found again in the history, copied as text and forgotten', async () => {
  // No answer has been set for the dialog yet, which counts as cancelling it.
  assert.deepEqual(await launcher.ask('scan:pick'), { cancelled: true })
  launcher.answerDialogs({ openFile: mod })
  assert.deepEqual(await launcher.ask('scan:pick'), { path: mod })

  const { report } = await launcher.ask('scan:run', mod)
  assert.equal(report.counts.classesAnalysed, Object.keys(classes).length)
  const phases = launcher.events.flatMap(({ name, detail }) =>
    name === 'event:scanProgress' ? [Object(detail).phase] : [],
  )
  assert.deepEqual([phases[0], phases.at(-1)], ['start', 'done'])
  await until(() => launcher.told('event:toast').some(({ title }) => title === 'Better safe'))
  // An unchanged file is answered from the stored report, unless the last argument demands a new
  // scan.
  assert.equal((await launcher.ask('scan:run', mod)).report.cached, true)
  assert.equal((await launcher.ask('scan:run', mod, true)).report.cached, false)

  // With an empty history, `id` becomes an empty text instead of the destructuring throwing.
  const [{ id = '' } = {}] = (await launcher.ask('scan:history')).scans
  assert.equal((await launcher.ask('scan:detail', id)).report?.name, 'mod.jar')
  const { copied, characters } = await launcher.ask('scan:copyReport', id)
  assert.ok(copied && characters > 100)

  // From here on, only requests that need the file itself fail. The stored entry can still be
  // forgotten by its id.
  rmSync(mod)
  await assert.rejects(launcher.ask('scan:reveal', id), /no longer/)
  await assert.rejects(launcher.ask('scan:run', mod), /no longer/)
  assert.deepEqual(await launcher.ask('scan:forget', id), { removed: true })
  assert.deepEqual(await launcher.ask('scan:detail', id), { report: null })
  await assert.rejects(launcher.ask('scan:copyReport', id), /Scan the file again/)
  // Three scans of the same file made one entry, and that is already forgotten, so nothing is left
  // to clear.
  assert.deepEqual(await launcher.ask('scan:clear'), { removed: 0 })
})
