/*
 * Mounts widgets in a real page and checks what a player or a screen reader gets from them.
 * Callbacks given to page.run execute inside that page, so they import the widgets there and hand
 * back texts and lists instead of elements. What a widget reports goes into the page's global
 * list, which the tests read back through reports(). All tests share one page, and only the stage
 * and that list are emptied before each of them.
 */
import assert from 'node:assert/strict'
import { after, before, beforeEach, test } from 'node:test'
import type { BridgeApi } from '#app/renderer/js/core/ipc.js'
import { openPage, startOverlays, type TestPage } from '../browser.js'

let page: TestPage

declare global {
  /** Events of a test's widgets, recorded inside the page. */
  var reported: unknown[]
}

before(async () => {
  page = await openPage()
  await startOverlays(page)
})

after(() => page.close())

beforeEach(() =>
  page.run(() => {
    globalThis.reported = []
    document.getElementById('stage')?.replaceChildren()
  }),
)

const reports = () => page.run(() => globalThis.reported)
/**
 * The selector and the name travel as arguments because the callback runs in the page, where
 * variables of the test don't exist. Without a matching element there is no value, so the
 * comparison fails instead of the lookup.
 */
const attribute = (selector: string, name: string) =>
  page.run((wanted, key) => document.querySelector(wanted)?.getAttribute(key), selector, name)

test('a list can be used with the keyboard alone, and only a new choice is reported', async () => {
  await page.run(async () => {
    const { dropdown, settingRow } = await import('#app/renderer/js/components/widgets/index.js')
    const control = dropdown({
      value: 2,
      options: [
        { value: '1', label: 'Name' },
        { value: '2', label: 'Recently played' },
      ],
      onChange: value => globalThis.reported.push(value),
    })
    document.getElementById('stage')?.append(settingRow({ title: 'Order', control }))
    control.focus()
  })
  const shown = () => page.run(() => document.activeElement?.textContent)
  // Opens the list with Enter and expects the last key to close it. Without the checks on both
  // sides, keys that never reached an open list would look like a choice that changed nothing.
  const choose = async (...keys: string[]) => {
    await page.press('Enter')
    await page.drawn()
    assert.equal(await attribute('.select', 'aria-expanded'), 'true')
    for (const key of keys) await page.press(key)
    assert.equal(await attribute('.select', 'aria-expanded'), 'false')
  }
  // Whoever only looks at the choices leaves the current one as it is.
  await choose('Enter')
  assert.deepEqual([await shown(), await reports()], ['Recently played', []])
  // Tab goes back to the beginning.
  await choose('Tab', 'ArrowUp', 'ArrowDown', 'Enter')
  // From the second of two options, Tab wraps to the first, ArrowUp wraps to the second and
  // ArrowDown wraps to the first again, so Enter picks 'Name' with the value '1'. Stopping at the
  // ends would have picked the second.
  assert.deepEqual([await shown(), await reports()], ['Name', ['1']])
})

test('screen readers read a control with the texts around it', async () => {
  const words = await page.run(async () => {
    const { field, settingRow, textField, toggle } = await import(
      '#app/renderer/js/components/widgets/index.js'
    )
    const name = textField()
    const sound = toggle()
    document
      .getElementById('stage')
      ?.append(
        field({ label: 'Name', hint: 'Up to 40 letters.', error: 'Taken already.', control: name }),
        settingRow({ title: 'Sound', hint: 'Plays when a badge is earned.', control: sound }),
      )
    // These properties refer to elements directly instead of through ids. They are turned into
    // texts here because elements can't leave the page. Their order counts: the hint comes before
    // the error.
    return [name, sound].map(control =>
      [control.ariaLabelledByElements, control.ariaDescribedByElements].map(elements =>
        elements?.map(element => element.textContent),
      ),
    )
  })
  assert.deepEqual(words, [
    [['Name'], ['Up to 40 letters.', 'Taken already.']],
    [['Sound'], ['Plays when a badge is earned.']],
  ])
})

