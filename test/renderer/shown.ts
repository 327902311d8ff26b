/**
 * Writes down what players see on a page, and what each of its controls does. The launcher's whole window runs in a
 * browser, with a back end that only gives the replies of a scene.
 *
 * 1. A test file opens one stage and plays a scene for each state of the page that matters:
 *    `test('…', () => stage.plays('pages/home/evening', { page: 'home', state: EVENING, replies: REPLIES }))`.
 * 2. The outline is in `test/renderer/pages/home/evening.txt`, followed by what happens when each control is pressed in
 *    a fresh window: what is sent to the back end, what appears (+) and disappears (-), which page opens, and where the
 *    focus is if it hasn't stayed.
 * 3. Then all controls are pressed once more, one after the other in the same window, as in a long evening. What is
 *    different there from the first time is in `evening-again.txt`. Nothing may be left of a closed dialog, a search or
 *    an old page that the player wouldn't expect.
 * 4. A choice in a dialog only counts once that is confirmed, so that is done, too, and what is sent then is compared.
 * 5. What asks the back end for something is also pressed twice before that has answered. `evening-hurried.txt` says
 *    what comes of it: whether something says that it is busy, why a request was refused, and what an answer does that
 *    comes late, out of turn or for another instance.
 * 6. After a wanted change, `npm test -- --record home` writes these files anew. Read the difference before you commit
 *    it: it is what players will see.
 * 7. Replies: a value, `refused('…')` or `NEVER`. Requests without one get an empty record. Events follow once the page
 *    is open. `evening.ts` has data in which no two things are alike; scenes change parts of it.
 * 8. `press` limits which controls are pressed, `within` which part of the window is shown. Menus that open are pressed
 *    through, and the buttons at the end of dialogs. A long dialog needs a scene of its own to be shown: `first` opens
 *    it, and `within` is `#modalLayer`.
 * 9. `stories` tell what happens one after the other: an answer that is `late(…)`, news from the back end, another
 *    instance. Most mix-ups need two steps.
 *
 * Time stands still unless the stage lets it pass (`held-time.ts`), so nothing depends on speed, zone or date.
 */
import { join } from 'node:path'
import type { BridgeEnvironment } from '#app/preload/bridge.js'
import type { ActivePage } from '#app/renderer/js/app/context.js'
import type { ClientState } from '#app/renderer/js/app/state.js'
import type { EventChannel, Events, RequestChannel, RequestReply } from '#app/shared/channels.js'
import { EVENTS, INVOKE } from '#app/shared/channels.js'
import type { PageId, ShellState } from '#app/shared/records/shell.js'
import type { Partly } from '../partly.js'
import { compareWithRecord, difference } from '../recorded.js'
import { UNDRAWN } from '../undrawn.js'
import { openPage, type TestPage } from './browser.js'
import { NOW } from './evening.js'
import { holdTime } from './held-time.js'
import { type Control, readPage } from './outline.js'

/** The back end refuses the request, and the player reads why. */
export interface Refusal {
  refusal: string
  code: string
}
export const refused = (refusal: string, code = 'E_TEST'): Refusal => ({ refusal, code })
/** The back end is still busy with the request. */
export const NEVER = { never: true } as const

/** The answer takes some seconds. */
export const late = <R>(reply: R): Late<R> => ({ late: reply })
interface Late<R> {
  late: R
}

/** `instances:update redstone` is only for requests with this first argument. */
export type Replies = {
  [C in RequestChannel | `${RequestChannel} ${string}`]?: Reply<
    C extends `${infer Name} ${string}` ? Name : C
  >
} & {
  /** By default, everything can be copied. */
  clipboard?: Refusal
}
type Reply<C> = Answer<C> | Late<Answer<C>> | typeof NEVER
type Answer<C> = (C extends RequestChannel ? Partly<RequestReply<C>> : never) | Refusal
export type PushedEvent = { [C in EventChannel]: [C, Partly<Events[C]>] }[EventChannel]

/**
 * One step of a story: a control that is pressed, by its name or the beginning of that; `Name ← text` for what is typed,
 * without a confirmation if it ends with “…”; a key such as `<Escape>` or `<Ctrl+i>`; an event; what the back end replies from now on;
 * or ms that pass.
 */
export type Deed = string | PushedEvent | Replies | number

export interface Scene {
  page: PageId
  state: ShellState
  replies?: Replies
  events?: readonly PushedEvent[]
  /** The part of the window that is shown and pressed. By default, the page. */
  within?: string
  /** Only controls in these parts are pressed. By default, all of `within`. */
  press?: string
  /** What is typed into a text field of this name, beside a text without a meaning. */
  typed?: Readonly<Record<string, string>>
  /** What is pressed or typed before the scene begins, for example to open a dialog. */
  first?: readonly string[]
  /** Each begins in a fresh window. */
  stories?: Readonly<Record<string, readonly Deed[]>>
}

export interface Stage {
  /** Compares what the scene shows and does with the text file of this name, or writes that. */
  plays(name: string, scene: Scene): Promise<void>
  close(): Promise<void>
}

