/** A file is scanned before it is used, its report is found again after a restart, and then deleted. */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Launcher, startLauncher } from '../launcher.js'
import { remove } from '../remove.js'
import { jar } from '../world/jar.js'

/**
 * Drives a launcher through its scanner page, first with a dropped file and then with files from
 * the open dialog. Both tests share one launcher and one temporary folder. In the middle of the
 * first test `start` replaces the launcher but keeps the data folder, so the report has to come
 * from disk. The selectors skip a page that is still leaving, which could otherwise match beside
 * the new one.
 */
const PAGE = '.page[data-page="scanner"]:not([data-state="exiting"])'
const ROW = `${PAGE} .scan-row`
const CARD = `${PAGE} .scan-report`

const folder = mkdtempSync(join(tmpdir(), 'pelto-scanned-'))
/**
 * The name holds markup, so the checks for this exact text fail if the page treats it as HTML.
 */
const mod = join(folder, 'little <b>sled.jar')
const broken = join(folder, 'snow-layers.jar')
let launcher: Launcher

async function start(): Promise<void> {
  launcher = await startLauncher({
    dataDir: join(folder, 'data'),
    settings: { general: { wizardCompleted: true } },
  })
  await launcher.waitFor('!document.getElementById("boot")')
  await launcher.click('#sidebar .nav[aria-label^="Scanner"]')
}

before(async () => {
  writeFileSync(
    mod,
    jar({ 'fabric.mod.json': '{"schemaVersion":1,"id":"sled","version":"1"}', 'a.txt': 'snow' }),
  )
  // Cutting 30 bytes damages the record at the end of a ZIP, which is at least 22 bytes long and
  // says where the list of entries is.
  writeFileSync(broken, jar({ 'a.txt': 'snow' }).subarray(0, -30))
  mkdirSync(join(folder, 'data'))
  await start()
})
after(async () => {
  await launcher.stop()
  remove(folder)
})

test('a dropped file is checked, not installed, and its report is kept until it is deleted', async () => {
  // Beside the area, too: who drops a file on this page doesn't trust it.
  await launcher.drop(`${PAGE} h1`, mod, broken)
  await launcher.reads('.toast', 'Only little <b>sled.jar is checked')
  await launcher.reads(`${CARD} h2`, 'little <b>sled.jar')
  await launcher.waitFor(`document.querySelectorAll('${ROW}[data-active="true"]').length === 1`)
  const { mods } = await launcher.ask('mods:list')
  assert.deepEqual(mods, [])

  // The file is edited while no launcher runs, so the next start reads the changed version. If the
  // pattern matched nothing, the notice below would never come.
  await launcher.stop()
  const kept = join(folder, 'data', 'scans.json')
  writeFileSync(kept, readFileSync(kept, 'utf8').replace(/"judgedBy": *"[^"]*"/, '"judgedBy":"0.0.1"'))
  await start()
  await launcher.click(ROW)
  await launcher.reads(`${CARD} h2`, 'little <b>sled.jar')
  await launcher.reads(`${CARD} .notice`, 'Checked by version 0.0.1')
  await launcher.clickButton('Scan again', `${CARD} .notice`)
  // Both halves count: without the first, a card that is gone for a moment would pass as one
  // without a notice.
  await launcher.waitFor(`document.querySelector('${CARD}') && !document.querySelector('${CARD} .notice')`)
  assert.equal(
    await launcher.evaluate(`document.querySelector('${CARD} .score-ring strong').textContent`),
    await launcher.evaluate(`document.querySelector('${ROW} .entry__mark').textContent`),
  )

  // This event doesn't bubble, so it has to be sent to the row itself.
  await launcher.evaluate(`document.querySelector('${ROW}').dispatchEvent(new MouseEvent('contextmenu'))`)
  await launcher.click('.menu__item[data-tone="danger"]')
  await launcher.reads(PAGE, 'Nothing scanned yet')
  assert.equal(await launcher.evaluate(`document.querySelector('${CARD}')`), null)
})

test('an unreadable file that was chosen with the keyboard counts as unchecked, never as clean', async () => {
  // Nothing ever creates this file, so reading it has to fail.
  launcher.answerDialogs({ openFile: join(folder, 'deleted.jar') })
  await launcher.clickButton('Choose a file')
  await launcher.reads('.toast', 'Couldn’t check the file')
  launcher.answerDialogs({ openFile: broken })
  await launcher.evaluate(`document.querySelector('${PAGE} .scan-drop button').focus()`)
  await launcher.press('Enter')
  await launcher.reads(`${CARD} .scan-summary`, 'Nothing was checked.')
  assert.equal(
    await launcher.evaluate(`document.querySelector('${CARD} .score-ring strong').textContent`),
    '—',
  )
  // With no such toast the text is empty, which passes too.
  const praise = `[...document.querySelectorAll('.toast[data-kind="success"]')].map(toast => toast.innerText).join()`
  assert.doesNotMatch(String(await launcher.evaluate(praise)), /snow-layers/)
  assert.equal(await launcher.evaluate('document.activeElement.textContent'), 'Choose a file')
  assert.deepEqual(
    launcher.events.filter(({ kind }) => kind !== 'push'),
    [],
    'the page logged no errors',
  )
})
