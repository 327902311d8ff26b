/** Settings as a player uses them: found, changed, working, and kept after a restart. */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Launcher, runLauncher, startLauncher } from '../launcher.js'
import { findProcesses } from '../processes.js'
import { remove } from '../remove.js'
import { startWorld } from '../world/file-server.js'
import { howStarted, order } from '../world/stand-in-game/game.js'
import { playWholeGame } from '../world/whole-game.js'

/**
 * Changes settings through the page and checks what the page shows, what is stored and what the
 * game is started with. Most of the work happens in one launcher, `usual`, and depends on the
 * order of the tests: the replaced reset functions stay in the page until a later test restarts
 * it, and the test about the window ends that launcher for good. The last test has a data folder
 * of its own, changes the controls of the listed sections with a function that is sent into the
 * page, and compares everything after a restart.
 */
const folder = mkdtempSync(join(tmpdir(), 'pelto-settings-'))
const world = await startWorld()
/** For all tests that don't need other settings to begin with. */
let usual: Launcher

/** A first start, but with the setup done. */
const start = (name: string, env: Record<string, string> = {}) => {
  // Settings are passed only if the folder doesn't exist yet. A second start with the same name
  // finds it, the spread of `false` adds nothing, and the launcher has to rely on what it saved.
  const dataDir = join(folder, name)
  return startLauncher({
    dataDir,
    ...(!existsSync(dataDir) && { settings: { general: { wizardCompleted: true } } }),
    env: {
      // The folder with the programs that start with the system.
      XDG_CONFIG_HOME: join(folder, 'config'),
      ...env,
    },
  })
}

before(async () => {
  playWholeGame(world)
  usual = await start('usual')
})
after(async () => {
  await usual.stop()
  await world.close()
  remove(folder)
})

/**
 * `JSON.stringify` turns both values into quoted script text, so quotes inside a selector don't
 * end the string early. One matching element is enough, wherever it stands in the list.
 */
const shown = (launcher: Launcher, selector: string, text: string) =>
  launcher.waitFor(
    `[...document.querySelectorAll(${JSON.stringify(selector)})].some(node =>
      node.innerText.includes(${JSON.stringify(text)}))`,
  )

test('the search knows players’ own words, and wrong values are refused where they are typed', async () => {
  const search = '.settings-search input'
  await usual.press('Control+,')
  await usual.waitFor(`document.querySelector('${search}')`)
  const cases = {
    ram: 'Minimum memory',
    'dark mode': 'Theme',
    fullscreen: 'Fullscreen',
    'delete everything': 'Reset all settings',
    fps: 'FPS limit',
    'sign out': 'Accounts on this computer',
    'SERVER mods': 'Install server mods',
    gpt: 'Assistant',
    anonymous: 'Hide this computer’s name',
  }
  for (const [words, title] of Object.entries(cases)) {
    await usual.click(search)
    await usual.press('Control+a')
    await usual.type(words)
    await usual.waitFor(
      `document.querySelector('.setting-result__title')?.textContent === ${JSON.stringify(title)}`,
    )
  }
  await usual.press('Control+a')
  await usual.type('window size')
  await shown(usual, '.setting-result', 'Window size')
  await usual.press('Enter')
  // Enter leads to the setting and focuses its row, so one Tab reaches the field for the width.
  await usual.waitFor(`document.activeElement.matches('[data-flash="true"]')`)
  await usual.press('Tab')
  await usual.press('Control+a')
  await usual.type('12.5')
  await shown(usual, '[role="alert"]', 'Width has to be a whole number')
  // The message alone isn't enough: the stored width must still be the one from before, not 12 or
  // 12.5.
  const { width } = (await usual.ask('settings:getAll')).settings.minecraft
  assert.equal(width, 1280)

  // With this option, no game would start.
  const java = '.settings-body[data-section="java"]'
  await usual.evaluate(
    `import('/page.js').then(({ router }) => void router.go('settings', { section: 'java' }))`,
  )
  await usual.click(`${java} [placeholder="-Xss2M"]`)
  await usual.type('Xmx4G')
  await shown(usual, `${java} [role="alert"]`, '“Xmx4G” isn’t an option')
  const saved = `import('/page.js').then(({ settings }) => settings('java.customArgs'))`
  assert.equal(await usual.evaluate(saved), '')
})