declare global {
  var peltoBoot: { done?: boolean }
  /** The page's side of the stage. */
  var stage: {
    sent: string[]
    push(channel: string, payload: unknown): void
    /** From now on, the back end gives these replies. */
    answer(replies: Readonly<Record<string, unknown>>): void
    /**
     * From now on, answers wait. Those to what is asked from here on are refused if this says why, or else their texts
     * carry the mark.
     */
    hold(refusal?: string, mark?: string): void
    /** The back end answers what was asked last first, and everything else at once. */
    release(): Promise<void>
    /** Presses a control twice before the back end answers. It tells these states before and after its answers. */
    hurry(options: HurryOptions): Promise<Hurry>
    /** Presses or changes the control, and lets everything happen that follows. */
    act(control: Control, text?: string): Promise<void>
    /** Does one step of a story. */
    live(deed: Deed): Promise<void>
    /**
     * Presses the controls of these names. From now on, `restore` returns to what is visible then, with these messages.
     */
    begin(first: readonly string[], messages: readonly PushedEvent[], within: string): Promise<void>
    /** Returns false if that takes a new window. */
    restore(): Promise<boolean>
    /**
     * Closes what covers the scene, and tells the page its state again. If the player has left the scene, they return,
     * and what was opened first is opened again.
     */
    goOn(): Promise<'as it is' | 'opened again' | 'lost'>
    /** The page, and everything above it. */
    look(): string[]
    /** The number of a control, even if another one has come before it, or -1. */
    find(control: Wanted): Promise<number>
    view(): Promise<View>
  }
}

const FOLDER = join(import.meta.dirname, '../../renderer')
const PAGE = '#pageStack > .page:not([data-state="exiting"])'
const MENU = '#menuLayer'
const DIALOG = '#modalLayer > :nth-last-child(1 of .modal:not([data-leaving]))'
/** What is pressed in a dialog that has no scene of its own. */
const DIALOG_BUTTONS = `${DIALOG} :is(.modal__foot, [role=switch], .check)`
const AS_BEFORE = 'the same as at first'
/** How many menus and dialogs may open one after the other. */
const DEEPEST = 3
/** In lines. Longer dialogs have scenes of their own. */
const LONGEST_DIALOG = 14

export async function openStage(): Promise<Stage> {
  const page = await openPage({ width: 1280, height: 800, timeZone: 'Europe/Helsinki' })
  return { plays: (name, scene) => plays(page, name, scene), close: page.close }
}

async function plays(page: TestPage, name: string, scene: Scene): Promise<void> {
  const file = join(FOLDER, `${name}.txt`)
  const { outline, sent } = await open(page, scene)
  // What the page asks for when it opens is no matter of the parts around it.
  const start = scene.within && !scene.first ? [] : ['AT THE START', ...sent.map(line => `  ${line}`), '']
  const lines = [...outline, '', ...start, 'PRESSED']
  const { pressed, presses, asking, choices } = await pressAll(page, scene)
  const again = presses.length > 0 ? await pressAgain(page, scene, presses) : []
  const hurried = await pressHurriedly(page, scene, asking)
  const confirmed = await confirmAll(page, scene, choices)
  if (confirmed.length > 0) pressed.push('', 'CHANGED, THEN CONFIRMED', ...confirmed)
  lines.push(...pressed, ...(await tellAll(page, scene)))
  compareWithRecord(file, `${lines.join('\n')}\n`)
  compareWithRecord(join(FOLDER, `${name}-again.txt`), again.map(line => `${line}\n`).join(''))
  compareWithRecord(join(FOLDER, `${name}-hurried.txt`), hurried.map(line => `${line}\n`).join(''))
}

/** Opens the launcher's window anew, as the scene says. */
async function open(page: TestPage, scene: Scene): Promise<{ outline: string[]; sent: string[] }> {
  const { state, replies = {}, events = [], first = [] } = scene
  const all = {
    'app:channels': { invoke: Object.keys(INVOKE), events: Object.keys(EVENTS), specs: INVOKE },
    'shell:state': { ...state, shell: { ...state.shell, page: scene.page } },
    'stats:summary': state.stats,
    'net:status': { online: true, checkedAt: NOW, since: NOW, latencyMs: 21 },
    ...replies,
  }
  const script = `${UNDRAWN}(${holdTime})(${NOW});(${readPage})();(${giveHands})();
    (${playBackEnd})(${JSON.stringify(all)})`
  await page.open('/window/index.html', script)
  return page.run(
    async (events, first, within) => {
      const { time, stage, reading } = globalThis
      await time.pass(1000)
      if (!globalThis.peltoBoot.done) throw new Error(`The window did not open: ${stage.sent.join('\n')}`)
      for (const [channel, payload] of events) stage.push(channel, payload)
      await time.pass(1000)
      await stage.begin(
        first,
        events.filter(([channel]) => channel === 'event:toast'),
        within,
      )
      return { outline: reading.outline(within), sent: stage.sent.splice(0) }
    },
    events,
    first,
    scene.within ?? PAGE,
  )
}

