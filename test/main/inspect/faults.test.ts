/**
 * Breaks the pages on purpose, one thing after the other, and expects exactly that to be found: an inspection that
 * overlooks faults would be worth nothing.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { probeAnimationBlur, probeEqualValues } from '#app/main/inspect/animation.js'
import { judgeNarrow } from '#app/main/inspect/feature-phase.js'
import { fieldsOf } from '#app/main/inspect/kit.js'
import { judgePages } from '#app/main/inspect/page-rules.js'
import { judgeAudit, judgeClicks, judgeWork } from '#app/main/inspect/page-walk.js'
import { READ_CONTRAST } from '#app/main/inspect/scripts/contrast.js'
import { LIVE_PAGE, openPageScript } from '#app/main/inspect/scripts/page.js'
import { placeScript } from '#app/main/inspect/scripts/place.js'
import { PROBE, READ_JUMPS, readNarrowScript, readPageScript } from '#app/main/inspect/scripts/probe.js'
import { LIST_KINDS, tryScript } from '#app/main/inspect/scripts/tries.js'
import { PAGE_AUDIT, pressScript } from '#app/main/inspect/scripts/walk.js'
import { judgeContrast, judgePlace, judgeTries, type Tried } from '#app/main/inspect/tries.js'
import { judgeLayout, measureLayout } from '#app/main/inspect/window-size.js'
import type { PageId } from '#app/shared/records/shell.js'
import { type Launcher, startLauncher } from '../../launcher.js'
import { remove } from '../../remove.js'
import { until } from '../../until.js'

/**
 * The script is an expression that breaks something with the helpers below and gives the function
 * that mends it. There is one pattern for each problem expected, in the order in which the
 * problems are reported.
 */
type Fault = [script: string, ...found: RegExp[]]

/** For the scripts below, each of which gives a way back. */
const TOOLS = `
  const page = document.querySelector('.page:not([data-state="exiting"])')
  const find = selector => page.querySelector(selector) ?? document.querySelector(selector)
  const style = rules => add('head', '<style>' + rules + '</style>')
  const add = (selector, html) => {
    const parent = find(selector)
    parent.insertAdjacentHTML('beforeend', html)
    const node = parent.lastElementChild
    return () => node.remove()
  }
  const drop = selector => {
    const node = find(selector)
    const { parentElement, nextSibling } = node
    node.remove()
    return () => parentElement.insertBefore(node, nextSibling)
  }
  const put = (selector, name, value) => {
    const node = find(selector)
    const earlier = node.getAttribute(name)
    node.setAttribute(name, value)
    return () => earlier === null ? node.removeAttribute(name) : node.setAttribute(name, earlier)
  }
  const say = (selector, text) => {
    const node = find(selector)
    const earlier = node.textContent
    node.textContent = text
    return () => { node.textContent = earlier }
  }`

/**
 * Pages without an entry are not visited by the test that walks this table. Numbers in the
 * patterns follow from the scripts: `opacity: 0.12` has to be reported as 12 %, and a glyph moved
 * by `translateX(4px)` as off centre by 4,0. Some faults break more than one rule and so need
 * several patterns, such as a missing picture in the navigation, which is reported for the entry
 * and again in the count of icons. A new entry has to list all such side effects, because an
 * unexpected problem fails the test as much as a missing one.
 */