test('nothing is reset before the player agrees, and a failed reset is never reported as done', async () => {
  // Both resets are replaced with functions that note their name and fail, so nothing is really
  // reset. They stay in place until the next test restarts the launcher.
  await usual.evaluate(`(async () => {
    const { getApi } = await import('/page.js')
    window.resets = []
    for (const name of ['resetSection', 'resetAll']) getApi().settings[name] = async () => {
      resets.push(name)
      throw new Error('The disk is full.')
    }
  })()`)
  for (const section of ['general', 'backup']) {
    // The button is found by its visible text and gets an id, so that the click below can aim at
    // it.
    await usual.evaluate(`(async () => {
      const { router } = await import('/page.js')
      await router.go('settings', { section: '${section}' })
      const buttons = [...document.querySelectorAll('.page:not([data-state="exiting"]) .btn')]
      buttons.find(({ innerText }) => /^Reset (section|all)/.test(innerText)).id = 'reset'
    })()`)
    await usual.click('#reset')
    await usual.waitFor(`document.activeElement.closest('.modal:not([data-leaving])')`)
    await usual.press('Escape')
    await usual.waitFor(`!document.querySelector('.modal:not([data-leaving])')`)
  }
  await usual.click('#reset')
  await usual.waitFor(`document.activeElement.matches('.modal:not([data-leaving]) input')`)
  await usual.type('reset')
  await usual.click('.modal:not([data-leaving]) .btn--danger')
  await shown(usual, '.toast', 'The disk is full.')
  assert.equal(await usual.evaluate(`document.body.innerText.includes('are back to default')`), false)
  // The two dialogs closed with Escape have called nothing; the one entry comes from the reset
  // that was confirmed.
  assert.deepEqual(await usual.evaluate('resets'), ['resetAll'])
})

test('a search for "ram" finds the memory setting, and after a restart the game gets the new value', async () => {
  await usual.ask('versions:pick', '26.2')
  await usual.ask('versions:install', { version: '26.2' })

  await usual.press('Control+,')
  await usual.waitFor(`document.querySelector('.settings-search input')`)
  await usual.press('Control+/')
  await usual.type('ram')
  await shown(usual, '.setting-result', 'Maximum memory')
  await usual.press('Enter')
  await usual.waitFor(`document.activeElement.closest('[data-flash="true"]')?.innerText.includes('memory')`)
  // The rows below move when the search for Java has found something.
  await usual.waitFor(`!document.querySelector('.listing__wait')`)
  await usual.click('.choices > .btn')
  await usual.waitFor(`document.querySelector('.choices > .btn--primary')?.innerText === '2 GB'`)
  // The value has to survive the restart: 2 GB chosen here becomes `-Xmx2048M` below, as 2 × 1024
  // is 2048.
  await usual.stop()

  usual = await start('usual')
  const game = join(usual.dataDir, 'instances', 'pelto-smp', 'game')
  await usual.ask('settings:patch', { minecraft: { closeLauncherOnLaunch: true } })
  // The game waits before it fails, so that the window has time to close first.
  order(game, 'wait 600', 'err java.lang.IllegalStateException: too cold', 'exit 1')
  // The window may close before the reply arrives.
  usual.ask('play:launch', { demo: true }).catch(() => {})
  const { jvm } = await howStarted(game)
  assert(jvm.includes('-Xmx2048M'), jvm.join(' '))

  // The window closes while the game runs, and returns with the message.
  await usual.run(async ({ windows }) => {
    // This runs in the main process, because there is no page left to ask.
    while (windows.all().length > 0) await new Promise(resolve => setTimeout(resolve, 10))
  })
  await shown(usual, '.toast', 'The game has crashed')
})

test('if the player has chosen that, the launcher runs without its window until Quit, and a second start reopens it', async () => {
  await usual.ask('settings:patch', { general: { closeToTray: true } })
  // The window may close before the reply arrives.
  usual.ask('window:close').catch(() => {})
  await usual.run(async ({ windows }) => {
    while (windows.all().length > 0) await new Promise(resolve => setTimeout(resolve, 10))
  })
  // The launcher already runs on this folder, so the second one ends with 0 and leaves the rest to
  // the first, whose window then opens.
  const { code } = await runLauncher({ dataDir: usual.dataDir })
  assert.equal(code, 0)
  await usual.waitFor('document.querySelector(".page[data-settled]")', 30_000)
  await usual.press('Control+k')
  await usual.waitFor('document.querySelector(".palette__item")')
  await usual.type('quit close')
  // Enter runs the active entry, so this has to be the right one before the key is pressed.
  await usual.reads('.palette__item[data-active="true"]', 'Quit')
  // The window may close before the reply to the key arrives.
  await usual.press('Enter').catch(() => {})
  assert.equal((await usual.ended).code, 0)
})

/**
 * Runs in the page. Changes every control in a section, and returns the names of those that had no effect.
 */