/** Presses every control, each time as if it were the first, and follows it into the menus and dialogs that it opens. */
async function pressAll(
  page: TestPage,
  scene: Scene,
): Promise<{ pressed: string[]; presses: Press[]; asking: Asking[]; choices: Choice[] }> {
  const lines: string[] = []
  const presses: Press[] = []
  const choices: Choice[] = []
  /** What is pressed to open each dialog. */
  const ways = new Map<string, readonly Step[]>()
  /** By what they ask for. */
  const asking = new Map<string, Asking>()
  /** Menus and dialogs that were pressed through already. */
  const known = new Set<string>()

  const follow = async (road: readonly Step[], within: string, before: View): Promise<void> => {
    const controls = await page.run(
      within => reading.controls(within).map(({ name, action }) => ({ name, action })),
      within,
    )
    const steps = controls.flatMap(({ name, action }, index): Step[] => {
      const text = action === 'change' && scene.typed?.[name]
      return text
        ? [
            { within, index },
            { within, index, text },
          ]
        : [{ within, index }]
    })
    for (const step of steps) {
      if (!(await page.run(() => stage.restore()))) await open(page, scene)
      for (const step of road) await page.run(press, step)
      const { line, name, card, action, sent, view } = await page.run(press, step)
      const { done, news } = effect(before, view, sent)
      if (road.length === 0) presses.push({ ...step, line, name, card, action, done, news, view })
      const asked = sent.map(request => /^[\w-]+:\w+/.exec(request)?.[0]).filter(Boolean)
      const kind = `${action} ${road.length > 0} ${asked.join()}`
      if (asked.length > 0 && !asking.has(kind) && placeOf(view) === placeOf(before))
        asking.set(kind, { ...step, line, name, card, action, done, news, view, road, before })
      const title = news.find(change => /^\+ (dialog|menu)/.test(change))
      const dialog = dialogIn(view)
      const isSame = dialog === dialogIn(before)
      if (dialog && !isSame) ways.set(dialog, [...road, step])
      if (dialog && isSame && !title && news.length > 0 && asked.length === 0)
        choices.push({ line, road: [...road, step], way: ways.get(dialog) ?? [] })
      // The menus of two cards look the same, but mustn't do the same.
      const content = [title === '+ menu' && card, ...news].join('\n')
      const isKnown = title !== undefined && known.has(content)
      const isLong = title !== '+ menu' && news.length > LONGEST_DIALOG
      const told = title && (isKnown || isLong) ? [`${title} …`] : news
      const indent = '  '.repeat(road.length + 1)
      lines.push(indent + line, ...[...done, ...told].map(text => `${indent}    ${text}`))
      known.add(content)
      const opened = title && (title === '+ menu' ? MENU : DIALOG_BUTTONS)
      if (opened && !isKnown && road.length < DEEPEST) await follow([...road, step], opened, view)
    }
  }
  await follow([], scene.press ?? scene.within ?? PAGE, await page.run(() => stage.view()))
  return { pressed: lines, presses, asking: [...asking.values()], choices }
}

/** The dialog on top. */
const dialogIn = ({ layers }: View) => layers.findLast(line => line.startsWith('dialog'))

/** A change that only counts once its dialog is confirmed. */
interface Choice {
  line: string
  road: readonly Step[]
  /** Opens the dialog. */
  way: readonly Step[]
}