test('a slider that the player is moving keeps its value while older ones arrive', async () => {
  await page.run(async () => {
    const { el, slider } = await import('#app/renderer/js/components/widgets/index.js')
    const control = slider({
      max: 10,
      value: 2,
      format: value => `${value} GB`,
      onInput: value => {
        // Replies to earlier movements arrive at the worst moment.
        control.setValue(2)
        globalThis.reported.push(value)
      },
    })
    const outside = () => control.setValue(7)
    const button = el('button', { id: 'outside', text: 'Elsewhere', onClick: outside })
    document.getElementById('stage')?.append(el('div', { style: { width: '300px' } }, control), button)
  })
  const reading = () =>
    page.run(() => [
      document.querySelector<HTMLInputElement>('.range')?.value,
      document.querySelector('.range-value')?.textContent,
      document.querySelector<HTMLElement>('.range')?.style.getPropertyValue('--pct'),
    ])
  await page.point('.range', 'press')
  // The press lands in the middle of a range up to 10, which gives 5 and a share of 5 / 10 =
  // 0.5000. The setValue(2) inside onInput has run by now and must not show while the pointer is
  // down.
  assert.deepEqual(await reading(), ['5', '5 GB', '0.5000'])
  await page.point('.range-value', 'release')
  assert.deepEqual(await reading(), ['10', '10 GB', '1.0000'])
  await page.point('#outside', 'click')
  // After the release, a value from outside counts again: 7 / 10 = 0.7000. It must not pass
  // through onInput.
  assert.deepEqual(await reading(), ['7', '7 GB', '0.7000'])
  assert.deepEqual(await reports(), [5, 10], 'only changes by the player are reported')
})

test('the highlight of a segmented control is under the chosen segment as soon as it is visible', async () => {
  await page.run(async () => {
    const { segmented } = await import('#app/renderer/js/components/widgets/index.js')
    const options = ['Mods', 'Browse', 'Updates'].map(label => ({ value: label, label }))
    const control = segmented({
      value: 'Browse',
      options,
      onChange: value => globalThis.reported.push(value),
    })
    const stage = document.getElementById('stage')
    // A hidden element has no size or position to measure, so the control has to place its
    // highlight later, when it appears.
    if (stage) stage.hidden = true
    stage?.append(control)
  })
  await page.drawn()
  /** The distance between the highlight and its segment on either side, in pixels. */
  const distance = () =>
    page.run(() => {
      const glow = document.querySelector<HTMLElement>('.segmented__glow')
      const segment = document.querySelector('.segmented [aria-pressed="true"]')
      if (!glow || !segment || glow.style.opacity !== '1') return null
      const [at, wanted] = [glow.getBoundingClientRect(), segment.getBoundingClientRect()]
      // The larger difference counts, so a highlight with the right start but the wrong width is
      // noticed too: edges at 100 and 180 against 100 and 190 give 10.
      return Math.max(Math.abs(at.left - wanted.left), Math.abs(at.right - wanted.right))
    })
  assert.equal(await distance(), null)
  await page.run(() => document.getElementById('stage')?.removeAttribute('hidden'))
  await page.drawn()
  assert.ok(Number(await distance()) < 1)
  await page.clickButton('Updates')
  // During the slide, the highlight would be measured between two segments. The finished promise
  // of a cancelled animation rejects, and allSettled keeps that from ending the wait with an
  // error.
  await page.run(() => Promise.allSettled(document.getAnimations().map(animation => animation.finished)))
  assert.ok(Number(await distance()) < 1)
  assert.deepEqual(await reports(), ['Updates'])
})

test('a busy button ignores further clicks and keys, and works again after a failure', async () => {
  await page.run(async () => {
    const { button } = await import('#app/renderer/js/components/widgets/index.js')
    const control = button({
      label: 'Check',
      busy: true,
      onClick: async () => {
        globalThis.reported.push('run')
        // This promise never resolves. The run stays open until the test dispatches check-failed,
        // which rejects it and removes the listener.
        await new Promise((_, fail) => document.addEventListener('check-failed', fail, { once: true }))
      },
    })
    document.getElementById('stage')?.append(control)
    window.addEventListener('unhandledrejection', event => event.preventDefault(), { once: true })
    control.focus()
  })
  await page.press('Enter')
  await page.press('Enter')
  assert.deepEqual([await attribute('.btn', 'data-busy'), await reports()], ['true', ['run']])
  await page.run(() => document.dispatchEvent(new Event('check-failed')))
  assert.equal(await attribute('.btn', 'data-busy'), 'false')
  await page.press('Enter')
  assert.deepEqual(await reports(), ['run', 'run'])
})