const changeEverything = async (section: string) => {
  // The function reaches the page as text, so it can use only its parameter, what it declares
  // itself and what the page offers. The test replaces this import path with `/page.js` on the
  // way.
  const { settings } = await import('#app/renderer/js/app/state.js')
  const CONTROLS =
    '.switch, .range, .select--trigger, .input, .textarea, [type="color"], .theme-card[aria-pressed="false"], .segmented > [aria-pressed="false"]'
  const TEXTS: Record<string, string> = {
    Width: '1000',
    Height: '600',
    'https://…': 'https://service.example',
    'Built in': '1234567890123456789',
    'play.example.com': 'play.example.org',
  }
  const body = document.querySelector(`.settings-body[data-section="${section}"]`)
  // The rows are looked up again each time, because a change may redraw them and old elements
  // would no longer be on the page.
  const rows = () => [...(body?.querySelectorAll('.setting') ?? [])]
  const dead: string[] = []
  for (const place of rows().keys()) {
    const controls = () => [...(rows()[place]?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])]
    const [first] = controls()
    // In a group of cards or segments only the ones not pressed match, and pressing one changes
    // which those are. Such a group therefore counts as one control.
    const count = first?.matches('.theme-card, .segmented > *') ? 1 : controls().length
    for (let at = 0; at < count; at += 1) {
      const control = controls()[at]
      const earlier = JSON.stringify(settings())
      if (control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement) {
        const name = control.getAttribute('aria-label') ?? ''
        const { type, min = '', max = '' } = control instanceof HTMLInputElement ? control : { type: 'text' }
        // A slider goes to its highest value, or to the lowest if it is already there, so that its
        // value does change.
        if (type === 'range') control.value = control.value === max ? min : max
        else if (type === 'color') control.value = '#123456'
        else control.value = TEXTS[name] ?? TEXTS[control.placeholder] ?? '-Xss2M'
        // Setting a value by script fires no events, so the ones that typing would cause are sent
        // by hand.
        control.dispatchEvent(new Event('input', { bubbles: true }))
        control.dispatchEvent(new Event('change', { bubbles: true }))
      } else control?.click()
      if (control?.matches('.select--trigger')) {
        const choices = [...document.querySelectorAll<HTMLElement>('.menu__item')]
        // Picks the first entry that differs from the current choice; the same one again would
        // change nothing.
        choices.find(choice => choice.textContent !== control.textContent)?.click()
      }
      const end = performance.now() + 60_000
      while (JSON.stringify(settings()) === earlier && performance.now() < end) {
        await new Promise(resolve => setTimeout(resolve, 10))
      }
      // After a minute without a change the control is named as dead, for example `Window size,
      // control 2` for `at` 1.
      if (JSON.stringify(settings()) === earlier)
        dead.push(`${rows()[place]?.querySelector('.setting__title')?.textContent}, control ${at + 1}`)
    }
  }
  return dead
}

test('every control of every section changes a setting, and shows the same after a restart', async () => {
  const admin = { PELTO_ADMIN: '1' }
  const sections = ['general', 'appearance', 'minecraft', 'java', 'performance', 'downloads']
  sections.push('notifications', 'advanced', 'privacy', 'developer')
  const read = async (launcher: Launcher, section: string) => {
    const open = `import('/page.js').then(({ router }) => router.go('settings', { section: '${section}' }))`
    await launcher.evaluate(`${open}.then(() => true)`)
    const body = `.page:not([data-state="exiting"]) .settings-body[data-section="${section}"]`
    await launcher.waitFor(`document.querySelector('${body}')`)
    // The section is opened now and read later, since the test changes its controls in between.
    return () =>
      launcher.evaluate(`[...document.querySelectorAll('${body} .setting')].map(row => [
        row.querySelector('.setting__title').textContent,
        ...[...row.querySelectorAll('.switch, .select--trigger, input, textarea, [aria-pressed]')].map(control =>
          control.ariaChecked ?? control.ariaPressed ?? control.value ?? control.innerText),
      ].join(' | '))`)
  }

  const launcher = await start('all', admin)
  await launcher.ask('instances:create', { name: 'Another' })
  const seen = new Map<string, unknown>()
  for (const section of sections) {
    const look = await read(launcher, section)
    const script = String(changeEverything).replace(/'#app[^']*'/, "'/page.js'")
    assert.deepEqual(await launcher.evaluate(`(${script})('${section}')`), [], section)
    seen.set(section, await look())
  }
  const changed = await launcher.ask('settings:getAll')
  // `start` points the configuration folder into the temporary one, so the entry lands here and
  // not with the programs of whoever runs the test.
  assert(existsSync(join(folder, 'config/autostart/peltolauncher.desktop')))
  await launcher.stop()

  const next = await start('all', admin)
  // For players with a broken graphics card. Only Linux shows how a program was started.
  const isWithoutCard = (command: string) =>
    command.includes(next.dataDir) && /--disable-gpu(?![\w-])/.test(command)
  // The pattern accepts `--disable-gpu` but not a longer option such as
  // `--disable-gpu-compositing`.
  if (process.platform === 'linux') assert(findProcesses(isWithoutCard).length > 0)
  assert.deepEqual((await next.ask('settings:getAll')).settings, changed.settings)
  for (const section of sections) {
    const look = await read(next, section)
    assert.deepEqual(await look(), seen.get(section), section)
  }

  // The sidebar has its own button for this section.
  await read(next, 'appearance')
  const narrow = `[...document.querySelectorAll('.page:not([data-state="exiting"]) .setting')]
    .find(row => row.innerText.startsWith('Narrow sidebar')).querySelector('.switch').ariaChecked`
  // The switch on the page has to follow the button in the sidebar, since both change one setting.
  const before = await next.evaluate(narrow)
  await next.click('.sidebar__collapse')
  await next.waitFor(`${narrow} !== '${before}'`)
  await next.stop()
})