/** Confirms the dialog after each choice in it, and tells what that changes in the requests to the back end. */
async function confirmAll(page: TestPage, scene: Scene, choices: readonly Choice[]): Promise<string[]> {
  const confirm = async (road: readonly Step[]): Promise<string[]> => {
    if (!(await page.run(() => stage.restore()))) await open(page, scene)
    for (const step of road) await page.run(press, step)
    const within = `${DIALOG} .modal__foot`
    const index = (await page.run(within => reading.controls(within).length, within)) - 1
    if (index < 0) return []
    const { sent } = await page.run(press, { within, index })
    return sent.filter(isRequest).flatMap(request => request.split(/(?<=[{,])(?=")/))
  }
  const usual = new Map<readonly Step[], string[]>()
  const lines: string[] = []
  for (const { line, road, way } of choices) {
    const before = usual.get(way) ?? (await confirm(way))
    usual.set(way, before)
    const changes = difference(before, await confirm(road))
    const news = changes.filter(text => text.startsWith('+ ')).map(text => text.slice(2))
    if (changes.length > 0) lines.push(`  ${line}: ${news.join('') || 'nothing is sent'}`)
  }
  return lines
}

const isRequest = (line: string) => /^[\w-]+:\w+/.test(line)

/** A control that may have moved. */
type Wanted = Step & Pick<Control, 'name' | 'card' | 'action'>

/** A press of a control, and what it did in a fresh window. */
interface Press extends Wanted {
  line: string
  done: readonly string[]
  news: readonly string[]
  view: View
}

/** A press that asks the back end for something. */
interface Asking extends Press {
  road: readonly Step[]
  before: View
}

const REFUSAL = 'The disk is tired.'
const LONGEST_REQUEST = 120
const MOST_CHANGES = 8
const MARK = '†'
/** What is typed into text fields, and what is typed there next. */
const EARLIER = 'Kettu 7'
const LATER = 'Susi 8'

/**
 * Presses each twice before the back end has answered. First, what was asked at the first press is refused after
 * everything else has been answered: it doesn't count any more if the second press asked for something else, and if that
 * press was ignored, the player has to learn why nothing has changed. Then both are answered, but another instance was
 * selected meanwhile, and texts of the first answer are marked.
 */
async function pressHurriedly(page: TestPage, scene: Scene, asking: readonly Asking[]): Promise<string[]> {
  const lines: string[] = []
  const { mods, instances } = scene.state
  const { selectedId } = instances
  const others = instances.list.filter(({ id }) => id !== selectedId)
  const selected = [others[0]?.id, selectedId].map(id => ({
    instances: { selectedId: id ?? null },
    mods: { ...mods, instanceId: id ?? undefined },
  }))
  for (const press of asking) {
    const hurry = async (refusal: string, states: readonly PushedEvent[1][]) => {
      if (!(await page.run(() => stage.restore()))) await open(page, scene)
      const { road, within, index, text, name, card, action } = press
      const steps = { road, wanted: { within, index, text, name, card, action } }
      const seen = await page.run(options => stage.hurry(options), {
        ...steps,
        refusal,
        states,
        later: LATER,
        mark: MARK,
      })
      return outcome(press, seen)
    }
    const [refused = '', ...details] = await hurry(REFUSAL, [])
    const [answered = '', ...others] = await hurry('', selected)
    lines.push(`  ${press.line}: ${refused}`, ...details)
    const news = others.filter(text => !details.includes(text))
    if (!answered.endsWith('done') || news.length > 0) lines.push(`    answered late: ${answered}`, ...news)
  }
  return lines
}

/** What has come of two presses, in a word or two, and what differs from the usual result or from before. */
function outcome(press: Asking, { waiting, again, errors, view }: Hurry): string[] {
  const { reasons, shown } = withoutReasons(view)
  // The second press takes its time, and types another text.
  const isAlone = !again.some(isRequest)
  const comparable = (line: string) =>
    (isAlone ? line.replaceAll(MARK, '') : line)
      .replaceAll(LATER, EARLIER)
      .replace(/\b\d+:\d\d(:\d\d)?\b/g, 'some time')
  const [asUsual = [], asBefore = []] = [press.view, press.before].map(({ lines, layers }) => {
    const known = [...lines, ...withoutMenus(layers)]
    return withoutParts(changesIn(known.map(comparable), shown.map(comparable)))
  })
  const isDone = asUsual.length <= asBefore.length
  const isBusy = [...waiting.lines, ...waiting.layers].some(line => line.includes(' busy'))
  const result = [isBusy && 'busy', isDone && 'done', ...reasons].filter(Boolean).join(', ')
  const changes = isDone ? asUsual : asBefore
  const details = [
    ...again.map(request => `again: ${request.slice(0, LONGEST_REQUEST)}`),
    ...errors,
    ...changes.slice(0, MOST_CHANGES),
    ...(changes.length > MOST_CHANGES ? ['and more'] : []),
  ]
  return [result || 'nothing', ...details.map(text => `      ${text}`)]
}

/** Menus close when something in them is pressed. */
const withoutMenus = (layers: readonly string[]) =>
  blocksOf(layers)
    .filter(([first]) => first !== 'menu')
    .flat()

/** Takes the messages of the refusal out of what is visible. */
function withoutReasons({ lines, layers }: View): { reasons: string[]; shown: string[] } {
  const reasons: string[] = []
  const shown = blocksOf([...lines, ...withoutMenus(layers)]).flatMap(block => {
    const text = block.join(' ')
    if (!text.includes(REFUSAL)) return block
    const title = /^\[error\].*?\(Error\) (.*?)[ |]*The disk is tired\./.exec(text)?.[1]
    reasons.push(title ? `“${title.trim()}”` : 'says why')
    if (title !== undefined) return []
    return block.map(line => line.replace(/[ |]*The disk is tired\./, '')).filter(line => line.trim() !== '')
  })
  return { reasons, shown }
}

/** Lines with those that belong to them. */
function blocksOf(lines: readonly string[]): string[][] {
  const blocks: string[][] = []
  for (const line of lines) {
    if (line.startsWith(' ') && blocks.length > 0) blocks.at(-1)?.push(line)
    else blocks.push([line])
  }
  return blocks
}

/**
 * Presses the controls once more, one after the other in the same window, and tells what is different after all that
 * has happened there. In between, the back end tells its state again, and the player closes what has opened. What is
 * typed comes first, and what closes or leaves the scene, last.
 */
async function pressAgain(page: TestPage, scene: Scene, presses: readonly Press[]): Promise<string[]> {
  const lines: string[] = []
  const order = ({ line, done, news }: Press) => {
    if ([...done, ...news].some(text => /^(→|- (dialog|menu))/.test(text))) return 3
    return line.startsWith('change ') ? 1 : 2
  }
  let opening: readonly string[] | null = null
  const refresh = async () => {
    if (!(await page.run(() => stage.restore()))) await open(page, scene)
    opening = await page.run(() => stage.look())
  }
  await refresh()
  for (const first of presses.toSorted((a, b) => order(a) - order(b))) {
    const { within, index: place, text, name, card, action } = first
    const find = () => page.run(control => stage.find(control), { within, index: place, name, card, action })
    let index = await find()
    if (index < 0) {
      lines.push(`  “${name}” is gone`)
      await refresh()
      index = await find()
    }
    const before = await page.run(() => stage.view())
    const { line, sent, view } = await page.run(press, { within, index, text })
    const changes = otherwise(first, { ...effect(before, view, sent), view })
    const way = await page.run(() => stage.goOn())
    if (way === 'lost') {
      changes.push('can’t be opened again')
      await refresh()
    } else if (way === 'opened again') {
      const now = await page.run(() => stage.look())
      changes.push(...changesIn(opening ?? [], now).map(text => `opened again: ${text}`))
      opening = now
    } else {
      const later = await page.run(() => stage.view())
      if (placeOf(later) === placeOf(view))
        changes.push(...changesIn(view.lines, later.lines).map(text => `later: ${text}`))
    }
    const [only = '', ...others] = changes
    if (only === AS_BEFORE && others.length === 0) lines.push(`  ${line}: ${AS_BEFORE}`)
    else if (changes.length > 0) lines.push(`  ${line}`, ...changes.map(text => `      ${text}`))
  }
  return lines
}

type Result = Pick<Press, 'done' | 'news' | 'view'>

/** How the result of a press differs from that of the first time, in the parts of the window that it changes. */
function otherwise(first: Result, now: Result): string[] {
  const done = difference(first.done, now.done).map(line => line.replace(/^\+ /, '').replace(/^- /, 'not: '))
  if (first.news.join('\n') === now.news.join('\n')) return done
  const touched = new Set([...first.news, ...now.news].map(line => line.slice(2)))
  const shown = ({ view }: Result) => [...new Set([...view.lines, ...view.layers])]
  const news = changesIn(shown(first), shown(now)).filter(line => touched.has(line.slice(2)))
  return [...done, ...(news.length > 0 ? withoutParts(news) : [AS_BEFORE])]
}

async function tellAll(page: TestPage, scene: Scene): Promise<string[]> {
  const lines: string[] = []
  for (const [title, deeds] of Object.entries(scene.stories ?? {})) {
    await open(page, scene)
    lines.push('', title.toUpperCase())
    let before = await page.run(() => stage.view())
    /** Pages as they were when the player left them. */
    const known = new Map<string, View>()
    for (const deed of deeds) {
      const { sent, view } = await page.run(async deed => {
        stage.sent.splice(0)
        await stage.live(deed)
        return { sent: stage.sent.splice(0), view: await stage.view() }
      }, deed)
      known.set(placeOf(before), before)
      const { done, news } = effect(before, view, sent, known.get(placeOf(view)))
      lines.push(`  ${nameOf(deed)}`, ...[...done, ...news].map(text => `      ${text}`))
      before = view
    }
  }
  return lines
}

function nameOf(deed: Deed): string {
  if (typeof deed === 'string') return deed
  if (typeof deed === 'number') return `${deed} ms later`
  return Array.isArray(deed) ? deed[0] : `from now on, another answer to ${Object.keys(deed).join(', ')}`
}

const placeOf = ({ page, params }: View) => `${page} ${params}`.trim()

/**
 * What was sent, and what has changed on the screen. What another page shows and asks for is its own matter, unless the
 * player knows it from `earlier`.
 */
function effect(before: View, view: View, sent: readonly string[], earlier?: View) {
  const isOther = view.page !== before.page
  const leaves = sent.findIndex(request => request.startsWith('shell:setPage'))
  const done = isOther && !earlier ? sent.slice(0, leaves) : [...sent]
  if (placeOf(view) !== placeOf(before)) done.push(`→ ${placeOf(view)}`)
  const { lines } = earlier ?? (placeOf(view) === placeOf(before) ? before : view)
  if (placeOf(view) === placeOf(before) && view.focus !== before.focus && view.focus) done.push(view.focus)
  // A search that has led somewhere else is over.
  const isElsewhere = !isOther && placeOf(view) !== placeOf(before)
  const typed = before.lines.filter(
    line => isElsewhere && line.includes('text field') && line.includes('= “'),
  )
  done.push(...typed.filter(line => view.lines.includes(line)).map(line => `still there: ${line.trim()}`))
  const changes = changesIn([...lines, ...before.layers], [...view.lines, ...view.layers])
  return { done, news: withoutParts(changes) }
}

/** Only what appears with the focus says so. */
function changesIn(before: readonly string[], after: readonly string[]): string[] {
  const plain = (line: string) => line.replace(' has the focus', '')
  const known = new Set(before.map(plain))
  const now = after.map(line => (known.has(plain(line)) ? plain(line) : line))
  return difference(before.map(plain), now)
}

/** What is gone is gone with all its parts, and nobody expects a menu to stay. */
function withoutParts(changes: readonly string[]): string[] {
  let gone: string | null = null
  return changes.filter(line => {
    const [indent = ''] = /^[-+] +/.exec(line) ?? []
    if (gone !== null && line.startsWith(`${gone} `)) return false
    gone = /^- +(dialog|menu|card)/.test(line) ? indent : null
    return !/^- +menu/.test(line)
  })
}

interface Step {
  within: string
  index: number
  text?: string
}

interface HurryOptions {
  /** What is pressed before. */
  road: readonly Step[]
  wanted: Wanted
  /** What is typed the second time. */
  later: string
  /** Of what the first press asks for. */
  refusal: string
  /** Of the answers to the first press. */
  mark: string
  /** What the back end tells the page before its answers and after them. */
  states: readonly PushedEvent[1][]
}

/** Two presses before the first answer. */
interface Hurry {
  waiting: View
  /** What the second press has asked for. */
  again: string[]
  /** What the browser has complained about since. */
  errors: string[]
  view: View
}

/** What is visible. */
interface View {
  page: string
  /** What the page was opened with. */
  params: string
  /** Its outline. */
  lines: string[]
  /** Everything that may cover the page. */
  layers: string[]
  /** Where on the page the focus is, if it has neither stayed nor returned to what was pressed before. */
  focus: string
}

/** Runs in the page. Presses one control. */
async function press({
  within,
  index,
  text,
}: Step): Promise<Pick<Control, 'line' | 'name' | 'card' | 'action'> & { sent: string[]; view: View }> {
  const control = reading.controls(within)[index]
  if (!control) throw new Error(`There is no control ${index} in ${within}`)
  stage.sent.splice(0)
  // The control may be gone afterwards, or say something else.
  const { line, name, card, action } = control
  await stage.act(control, text)
  return {
    line: text ? `${line} ← ${text}` : line,
    name,
    card,
    action,
    sent: stage.sent.splice(0),
    view: await stage.view(),
  }
}

/** Runs in the page before its own scripts. */
function playBackEnd(replies: Readonly<Record<string, unknown>>): void {
  const LATE = 4000 // ms
  let known = replies
  /** What the requests wait for that came last, if they do. */
  let patience: { refusal: string; mark: string; end: Promise<void>; finish: () => void } | null = null
  const waiting: { finish: () => void }[] = []
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const sent: string[] = []
  const on = (channel: string, listener: (payload: unknown) => void) => {
    const all = listeners.get(channel) ?? new Set()
    listeners.set(channel, all.add(listener))
    return () => void all.delete(listener)
  }
  const env: BridgeEnvironment = {
    platform: 'linux',
    arch: 'x64',
    shellVersion: '1.0.0',
    engineVersion: '156.0.1',
    runtimeVersion: '20.20.2',
    ready: true,
  }
  const LONGEST_TEXT = 1000
  const withoutEnd = (_: string, value: unknown) =>
    typeof value === 'string' && value.length > LONGEST_TEXT
      ? `${value.slice(0, 20)}… (${value.length} characters)`
      : value
  /** Only what players read: names and sentences begin with a capital letter, but ids and codes don't. */
  const marked = (value: unknown, mark: string): unknown => {
    if (typeof value === 'string') return /^[A-Z].*[a-z]/.test(value) ? value + mark : value
    if (Array.isArray(value)) return value.map(part => marked(part, mark))
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, marked(part, mark)]))
  }
  const invoke = async (channel: string, ...args: unknown[]) => {
    while (args.length > 0 && args.at(-1) === undefined) args.pop()
    sent.push([channel, ...args.map(arg => JSON.stringify(arg, withoutEnd) ?? 'nothing')].join(' '))
    let reply: unknown = structuredClone(known[`${channel} ${args[0]}`] ?? known[channel] ?? {})
    if (patience) {
      const { refusal, mark, end } = patience
      await end
      if (refusal) throw Object.assign(new Error(refusal), { code: 'E_TEST' })
      if (mark) reply = marked(reply, mark)
    }
    if (typeof reply !== 'object' || reply === null) return reply
    if ('late' in reply) {
      await new Promise(resolve => setTimeout(resolve, LATE))
      reply = reply.late
      if (typeof reply !== 'object' || reply === null) return reply
    }
    if ('never' in reply) return new Promise(() => {})
    if ('refusal' in reply) throw Object.assign(new Error(String(reply.refusal)), reply)
    return reply
  }
  Object.assign(globalThis, {
    pelto: { invoke, on, once: on, offAll: () => {}, getPathForFile: () => null, env, version: 1 },
    stage: {
      ...globalThis.stage,
      sent,
      push: (channel: string, payload: unknown) => {
        for (const listener of listeners.get(channel) ?? []) listener(payload)
      },
      answer(replies: Readonly<Record<string, unknown>>) {
        known = { ...known, ...replies }
      },
      hold(refusal = '', mark = '') {
        let finish = () => {}
        const end = new Promise<void>(resolve => {
          finish = resolve
        })
        patience = { refusal, mark, end, finish }
        waiting.unshift(patience)
      },
      async release() {
        patience = null
        for (const { finish } of waiting.splice(0)) {
          finish()
          await time.pass(100)
        }
      },
    },
    // The background only asks it for the name of the graphics card.
    Worker: class {
      onmessage = (_: unknown) => {}
      constructor() {
        setTimeout(() => this.onmessage({ data: 'A graphics card' }))
      }
      terminate() {}
    },
  })
  Object.assign(OscillatorNode.prototype, { start: () => sent.push('a note sounds'), stop() {} })
  navigator.clipboard.writeText = async text => {
    if (known.clipboard) throw new Error('The clipboard is locked')
    sent.push(`copies “${text}”`)
  }
  // Nothing moves, so that a page rests as soon as it has answered.
  const still = new CSSStyleSheet()
  still.replaceSync('*, ::before, ::after { animation: none !important; transition: none !important }')
  document.adoptedStyleSheets.push(still)
  const { getContext } = HTMLCanvasElement.prototype
  Object.assign(HTMLCanvasElement.prototype, {
    getContext(this: HTMLCanvasElement, ...kind: unknown[]) {
      return this.id === 'ambientParticles' ? null : Reflect.apply(getContext, this, kind)
    },
  })
  const matches = matchMedia.bind(globalThis)
  globalThis.matchMedia = query => matches(query.includes('prefers-reduced-motion') ? 'all' : query)
  const addListener = EventTarget.prototype.addEventListener
  EventTarget.prototype.addEventListener = function (type: string, ...rest: [never, never]) {
    if (type === 'contextmenu' && this instanceof Element) reading.hasMenu(this)
    addListener.call(this, type, ...rest)
  }
  const { error } = console
  console.error = (...parts) => {
    sent.push(`! ${parts.map(String).join(' ')}`)
    error(...parts)
  }
  addEventListener('error', ({ message }) => sent.push(`! ${message}`))
  addEventListener('unhandledrejection', ({ reason }) => sent.push(`! ${reason}`))
}

/** Runs in the page before its own scripts. */
function giveHands(): void {
  const PAGE = '#pageStack > .page:not([data-state="exiting"])'
  const LAYERS = '#menuLayer, #modalLayer, #paletteLayer, .wizard'
  const ANSWER_TIME = 900 // ms: all that answers a click has happened, and no message has gone yet
  const UPDATE_TIME = 100 // ms
  const UNFINISHED = '…'
  const address: string = '/window/page.js'
  const launcher = (): Promise<typeof import('#app/renderer/js/main.js')> => import(address)
  /** The page before the first controls are pressed. */
  let rest: {
    outline: string
    state: ClientState
    page: Pick<ActivePage, 'id' | 'params'>
    time: number
  } | null = null
  let first: readonly string[] = []
  let messages: readonly PushedEvent[] = []
  let start = { outline: '', state: '' }

  const look = () => reading.outline(`${PAGE}, ${LAYERS}, #toasts`).join('\n')
  const key = (target: EventTarget, name: string) => {
    const key = name.replace('Ctrl+', '')
    const event = { key, code: key, ctrlKey: key !== name, bubbles: true, cancelable: true }
    for (const type of ['keydown', 'keyup']) target.dispatchEvent(new KeyboardEvent(type, event))
  }
  /** What text fields said before the player typed. */
  const typed = new Map<HTMLInputElement | HTMLTextAreaElement, string>()
  const change = (element: HTMLInputElement | HTMLTextAreaElement, text?: string) => {
    if (!typed.has(element)) typed.set(element, element.value)
    if (text !== undefined) element.value = text.replace(UNFINISHED, '')
    else if (element instanceof HTMLInputElement && element.type === 'range') {
      const before = element.value
      element.stepUp()
      if (element.value === before) element.stepDown()
    } else element.value = element.type === 'color' ? '#123456' : element.type === 'number' ? '7' : 'Kettu 7'
    element.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const leaveFocus = () => document.activeElement instanceof HTMLElement && document.activeElement.blur()
  /** What was pressed since the page was at rest. Some of it may have been drawn anew. */
  let pressed: Pick<Control, 'element' | 'name'>[] = []
  /** Part of the window that is neither the page nor above it, if the scene is about one. */
  let beside = ''
  const placeOfFocus = () => {
    const focused = document.activeElement
    if (!focused || focused === document.body) return pressed.length > 0 ? 'nothing has the focus' : ''
    const control = reading.controls('body').find(({ element }) => element === focused)
    const isKnown = pressed.some(({ element, name }) => element === focused || name === control?.name)
    if (isKnown || focused.matches('.page')) return ''
    return `the focus is on “${control?.name ?? focused.textContent.trim().slice(0, 40)}”`
  }
  const act = async ({ element, action, name }: Control, text?: string) => {
    pressed.push({ element, name })
    const point = (type: string) =>
      element.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, pointerType: 'mouse' }))
    point('pointerdown')
    // As a mouse does. Outside of all controls, the page gets it.
    element
      .closest<HTMLElement>('button, a[href], input, textarea, [tabindex]')
      ?.focus({ preventScroll: true })
    point('pointerup')
    if (action === 'right-click') {
      element.dispatchEvent(
        new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: 99, clientY: 99 }),
      )
    } else if (
      action === 'change' &&
      (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)
    ) {
      change(element, text)
      await time.pass(ANSWER_TIME)
      if (!text?.endsWith(UNFINISHED)) {
        element.dispatchEvent(new Event('change', { bubbles: true }))
        key(element, 'Enter')
      }
    } else if (element instanceof HTMLElement) element.click()
    await time.pass(ANSWER_TIME)
  }
  /** Returns false if there is no such control. */
  const use = async (deed: string) => {
    const [wanted = '', text] = deed.split(' ← ')
    const controls = reading.controls('body')
    const control =
      controls.findLast(({ name }) => name === wanted) ??
      controls.findLast(({ name }) => name.startsWith(wanted))
    if (control) await act(control, text)
    return control !== undefined
  }
  /** What a screen reader was told last. */
  const spoken = () => document.querySelector('#spoken > p')
  const live = async (deed: Deed) => {
    const before = spoken()
    await follow(deed)
    const news = spoken()
    if (news && news !== before) globalThis.stage.sent.push(`says “${news.textContent}”`)
  }
  const follow = async (deed: Deed) => {
    if (typeof deed === 'number') await time.pass(deed)
    else if (Array.isArray(deed)) {
      const [channel, payload] = deed
      globalThis.stage.push(channel, payload)
      await time.pass(ANSWER_TIME)
    } else if (typeof deed === 'object') globalThis.stage.answer(deed)
    else if (deed.startsWith('<')) {
      key(document.activeElement ?? document, deed.slice(1, -1))
      await time.pass(ANSWER_TIME)
    } else if (!(await use(deed))) throw new Error(`There is no “${deed}”`)
  }
  /** Returns the name of the first control that isn't there. */
  const pressFirst = async () => {
    pressed = []
    for (const name of first) {
      globalThis.stage.sent.splice(0)
      if (!(await use(name))) return name
    }
    leaveFocus()
    return null
  }
  const placeOf = (router: typeof import('#app/renderer/js/app/router.js')) => {
    const { id = '', params = {} } = router.current() ?? {}
    return `${id} ${JSON.stringify(params)}`
  }
  /** All menus and dialogs that are open. */
  const layers = () => reading.outline(LAYERS).filter(line => /^(dialog|menu)/.test(line))
  /** Those that belong to the scene. */
  let open: string[] = []
  /** The scene's page. */
  let place = ''
  /** Closes them all, and the messages. */
  const closeAll = async () => {
    for (let tries = 0; tries < 4 && reading.controls(LAYERS).length > 0; tries += 1) {
      key(document, 'Escape')
      await time.pass(300)
    }
    for (const button of document.querySelectorAll<HTMLElement>('.toast__close')) button.click()
    for (const [channel, payload] of messages) globalThis.stage.push(channel, payload)
    await time.pass(messages.length > 0 ? 1000 : 0)
  }
  const stage = {
    act,
    live,
    async begin(names: readonly string[], toasts: readonly PushedEvent[], within: string) {
      const part = document.querySelector(within)
      beside = part && !part.closest(`${PAGE}, #toasts, ${LAYERS}`) ? within : ''
      const { store, router } = await launcher()
      leaveFocus()
      const { id, params } = router.current() ?? { id: 'home', params: {} }
      rest = { outline: look(), state: store.state, page: { id, params }, time: time.now() }
      first = names
      messages = toasts
      const missing = await pressFirst()
      if (missing !== null) throw new Error(`There is no “${missing}”`)
      start = { outline: look(), state: JSON.stringify(store.state) }
      open = layers()
      place = placeOf(router)
    },
    async find({ within, index, name, card, action }: Wanted) {
      const search = () => {
        const controls = reading.controls(within)
        const isIt = (control?: Control) =>
          control?.name === name && control.card === card && control.action === action
        return isIt(controls[index]) ? index : controls.findIndex(isIt)
      }
      if (search() >= 0) return search()
      // What the player has typed may hide it.
      for (const [element, text] of typed) {
        if (!element.isConnected || search() >= 0) continue
        element.value = text
        element.dispatchEvent(new Event('input', { bubbles: true }))
        await time.pass(ANSWER_TIME)
      }
      return search()
    },
    async goOn() {
      const { store, router } = await launcher()
      if (!rest) return 'lost'
      time.turnBack(rest.time)
      for (let tries = 0; tries < 2 && layers().length > open.length; tries += 1) {
        key(document, 'Escape')
        await time.pass(300)
      }
      const hasLeft = placeOf(router) !== place
      const isClosed = layers().join() !== open.join()
      if (hasLeft || isClosed || messages.length > 0) await closeAll()
      else for (const button of document.querySelectorAll<HTMLElement>('.toast__close')) button.click()
      const { settings, instances, accounts, stats } = store.state
      globalThis.stage.push('event:state', structuredClone({ settings, instances, accounts, stats }))
      await time.pass(UPDATE_TIME)
      if (hasLeft) {
        await router.go(rest.page.id, rest.page.params, { keepScroll: false })
        await time.pass(ANSWER_TIME)
      }
      leaveFocus()
      if (first.length === 0 || (!hasLeft && layers().join() === open.join())) return 'as it is'
      const missing = await pressFirst()
      return missing === null && layers().join() === open.join() ? 'opened again' : 'lost'
    },
    async hurry({ road, wanted, later, refusal, mark, states: [during, after] }: HurryOptions) {
      const { hold, release, push, sent, view } = globalThis.stage
      const press = async ({ within, index, text }: Step) => {
        const control = reading.controls(within)[index]
        if (control) await act(control, text)
      }
      for (const step of road) await press(step)
      const below = layers().length
      const begin = time.now()
      hold(refusal, mark)
      await press(wanted)
      const waiting = await view()
      sent.splice(0)
      hold()
      // A player can't press what is covered now.
      if (layers().length <= below) {
        const text = wanted.action === 'change' ? later : wanted.text
        await press({ within: wanted.within, index: await stage.find(wanted), text })
      }
      const again = sent.splice(0)
      if (during) push('event:state', during)
      await release()
      if (after) push('event:state', after)
      await time.pass(UPDATE_TIME)
      time.turnBack(begin)
      await time.pass(ANSWER_TIME)
      const errors = sent.splice(0).filter(line => line.startsWith('!'))
      return { waiting, again, errors, view: await view() }
    },
    look: () => look().split('\n'),
    async restore() {
      const { store, router } = await launcher()
      await closeAll()
      if (!rest) return false
      pressed = []
      const { state, page, outline, time: before } = rest
      const isAtRest = () => {
        leaveFocus()
        return store.state === state && look() === outline
      }
      let isBack = isAtRest()
      if (!isBack) {
        time.turnBack(before - UPDATE_TIME)
        store.replace(state)
        await time.pass(UPDATE_TIME)
        isBack = isAtRest()
      }
      if (!isBack) {
        time.turnBack(before - ANSWER_TIME)
        await router.go(page.id, page.params, { keepScroll: false })
        store.replace(state)
        await time.pass(ANSWER_TIME)
        isBack = isAtRest()
      }
      if (!isBack || first.length === 0) return isBack
      if ((await pressFirst()) !== null) return false
      return look() === start.outline && JSON.stringify(store.state) === start.state
    },
    async view() {
      const { router } = await launcher()
      const { id = '', params = {} } = router.current() ?? {}
      const focus = placeOfFocus()
      const withoutFocus = (line: string) => line.replace(' has the focus', '')
      return {
        page: id,
        params: Object.keys(params).length > 0 ? JSON.stringify(params) : '',
        lines: reading.outline(PAGE).map(withoutFocus),
        layers: [
          ...reading.outline(`#toasts, ${LAYERS}`).map(line => (focus ? line : withoutFocus(line))),
          ...(beside ? reading.outline(beside).map(withoutFocus) : []),
        ],
        focus: document.activeElement?.closest(LAYERS) ? '' : focus,
      }
    },
  }
  Object.assign(globalThis, { stage })
}
