/** The first steps: six short ones, from an empty launcher to a game that is ready to start. */
import type { Context } from '../../app/context.js'
import { activeAccount, getApi, patch, playInstance, store } from '../../app/state.js'
import { el, esc, setText, uniqueId } from '../../core/dom.js'
import * as toast from '../../core/toast.js'
import { button, launcherMark, setLabel } from '../widgets/index.js'
import { accountStep } from './account.js'
import { memoryStep } from './memory.js'
import { state, step } from './parts.js'
import { summaryStep } from './summary.js'
import { themeStep } from './theme.js'
import { versionStep } from './version.js'
import { welcomeStep } from './welcome.js'

interface WizardStep {
  id: string
  /** Shown in the small line above the title. */
  label: string
  title: string
  blurb: string
  /** Instead of `blurb`, for somebody who has played already. */
  blurbAgain?: string
  /**
   * Runs after the previous step's links are cleared, so it may set `step.gate` and `step.leave`.
   * Input that must outlast a visit belongs in `state` or the settings, as going back builds the
   * step again.
   */
  build: () => HTMLElement
}

/**
 * The order here is the order on screen, and `state.index` counts in it. `open` finds its starting
 * point by the ids `welcome` and `gameVersion`; renaming one only here would give index -1, for
 * which `render` shows nothing.
 */
const STEPS: readonly WizardStep[] = [
  {
    id: 'welcome',
    label: 'Welcome',
    title: 'Welcome to the field',
    blurb: 'A few short steps and you can play. Everything here can be changed later.',
    blurbAgain: 'A few short steps. What you don’t change stays as it is.',
    build: welcomeStep,
  },
  {
    id: 'account',
    label: 'Account',
    title: 'Sign in',
    blurb: 'Servers know you by your account. You can also look around first.',
    build: accountStep,
  },
  {
    id: 'gameVersion',
    label: 'Game version',
    title: 'Choose a game version',
    blurb: 'Not sure? Pick the newest release. Nothing downloads until you press Play.',
    blurbAgain: 'Not sure? Keep the one that you have.',
    build: versionStep,
  },
  {
    id: 'memory',
    label: 'Memory',
    title: 'How much memory?',
    blurb: 'More mods need more of it. Too much slows the rest of your computer down.',
    build: memoryStep,
  },
  {
    id: 'theme',
    label: 'Look',
    title: 'Choose your look',
    blurb: 'It changes right away, so try a few.',
    build: themeStep,
  },
  {
    id: 'review',
    label: 'Summary',
    title: 'Ready to play',
    blurb: 'This is what you chose.',
    build: summaryStep,
  },
]

const LEAVE_TIME = 200 // ms
/** Everything behind the steps. Only the buttons of the window itself still work. */
const BEHIND = '#shell, .assistant, .titlebar__lead, .omni, .winbtn--hub'

/** Opens the steps when the launcher starts for the first time. Returns false if they weren't needed. */
export async function maybeRun(context: Context): Promise<boolean> {
  if (store.get('shell.firstRun') !== true) return false
  await open(context)
  return true
}

