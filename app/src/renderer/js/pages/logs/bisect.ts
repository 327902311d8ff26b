/*
 * Draws the panel that leads the player through the search for a broken mod, and sends the answers
 * to the back end. The run is kept in `state.bisect`, which the logs page shares. Starting,
 * answering, cancelling and closing all go through `take`, which stores the run from the reply and
 * redraws. An active run shows the round, its mods and the buttons to play and answer; a finished
 * one shows the outcome and what can be done about it. Which mods are on in a round is decided by
 * the back end.
 */
import type { BisectModRef, BisectReply, BisectStatus } from '../../../../shared/records/bisect.js'
import type { PageContext } from '../../app/context.js'
import { selectInstance } from '../../app/instances.js'
import { attempt, instance as instanceOf } from '../../app/state.js'
import { button, chip, chips, panel, progress } from '../../components/widgets/index.js'
import { type Child, el, formatCount, keepPlace, setChildren } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import { speak } from '../../core/speak.js'
import type { LogsPageState } from './state.js'

export interface BisectPanel {
  readonly node: HTMLElement
  /**
   * Nothing here listens to the store or to `state`, so the owner has to call this when the run or
   * the running game changes.
   */
  renderBisect(): void
  startBisect(): Promise<void>
}

/**
 * Chips per group. The rest are only counted.
 */
const SHOWN_CHIPS = 12

/** Guides the player through the search for the broken mod. Each round is one run of the game. */
export function bisectPanel(state: LogsPageState, { api, go, store, ui }: PageContext): BisectPanel {
  // True from an answer until its reply, so that one round can't be answered twice.
  let isReporting = false
  /** The player has switched the server mods off, after the search suspected them. */
  let areServerModsOff = false
  const node = el('div', { class: 'bisect' })

  // The last news spoken. The panel is redrawn more often than there is something new to hear.
  let told = ''

  function renderBisect(): void {
    const run = state.bisect
    // Has to be read before the redraw, which takes the focused button out of the document.
    const hadFocus = node.contains(document.activeElement)
    keepPlace(node, () => setChildren(node, run && panelOf(run)))
    // A closed panel has nothing left to focus, so the page takes over and the keyboard keeps its
    // place.
    if (hadFocus && !run) node.closest<HTMLElement>('.page')?.focus({ preventScroll: true })
    const news = run ? newsOf(run) : ''
    if (news !== told) speak(news)
    // Becomes empty when the run is gone, so a later search that opens with the same words is
    // announced again.
    told = news
  }

  function panelOf(run: BisectStatus): HTMLElement {
    return panel({
      tight: true,
      title: 'Find the broken mod',
      blurb: run.active
        ? 'Play each round until the game crashes, or until you’re sure it won’t. Use a new world, or a copy of the one in which it crashes: your own would lose blocks and items from mods that are off.'
        : 'The search is over.',
      body: [
        el('h3', { text: run.active ? roundTitle(run) : outcomeTitle(run) }),
        run.note && el('p', { class: 'bisect__note', text: run.note }),
        run.suspectsServerMods &&
          el('p', {
            text: areServerModsOff
              ? 'The server mods are off now. Play again: if the game runs, one of them was the cause.'
              : 'Switch them off and play again: if the game runs, one of them was the cause.',
          }),
        ...(run.active ? steps(run) : []),
        run.active ? roundButtons(run) : endButtons(run),
      ],
    })
  }

  function steps({ round, maxRounds, roundsLeft, tested, suspect }: BisectStatus): Child[] {
    const launches = formatCount(roundsLeft, 'launch', 'launches')
    // Round 2 of 8 gives 0.25. The lower limit of 1 avoids a division by zero.
    return [
      progress({ value: round / Math.max(1, maxRounds) }),
      el('p', { class: 'job__detail', text: `Round ${round} of ${maxRounds} · up to ${launches} left` }),
      el('div', { class: tested.length > 0 && 'halves' }, [
        tested.length > 0 && chipGroup(`On in this round (${tested.length})`, tested, 'accent'),
        suspect.length > 0 && chipGroup(`Suspects (${suspect.length})`, suspect),
      ]),
    ]
  }

  function roundButtons(run: BisectStatus): HTMLElement {
    // An answer counts only for a round that has been played.
    const isLocked = !run.played || isReporting
    const start = button({
      label: 'Start this round',
      icon: 'play',
      tone: 'primary',
      busy: true,
      disabled: store.state.play.running,
      onClick: () => launch(run),
    })
    return el('div', { class: 'row' }, [
      start,
      el('hr'),
      el('span', { class: 'row__label', text: 'How did it go?' }),
      button({ label: 'It crashed', disabled: isLocked, onClick: () => reportBisect(true) }),
      button({ label: 'It worked', disabled: isLocked, onClick: () => reportBisect(false) }),
      el('span', { class: 'spacer' }),
      button({ label: 'Cancel', tone: 'quiet', onClick: cancelBisect }),
    ])
  }

  function endButtons(run: BisectStatus): HTMLElement {
    return el('div', { class: 'row' }, [
      run.outcome === 'culprit' &&
        button({ label: 'Open mods', icon: 'package', tone: 'primary', onClick: () => openMods(run) }),
      run.suspectsServerMods &&
        !areServerModsOff &&
        button({ label: 'Switch off the server mods', tone: 'primary', busy: true, onClick: serverModsOff }),
      el('span', { class: 'spacer' }),
      button({ label: 'Done', tone: 'quiet', busy: true, onClick: clearBisect }),
    ])
  }

  // The run knows only the id of its instance. If that instance no longer exists, nothing happens.
  async function launch({ instanceId }: BisectStatus): Promise<void> {
    const instance = instanceOf(instanceId)
    if (instance) await ui.togglePlay({ instance, searchRound: true })
  }

  /** The player may have selected another instance meanwhile. */
  async function openMods({ instanceId }: BisectStatus): Promise<void> {
    const instance = instanceOf(instanceId)
    // The mods page shows the selected instance, so it is opened only if selecting worked.
    if (instance && (await selectInstance(instance))) await go('mods')
  }

  async function serverModsOff(): Promise<void> {
    const { ok } = await attempt(api.brand.setEnabled({ enabled: false }), {
      title: 'Couldn’t switch the server mods off',
    })
    // On success the button goes and the text changes. After a failure the button stays, to try
    // again.
    areServerModsOff = ok
    renderBisect()
  }

  async function startBisect(): Promise<void> {
    // A leftover from an earlier search would hide the button when this one suspects the server
    // mods.
    areServerModsOff = false
    await take(api.mods.bisectStart({}), 'Couldn’t start the search')
    node.scrollIntoView({ block: 'nearest' })
    // Works only after `take` has drawn the panel. If the start failed and there is no run, the
    // panel is empty and the focus stays where it was.
    node.querySelector('button')?.focus()
  }

  async function reportBisect(crashed: boolean): Promise<void> {
    isReporting = true
    // Draws the locked buttons before the request goes out.
    renderBisect()
    await take(api.mods.bisectReport({ crashed }), 'Couldn’t save your answer')
    isReporting = false
    // Needed in both cases: the redraw in `take` still sees `isReporting` as true, and after a
    // failure `take` doesn't redraw at all.
    renderBisect()
  }

  async function cancelBisect(): Promise<void> {
    await modal.confirm({
      name: 'cancel-bisect',
      title: 'Stop searching?',
      message: 'All your mods are switched back on, even the one that crashes.',
      confirmLabel: 'Stop searching',
      cancelLabel: 'Keep searching',
      // Runs only if the player confirms. Otherwise the run stays as it is.
      onConfirm: async () => {
        await take(api.mods.bisectCancel(), 'Couldn’t stop the search')
      },
    })
  }

  async function clearBisect(): Promise<void> {
    await take(api.mods.bisectClear(), 'Couldn’t close the result')
  }

  // After a failure the old run and its panel stay, and `title` says what went wrong. If a
  // successful reply has no run, the redraw empties the panel.
  async function take(request: Promise<BisectReply>, title: string): Promise<void> {
    const reply = await attempt(request, { title })
    if (!reply.ok) return
    state.bisect = reply.value.run
    renderBisect()
  }

  return { node, renderBisect, startBisect }
}