test('a switch reacts immediately and ends in the last state that was accepted', async () => {
  const states = await page.run(async () => {
    const { toggle } = await import('#app/renderer/js/components/widgets/index.js')
    const answers: ((ok: boolean) => void)[] = []
    const control = toggle({
      onChange: () =>
        new Promise<void>((done, fail) => {
          answers.push(ok => (ok ? done() : fail(new Error('No'))))
        }),
    })
    const isOn = () => control.getAttribute('aria-checked')
    const seen: unknown[] = []
    const run = async (...results: boolean[]) => {
      answers.length = 0
      for (const _ of results) {
        control.click()
        seen.push(isOn())
      }
      for (const [index, ok] of results.entries()) answers[index]?.(ok)
      // A timer fires after the pending promise reactions, so the switch has dealt with the
      // answers when its state is read.
      await new Promise(done => setTimeout(done))
      seen.push(isOn())
    }
    await run(false)
    await run(true)
    // Switched off and on again, and both requests are refused, so it is still on.
    await run(false, false)
    return seen
  })
  // The refused first run gives on, then off. The accepted second run gives on both times. In the
  // third, two clicks give off and on, and after both refusals the switch is on, the last accepted
  // state, not the off before the second click.
  assert.deepEqual(states, ['true', 'false', 'true', 'true', 'false', 'true', 'true'])
})

test('missing pictures are replaced by initials or the launcher’s logo', async () => {
  const result = await page.run(async () => {
    const { avatar, instanceMark } = await import('#app/renderer/js/components/widgets/index.js')
    const stage = document.getElementById('stage')
    stage?.append(
      avatar({ name: 'tuiskula', avatar: '/no-face.png' }),
      instanceMark({ icon: '/no-picture.png' }, 'small'),
    )
    // The listeners are added in the same turn as the images, before an error event can be
    // dispatched, so no failure is missed and the wait can't hang.
    const failed = Array.from(stage?.querySelectorAll('img') ?? [], image => {
      return new Promise(done => image.addEventListener('error', done))
    })
    await Promise.all(failed)
    // The avatar's image has been replaced by the first two letters in capitals, so the first img
    // left in the stage belongs to the instance mark.
    return [stage?.querySelector('.avatar')?.innerHTML, stage?.querySelector('img')?.className]
  })
  assert.deepEqual(result, ['<span class="avatar__fallback">TU</span>', 'logo-mark small'])
})

test('figures stay within their bounds, and zero looks different from unknown', async () => {
  const result = await page.run(async () => {
    const { kv, progress, sparkline, statusLine, storageRow } = await import(
      '#app/renderer/js/components/widgets/index.js'
    )
    // Shares are held between 0 and 1: 1.7 gives 100% and -0.2 gives 0%. A text that isn't a
    // number also gives 0%.
    const widths = [1.7, -0.2, 'half', 0.5].map(value => {
      const bar = progress({ label: 'Installing' })
      bar.setValue(value)
      return bar.querySelector<HTMLElement>('.progress__bar')?.style.width
    })
    // Heights are relative to the largest value, so 5 of 10 gives 50%. A zero still gets 3%, which
    // keeps its bar visible.
    const heights = Array.from(sparkline([0, 5, 10]).children, bar => bar.getAttribute('style'))
    const full = storageRow({ bytes: 50, total: 0 }).querySelector('.storage__bar span')
    return {
      widths,
      heights,
      full: full?.getAttribute('style'),
      facts: kv([
        ['Crashes', 0],
        ['Java', null],
      ]).textContent,
      line: statusLine(['Online', null, '', { text: 'wss', data: true }]).textContent,
    }
  })
  assert.deepEqual(result, {
    widths: ['100%', '0%', '0%', '50%'],
    heights: ['height: 3%;', 'height: 50%;', 'height: 100%;'],
    full: 'width: 100%;',
    facts: 'Crashes0Java—',
    line: 'Online·wss',
  })
})

test('settings that the back end refuses return to its values, with one message', async () => {
  const result = await page.run(async () => {
    const state = await import('#app/renderer/js/app/state.js')
    const appearance = { theme: 'frost' } as const
    const { partly } = await import('../../partly.js')
    const api = partly<BridgeApi>({
      settings: { patch: () => Promise.reject(new Error('Only admins may change this.')) },
      shell: { state: async () => ({ settings: { appearance } }) },
    })
    state.bindApi(api)
    // The promise is kept and awaited later, so that the next line can read the new value before
    // the refusal arrives.
    const written = state.setSetting('appearance.theme', 'dusk', { immediate: true })
    const shown = state.settings('appearance.theme')
    const reply = await written
    const messages = Array.from(document.querySelectorAll('.toast__message'), node => node.textContent)
    return { shown, reply, after: state.settings('appearance.theme'), messages }
  })
  // The refused write resolves to null instead of rejecting, and the theme returns from 'dusk' to
  // 'frost', the value in the answer of shell.state.
  assert.deepEqual(result, {
    shown: 'dusk',
    reply: null,
    after: 'frost',
    messages: ['Only admins may change this.'],
  })
})