/** Settles when the player has finished or skipped the steps. Everything chosen until then is kept. */
export function open(_context?: Context): Promise<{ completed: boolean }> {
  return new Promise(resolve => {
    const bars = STEPS.map(() => el('span'))
    const position = el('div', { class: 'eyebrow' })
    const title = el('h2')
    const blurb = el('p')
    const headId = uniqueId('step')
    let body: HTMLElement = el('div')
    const skip = button({ label: 'Skip setup', tone: 'ghost', onClick: () => finish(false) })
    skip.dataset.act = 'skip-wizard'
    const back = button({ label: 'Back', onClick: () => goTo(state.index - 1) })
    const next = button({ label: 'Continue', tone: 'primary', busy: true, onClick: goOn })
    const overlay = el(
      'div',
      {
        class: 'wizard',
        role: 'dialog',
        'aria-modal': 'true',
        'aria-label': 'Set up PeltoLauncher',
        'aria-describedby': headId,
        dataset: { wizard: true },
      },
      el('div', { class: 'wizard__card' }, [
        el('div', { class: 'wizard__steps', 'aria-hidden': 'true' }, bars),
        launcherMark('logo-mark--night wizard__mark'),
        // The focus stays on “Continue”, so each step is read out from here.
        el('header', { class: 'wizard__head', id: headId, role: 'status' }, [position, title, blurb]),
        body,
        el('div', { class: 'wizard__foot' }, [skip, el('span', { class: 'spacer' }), back, next]),
      ]),
    )
    // Collected once, so that `finish` frees the same elements that were made inert at the start.
    const behind = [...document.querySelectorAll<HTMLElement>(BEHIND)]
    const lastLabel = store.get('shell.firstRun') === true ? 'Start playing' : 'Done'
    // Set by the first `finish`; from then on neither `goTo` nor a second `finish` does anything.
    let closing = false

    function render(): void {
      const shown = STEPS[state.index]
      if (!shown) return
      for (const [index, bar] of bars.entries()) bar.dataset.done = String(index <= state.index)
      setText(position, `Step ${state.index + 1} of ${STEPS.length} · ${shown.label}`)
      setText(title, shown.title)
      setText(blurb, (state.before && shown.blurbAgain) || shown.blurb)
      // Has to come before `build`: afterwards it would wipe the gate and the leave function that
      // the new step has just set.
      leaveStep()
      const built = shown.build()
      body.replaceWith(built)
      body = built
      back.disabled = state.index === 0
      setLabel(next, state.index === STEPS.length - 1 ? lastLabel : 'Continue')
      next.focus()
    }

    async function goOn(): Promise<void> {
      // The gate may take a while, for example to save a version. If the player goes back
      // meanwhile, or an earlier press has already moved on, the index differs from `from` and
      // this press does nothing.
      const from = state.index
      const mayLeave = await Promise.resolve(step.gate?.()).catch(() => false)
      // Only an explicit false, or a gate that rejects, holds the player here; a step without a
      // gate gives undefined and passes.
      if (mayLeave !== false && state.index === from) await goTo(from + 1)
    }

    async function goTo(index: number): Promise<void> {
      if (closing) return
      if (index >= STEPS.length) return finish(true)
      state.index = Math.max(0, index)
      render()
    }

    async function finish(completed: boolean): Promise<void> {
      if (closing) return
      // Set before the wait below, or a second click during it would run all of this twice.
      closing = true
      // If this fails, the steps appear again at the next start.
      await getApi()
        ?.app.completeWizard()
        .catch(() => {})
      patch({ shell: { firstRun: false } })
      leaveStep()
      // An inert element can't take the focus, so this comes before `focus()`.
      for (const part of behind) part.inert = false
      const next = document.querySelector('.play__button') ?? document.querySelector('.page')
      if (next instanceof HTMLElement) next.focus({ preventScroll: true })
      overlay.dataset.leaving = 'true'
      setTimeout(() => overlay.remove(), LEAVE_TIME)
      if (!completed) toast.info('Setup skipped', whatRemains())
      resolve({ completed })
    }

    // A player who was interrupted after signing in continues from there.
    const isResumed = store.get('shell.firstRun') === true && activeAccount() !== null
    // Gives 2 for a resumed setup and 0 otherwise. `state` belongs to the module and outlives the
    // dialog, so each opening sets all three of its fields again.
    state.index = STEPS.findIndex(({ id }) => id === (isResumed ? 'gameVersion' : 'welcome'))
    state.before = playInstance()?.version || null
    state.version = state.before
    // Lets a step hand the focus over without knowing the button; the sign-in step does so once an
    // account is in.
    step.goOn = () => next.focus()
    for (const part of behind) part.inert = true
    // Added before `render`, whose last line focuses “Continue”: a button outside the document
    // can't take the focus.
    document.body.append(overlay)
    render()
  })
}

/**
 * Names the change only if the instance had a version before and has another now: going from 1.20
 * to 1.21 mentions both, while an unchanged or first version gets the general hint.
 */
function whatRemains(): string {
  const { name, version } = playInstance() ?? {}
  if (name && version && state.before && version !== state.before)
    return `${esc(name)} has ${esc(version)} now, no longer ${esc(state.before)}.`
  return 'If anything is missing, the launcher asks when you press Play.'
}

/**
 * Runs the step's own clean-up, then forgets it. `render` and `finish` both come through here, so
 * clearing `leave` keeps it from running twice, and clearing `gate` keeps an old step from holding
 * back the next one.
 */
function leaveStep(): void {
  step.leave?.()
  step.leave = null
  step.gate = null
}