const FAULTS: Partial<Record<PageId, Fault[]>> = {
  home: [
    [`style('.hero h1 { opacity: 0.12 }')`, /h1.* is too faint to read, at 12 %/],
    [`style('.hero h1 { color: rgb(255 255 255 / 0.2) }')`, /h1.* is too faint to read, at 20 %/],
    [`style('.play__sub { font-size: 9px }')`, /play__sub is too small to read: 9px/],
    [
      `style('.hero__actions .btn:last-child { width: 60px; min-width: 0; overflow: hidden }')`,
      /cuts off its text \(40 of 43 px\): "Manage"/,
    ],
    [
      `style('.hero__actions { height: 22px; overflow: hidden }')`,
      ...Array(3).fill(/only \d+ % of the button "(Change version|Mods|Manage)" can be seen/),
    ],
    [
      `style('.hero__actions .btn:last-child { margin-left: -12px }')`,
      /the buttons "Mods" and "Manage" are on top of each other/,
    ],
    [`style('.hero__meta { margin-top: -34px }')`, /h1 and another text.*chip/, /h1 and another text.*facts/],
    [
      `add('.hero__info', '<p style="width: 40px; overflow: hidden; text-overflow: ellipsis; white-space: pre">Everybody</p>')`,
      /\.p shows only \d+ % of its text, and no tooltip has the rest: "Everybody"/,
    ],
    [`style(':root { --dur-9: 0.2s }')`, /not in milliseconds/],
    [`put('html', 'data-motion', 'off')`, /motion is off/],
    [`add('#sidebar', '<button class="odd">&nbsp;</button>')`, /without a name: "\.odd"/],
    [`add('.page', '<p>Worlds: undefined</p>')`, /players should never see: Worlds: undefined/],
    [`add('.page', '<img src="data:image/png;base64,A" width="9" height="9">')`, /1 pictures are missing/],
    [`add('.page', '<p id="content"></p>')`, /used twice/],
    [`add('.page', '<p style="width: 3000px">&nbsp;</p>')`, /sideways: \d+ px wide in/],
    [`add('.page', '<a href="#" aria-label="Ghost"></a>')`, /focused but not seen: Ghost/],
    [`add('.page', '<svg><use href="#i-none"></use></svg>')`, /1 icons without a picture — #i-none/],
    [`put('#sidebar .nav use', 'href', '#i-none')`, /no picture \("#i-none"\)/, /1 icons without a picture/],
    [`style('.play__glyph { transform: translateX(4px) }')`, /off centre by 4,0/],
    [`style('.play__ring--inner { margin-left: 4px }')`, /ring of the play button is off by 2,0/],
    [`style('.play__sub { margin-top: -20px }')`, /small text of the play button begins/],
    [`say('.play__label', 'Start the game right now')`, /doesn't fit: "Start the game right now"/],
    [`style('.storage > :first-child .storage__bar { height: 3px }')`, /bar is too small: \d+x3/],
    [`style('.hero h1 { filter: blur(1px) }')`, /drawn blurred/],
    [
      `style('@keyframes odd { to { opacity: 0.9 } } .hero h1 { animation: odd 1s infinite }')`,
      /never rests/,
    ],
    [`style(':root { --accent-2: var(--accent) !important }')`, /two accents of the look are the same/],
    [`style('#shell { height: 60vh }')`, /ends \d+ px off the window’s bottom/],
    [
      `add('body', '<div class="lid" style="position: fixed; inset: 0; z-index: 99"></div>')`,
      /null.*\.lid/,
      /can't be clicked, because something is above it: .*by \.lid/,
    ],
    [
      `add('.hero__info', '<i class="lid" style="position: absolute; inset: 0"></i>')`,
      /above it: Change version by \.lid, Mods by \.lid, Manage by \.lid$/,
    ],
    [`style('.btn:focus-visible { outline: none }')`, /nothing shows the keyboard focus on .*Clear cache/],
    [`put('.hero__actions .btn', 'tabindex', '2')`, /the Tab key jumps to Change version first/],
    [`style('.page { overflow: hidden !important }')`, /can't be scrolled to its end/],
    [`put('.hero', 'data-busy', 'true')`, /never stops loading \(\.hero/],
    [`say('#sidebar [aria-current="page"] .nav__label', 'Mods')`, /the navigation shows that "Mods" is open/],
    [`style('.panel__blurb { color: var(--pane) }')`, /theme frost, .*blurb hardly differs.*\(1(\.\d)?\)/],
  ],
  mods: [
    [`say('.mods__summary', '12 mods')`, /7 mods are listed, but the summary says 12/],
    [`put('.mod-card', 'data-error', 'true')`, /1 mods can't be read/],
    [`style('.input--search { height: 10px; min-height: 0 }')`, /search field is too small: \d+x10/],
    [`style('[aria-label=Layout] .segmented__glow { margin-left: 6px }')`, /choice in Layout is off by 6,0/],
    [`style('[data-dialog=mod-details] { margin-left: 900px }')`, /details don't fit into the window/],
  ],
  instances: [
    [
      `style('.inst-card__mark { visibility: hidden }')`,
      /the icon of Evenings.* can't be seen/,
      /the icon of Mornings/,
    ],
  ],
  scanner: [
    [`drop('.scan-drop .btn')`, /no button to choose a file/],
    [`put('.scan-drop .btn', 'disabled', '')`, /button to choose a file can't be used/],
    [
      `style('.page .entry, .page .empty { display: none }')`,
      /neither reports nor a note that there are none/,
    ],
  ],
  settings: [
    [`style('.page__inner { width: 400px }')`, /the content takes \d+ px of/],
    [`add('.page-head', '<i class="btn--primary"></i>'.repeat(3))`, /3 buttons in its header/],
  ],
}

/**
 * One launcher and one data folder serve all tests here, so a fault that isn't undone would spoil
 * the tests after it.
 */
const folder = mkdtempSync(join(tmpdir(), 'pelto-faults-'))
let launcher: Launcher

before(async () => {
  // The patterns below contain these names. `Evenings` is the selected one, so the card that can
  // still be chosen is the one reported as "Select Mornings".
  const list = ['Evenings', 'Mornings'].map(name => ({
    id: name.toLowerCase(),
    name,
    version: '1.21.11',
    loader: { type: 'fabric' },
  }))
  // This has to be written before the launcher starts, so that it finds the two instances in its
  // data folder.
  writeFileSync(join(folder, 'instances.json'), JSON.stringify({ list, selected: 'evenings' }))
  launcher = await startLauncher({
    dataDir: folder,
    moves: true,
    settings: { general: { wizardCompleted: true } },
  })
  // The address is resolved here and handed over as an argument, and the module is imported by the
  // callback in the launcher. The patterns for the mods page count on the mods that it seeds.
  const demoMods = import.meta.resolve('#app/program/main-inspect-demo-mods.js')
  await launcher.run(async (_, url) => (await import(url)).seedDemoMods(), demoMods)
})

after(async () => {
  // The launcher is stopped before its folder is removed, so that it can't write there any more.
  // If it never started, just the folder is left to remove.
  await launcher?.stop()
  remove(folder)
})

/**
 * Opens a page and returns once it has its content and has come to rest. Checks made earlier could
 * take a placeholder or a half-finished transition for a fault.
 */
async function open(page: PageId): Promise<void> {
  await launcher.evaluate(openPageScript(page))
  await launcher.waitFor(`!document.querySelector('.page [data-busy="true"], .page .skeleton')`)
  // Times are in milliseconds. An endless animation has an `endTime` of `Infinity`, so the limit
  // leaves it out. Without the limit, a page with a single endless animation would be waited for
  // in vain.
  await launcher.waitFor(
    `!document.getAnimations().some(({ effect }) => effect.getComputedTiming().endTime < 9999)`,
  )
}

/** Everything that can be seen of a page at rest. */
async function look(page: PageId): Promise<string[]> {
  const evaluate = (script: string): Promise<unknown> => launcher.evaluate(script)
  // `readPageScript` and the two probes run one after the other, before the readings in the list
  // below. Each works on the same page, and none may run beside another that could change what it
  // sees.
  const reading = fieldsOf(await evaluate(readPageScript(page)))
  const { problems: moving } = await probeAnimationBlur(evaluate)
  const { problems: accents } = await probeEqualValues(evaluate)
  // The order of this list is part of the result, since `expectOnly` compares by position. Moving
  // an entry means reordering the patterns of faults that are noticed by several judges.
  return [
    ...judgePages({ [page]: reading }).failures,
    ...judgeAudit(page, await evaluate(PAGE_AUDIT)),
    ...judgeContrast(page, 'frost', await evaluate(READ_CONTRAST)),
    ...judgeLayout(await measureLayout(evaluate), 'now'),
    ...moving,
    ...accents,
  ]
}

/**
 * Runs `action` while the page is broken and passes on its result. The script may change the page
 * as it likes, as long as it gives a function that takes the change back.
 */
async function whileBroken<T>(script: string, action: () => Promise<T>): Promise<T> {
  // The braces keep the helpers' constants local to this one evaluation, so the next call can
  // declare them again, with `page` looked up afresh. The brackets collect the ways back in a
  // list, which has to outlive the evaluation and is therefore put on `window`.
  await launcher.evaluate(`{ ${TOOLS}; window.mend = [${script}] }`)
  try {
    // The `await` is needed: without it, `finally` would mend the page as soon as the action had
    // begun, and the action would look at an intact page.
    return await action()
  } finally {
    // This also runs if the action throws, so a failed check doesn't leave the fault to the next
    // test. Undoing in reverse order lets a later change go before the one it was built on.
    await launcher.evaluate('window.mend.reverse().forEach(undo => undo())')
  }
}

/**
 * Expects exactly these problems. The number is compared first, so two problems with one pattern
 * fail even if the pattern fits the first of them. Then each pattern has to match the problem at
 * its own position.
 */
function expectOnly(problems: string[], found: RegExp[], fault: string): void {
  const text = `${fault}\n${problems.join('\n')}`
  // The message holds the fault and the whole list of problems, because a wrong number alone
  // wouldn't tell which one was too many.
  assert.equal(problems.length, found.length, text)
  for (const [place, pattern] of found.entries()) assert.match(problems[place] ?? '', pattern, text)
}

test('each fault of a page at rest is found, and nothing else', async () => {
  for (const [page, faults] of Object.entries(FAULTS) as [PageId, Fault[]][]) {
    await open(page)
    // An intact page must pass first. Otherwise a problem that was there before would be blamed on
    // the first fault.
    assert.deepEqual(await look(page), [])
    // The page isn't opened anew between two faults, so what one of them leaves behind shows up as
    // an extra problem with the next.
    for (const [script, ...found] of faults) {
      expectOnly(await whileBroken(script, () => look(page)), found, script)
    }
    // Shows that the last fault was undone as well, which no later fault in this loop would
    // reveal.
    assert.deepEqual(await look(page), [])
  }
})

test('a page that jumps after it has opened is found', async () => {
  await open('home')
  // Switches the padding on and off, so the content moves by 170 px about three times a second for
  // as long as the fault lasts. The timer looks for the live page each time it runs.
  const jump = `(() => {
    const timer = setInterval(() => {
      const { style } = document.querySelector('${LIVE_PAGE} .page__inner')
      style.paddingTop = style.paddingTop ? '' : '170px'
    }, 300)
    return () => clearInterval(timer)
  })()`
  const jumps = () =>
    whileBroken(jump, async () => {
      // The jumps are read after the probe has finished and then added to its reading, so that the
      // usual page rules judge both together.
      const reading = fieldsOf(await launcher.evaluate(PROBE('home', 0)))
      return judgePages({ home: { ...reading, jumps: await launcher.evaluate(READ_JUMPS) } })
    })
  // Each look breaks and mends the page anew, and the first failure ends the loop. If 20 looks
  // find nothing, `found` is still empty and the match below fails.
  let found = ''
  // A busy computer draws too few frames to see every jump.
  for (let looks = 0; looks < 20 && found === ''; looks += 1) found = (await jumps()).failures.join('\n')
  assert.match(found, /jumps by \d+ px after the page has opened/)
})

test('a control that does nothing is found, and so is a page with none to press', async () => {
  await open('instances')
  const press = async (): Promise<string[]> =>
    judgeClicks('instances', fieldsOf(await launcher.evaluate(pressScript('instances'))))
  assert.deepEqual(await press(), [])
  // Listening on the window in the capture phase, this gets each click before the controls do and
  // stops it there. They look as usual but never hear of it.
  const deaf = `(() => {
    const stop = event => event.stopImmediatePropagation()
    addEventListener('click', stop, true)
    return () => removeEventListener('click', stop, true)
  })()`
  expectOnly(await whileBroken(deaf, press), [/nothing happens after a click on/], deaf)
  // Hidden controls can't be tried, and a page with nothing to press must not pass as one where
  // each press worked.
  const none = `style('.page [data-probe] { display: none }')`
  expectOnly(await whileBroken(none, press), [/no control that can be tried/], none)
})

test('controls that jump, change their place or ignore the pointer are found', async () => {
  await open('home')
  // The checks need a DevTools connection to the page, so they run inside the launcher. The
  // callback gets the addresses of the three modules as arguments and imports them there.
  const hover = (): Promise<string[]> =>
    launcher.run(
      async ({ windows }, [audit, capture, displacement]) => {
        const page = windows.all()[0]?.page
        const connection = page?.inspect()
        await connection?.attach()
        // The order matters: the protocol refuses `CSS.enable` as long as the DOM domain is not
        // enabled.
        await connection?.send('DOM.enable')
        await connection?.send('CSS.enable')
        const { judgeHover } = await import(audit)
        const { captureHoverStates } = await import(capture)
        const { checkHoverDisplacement } = await import(displacement)
        const { problems } = judgeHover(await captureHoverStates(page, connection))
        const moved = await checkHoverDisplacement(page, connection, 'home')
        // `hover` is called twice in this test and attaches a new connection each time, so this
        // one is let go first.
        await connection?.detach()
        return [...problems, ...moved.problems]
      },
      ['hover-audit', 'hover-capture', 'displacement'].map(name =>
        import.meta.resolve(`#app/main/inspect/${name}.js`),
      ) as [string, string, string],
    )
  assert.deepEqual(await hover(), [])
  // The `transition` shorthand replaces the whole list, so with just `background` in it the
  // button's other properties no longer change gradually. That is why its color is expected to
  // jump. The remaining rules change a shadow, a place and a size.
  const faults = `style(\`
    .winbtn--hub { transition: background 1s !important }
    .account-chip:hover { box-shadow: 0 0 40px red !important }
    .hero__actions .btn:first-child:hover { transform: translateX(20px) }
    .hero__actions .btn:nth-child(2):hover { border-width: 3px }
  \`)`
  // There are six patterns for four rules, since one change can be noticed in several ways: the
  // red shadow has a blur that goes from 0 to 40 px and also jumps. Problems from `judgeHover`
  // come before those from the displacement check.
  const found = [
    /notification.*: hovered, its color jumps/i,
    /shadow blurs from 0 to 40px/,
    /its shadow jumps/,
    /moves 20 px right and covers/,
    /changes its size by 4 px/,
    /pushes .* away by 4 px/,
  ]
  expectOnly(await whileBroken(faults, hover), found, faults)
})

/**
 * Tries the controls whose kind matches `wanted`, and judges the results together. The kinds are
 * listed from the page that is open at the moment, so the caller has to open `page` first. The
 * pattern must not have the `g` flag, with which `test` would remember its position and could skip
 * a match.
 */
async function judgeControls(page: PageId, wanted: RegExp, count: number): Promise<string[]> {
  const kinds = await launcher.evaluate(LIST_KINDS)
  const tried: Tried[] = []
  for (const kind of (Array.isArray(kinds) ? kinds : []).filter(kind => wanted.test(kind))) {
    // Opens the page again before each try, so that a control doesn't start from what the one
    // before has opened or changed.
    await launcher.evaluate(openPageScript(page))
    tried.push(fieldsOf(await launcher.evaluate(tryScript(kind))) as unknown as Tried)
  }
  // Without this check, a pattern that matches nothing would give no problems and look like a
  // success. It also fails if the list of kinds isn't an array, as nothing is tried then.
  assert.equal(tried.length, count, String(kinds))
  return judgeTries(page, tried)
}

test('search fields and buttons that nobody answers are found on any page', async () => {
  await open('instances')
  const dead = () => judgeControls('instances', /Search|Edit/, 2)
  assert.deepEqual(await dead(), [])
  // The search field answers to `input` and the button to `click`, so both have to be swallowed to
  // get a problem for each.
  const deaf = `(() => {
    const stop = event => event.stopImmediatePropagation()
    for (const type of ['click', 'input']) addEventListener(type, stop, true)
    return () => { for (const type of ['click', 'input']) removeEventListener(type, stop, true) }
  })()`
  expectOnly(await whileBroken(deaf, dead), [/typing into "Search/, /a click on "Edit/], deaf)

  // Only Escape is held back. The dialog still opens and takes other keys, so the missing way out
  // is the one problem expected.
  const trapped = `(() => {
    const stop = event => event.key === 'Escape' && event.stopImmediatePropagation()
    addEventListener('keydown', stop, true)
    return () => removeEventListener('keydown', stop, true)
  })()`
  expectOnly(await whileBroken(trapped, dead), [/Escape doesn't close what "Edit/], trapped)

  // Cancelling the default action of Tab keeps the focus where it is, so the remaining controls of
  // the dialog can't be reached with the keyboard.
  const short = `(() => {
    const stop = event => event.key === 'Tab' && event.preventDefault()
    addEventListener('keydown', stop)
    return () => removeEventListener('keydown', stop)
  })()`
  expectOnly(await whileBroken(short, dead), [/Tab key doesn't reach everything that "Edit/], short)

  // There are two ways not to fit. A dialog at least 2000 px high is itself too tall, while this
  // one stays at 200 px and its content spills out below it.
  const hanging = '.modal { max-height: 200px } .modal__body { overflow: visible !important }'
  for (const tall of ['.modal { min-height: 2000px }', hanging]) {
    const found = await whileBroken(`style('${tall}')`, dead)
    expectOnly(found, [/what "Edit Evenings" opens doesn't fit/], tall)
  }

  // With `focus` doing nothing, the page can't put the focus back after a try. The real function
  // is kept for the way back, and the `blur` makes sure that nothing has the focus at the start.
  const forgetful = `(() => {
    const { focus } = HTMLElement.prototype
    HTMLElement.prototype.focus = () => {}
    document.activeElement.blur()
    return () => { HTMLElement.prototype.focus = focus }
  })()`
  expectOnly(
    await whileBroken(forgetful, dead),
    [/focus is lost after "Search/, /focus is lost after "Edit/],
    '',
  )

  // Takes the focus away after a click on a swatch inside the dialog. The arrow in the pattern
  // shows that the problem has to be reported for that inner control, not for the button that
  // opened the dialog.
  const dropping = `(() => {
    const drop = ({ target }) => target.closest('.swatch') && document.activeElement.blur()
    addEventListener('click', drop)
    return () => removeEventListener('click', drop)
  })()`
  expectOnly(await whileBroken(dropping, dead), [/focus is lost after "Edit Evenings → \w+"/], dropping)
})

test('a menu item that does nothing is found, and so is one whose dialog has no way out', async () => {
  await open('instances')
  const kinds = (await launcher.evaluate(LIST_KINDS)) as string[]
  const more = kinds.find(kind => kind.includes('More')) ?? ''
  const { dialogs } = fieldsOf(await launcher.evaluate(tryScript(more)))
  // The menu has to offer this entry before it can be tried. The assertion comes first so that a
  // renamed entry fails here, with the list of what was found.
  assert(dialogs.includes('Delete…'), String(dialogs))
  // Inside this test the name hides the imported `remove`. It tries the menu's entry for deleting,
  // and the second argument of `tryScript` chooses that entry.
  const remove = async (): Promise<string[]> =>
    judgeTries('instances', [(await launcher.evaluate(tryScript(more, 'Delete…'))) as Tried])
  assert.deepEqual(await remove(), [])
  // Swallows the click but sends an Escape from the same item, so that the menu may close as it
  // would after a real choice. Closing alone must not count as an effect.
  const deaf = `(() => {
    const onlyClose = event => {
      if (!event.target.closest('.menu__item')) return
      event.stopImmediatePropagation()
      event.target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
    }
    addEventListener('click', onlyClose, true)
    return () => removeEventListener('click', onlyClose, true)
  })()`
  expectOnly(await whileBroken(deaf, remove), [/nothing happens after a click on "More.* → Delete…"/], deaf)
  // Cancels the default action of each key pressed inside a dialog. This affects both Escape and
  // Tab, hence two problems from one listener.
  const closed = `(() => {
    const stop = event => event.target.closest('.modal') && event.preventDefault()
    addEventListener('keydown', stop, true)
    return () => removeEventListener('keydown', stop, true)
  })()`
  expectOnly(
    await whileBroken(closed, remove),
    [
      /Escape doesn't close what "More.* → Delete…"/,
      /Tab key doesn't reach everything that "More.* → Delete…"/,
    ],
    closed,
  )
})

test('cards that ignore keys, choices without effect and switches that forget are found', async () => {
  await open('instances')
  const cards = () => judgeControls('instances', /inst-card,/, 1)
  // No key gets through, though a mouse click would still work. The expected problem names Enter,
  // the key with which the card is tried.
  const deaf = `(() => {
    const stop = event => event.stopImmediatePropagation()
    addEventListener('keydown', stop, true)
    return () => removeEventListener('keydown', stop, true)
  })()`
  expectOnly(await whileBroken(deaf, cards), [/nothing happens after Enter on "Select Mornings"/], deaf)

  await open('mods')
  // The pattern is anchored, so a kind has to match as a whole: two choices with nothing before
  // the comma, and one switch. The count of 3 makes sure that none of them is missing.
  const choices = () => judgeControls('mods', /^(,On|,Off|switch,Demo)$/, 3)
  assert.deepEqual(await choices(), [])
  // The control itself changes, and nothing else.
  const pretending = `(() => {
    const stop = event => {
      const control = event.target.closest('.segmented > button, .switch')
      if (!control) return
      event.stopImmediatePropagation()
      for (const name of ['aria-pressed', 'aria-checked'])
        control.setAttribute(name, String(control.getAttribute(name) !== 'true'))
    }
    addEventListener('click', stop, true)
    return () => removeEventListener('click', stop, true)
  })()`
  // The changed attributes alone must not convince the check. A choice has to change something
  // else on the page, and a switch has to show the same state when the page is opened again.
  expectOnly(
    await whileBroken(pretending, choices),
    [/nothing changes with the choice "Show"/, /shows something else when the page is opened again/],
    pretending,
  )
})

test('a page that loses its place is found, and so is one that never rests or breaks in a narrow window', async () => {
  await open('home')
  const place = async () => judgePlace('home', await launcher.evaluate(placeScript('home')))
  assert.deepEqual(await place(), [])
  // Scrolls back to the top whenever something in the page changes. Setting `scrollTop` changes no
  // nodes or text, so the observer doesn't set itself off again.
  const jumpy = `(() => {
    const observer = new MutationObserver(() => { page.scrollTop = 0 })
    observer.observe(page, { subtree: true, childList: true, characterData: true })
    return () => observer.disconnect()
  })()`
  expectOnly(await whileBroken(jumpy, place), [/\.page loses its place when something changes/], jumpy)

  await open('home')
  const narrow = async () => judgeNarrow('home', fieldsOf(await launcher.evaluate(readNarrowScript('home'))))
  assert.deepEqual(await narrow(), [])
  // The same fault is in the table for the page at rest. Here it has to be found by the rules for
  // a narrow window, which report it in other words.
  const crowded = `style('.hero__meta { margin-top: -34px }')`
  expectOnly(await whileBroken(crowded, narrow), [/overlap.*chip/, /overlap.*facts/], crowded)

  // Measures through a connection that is opened and closed for each call, because `until` may
  // call this several times before the page is quiet.
  const work = async () => {
    const share = await launcher.run(
      async ({ windows }, walk) => {
        const connection = windows.all()[0]?.page.inspect()
        await connection?.attach()
        const { measureWork } = await import(walk)
        const measured: unknown = await measureWork(connection)
        await connection?.detach()
        return measured
      },
      import.meta.resolve('#app/main/inspect/page-walk.js'),
    )
    return judgeWork('home', share)
  }
  // Other programs may keep the page from finishing its work.
  await until(async () => (await work()).length === 0)
  // Each run keeps the page's thread busy for 40 ms, and by then the next one is long due. The
  // thread is thus hardly ever free, but other work, such as the script that clears the timer,
  // still gets a turn between two runs.
  const restless = `(() => {
    const timer = setInterval(() => {
      for (const end = performance.now() + 40; performance.now() < end; );
    }, 1)
    return () => clearInterval(timer)
  })()`
  expectOnly(await whileBroken(restless, work), [/never rests/], restless)
})