/**
 * In the "confirm" phase the first suspect is looked up among the tested mods by file. With
 * "a.jar" suspected and on in this round, the question is whether it crashes alone; with it off,
 * whether the game crashes without it.
 */
function roundTitle({ phase, suspect, tested }: BisectStatus): string {
  if (phase === 'bare') return 'First without any of your mods'
  if (phase === 'confirm') {
    const isOn = tested.some(({ file }) => file === suspect[0]?.file)
    return isOn ? 'One left. Does it crash alone?' : 'Does it also crash without the last one?'
  }
  return `${suspect.length} mods are still suspected`
}

/** What the player has to hear when a round or the search has ended. */
function newsOf(run: BisectStatus): string {
  // Once the round has been played, the question replaces the round's title, which the player has
  // already heard.
  if (run.active && run.played) return 'How did this round go?'
  return run.active ? `Round ${run.round} of ${run.maxRounds}: ${roundTitle(run)}` : outcomeTitle(run)
}

/**
 * A culprit without a label becomes "one of your mods", and an outcome not listed here gets the
 * general sentence at the end.
 */
function outcomeTitle({ outcome, culprit, suspectsServerMods }: BisectStatus): string {
  switch (outcome) {
    case 'culprit':
      return `It is ${culprit?.label || 'one of your mods'}`
    case 'not-mods':
      return suspectsServerMods ? 'It may be one of the server mods' : 'Your mods aren’t to blame'
    case 'combination':
      return 'No single mod is to blame'
    case 'error':
      return 'The search couldn’t continue'
    case 'cancelled':
      return 'You stopped the search'
    default:
      return 'The search has ended'
  }
}

function chipGroup(title: string, mods: readonly BisectModRef[], tone = ''): HTMLElement {
  // With 15 mods this is 3, so 12 chips and "+3 more" appear. With 12 or fewer it is zero or
  // negative, and there is no extra chip.
  const more = mods.length - SHOWN_CHIPS
  return el('div', { class: 'half' }, [
    el('h4', { text: title }),
    chips([
      ...mods.slice(0, SHOWN_CHIPS).map(({ label }) => chip(label, tone)),
      ...(more > 0 ? [chip(`+${more} more`)] : []),
    ]),
  ])
}
