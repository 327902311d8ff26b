/*
 * Assembles the log page around one shared state object and decides whether it shows a file or the
 * running game. Handlers change the state first and then ask the panels to render, since the
 * panels read it and aren't told what has changed. Opening a file and starting the live view
 * exclude each other: one sets `active`, the other clears it and sets `live`. Replies can arrive
 * late or out of order, so numbered requests decide which of them still count.
 */
import { LIMITS } from '../../../../shared/limits.js'
import type { BisectStatus } from '../../../../shared/records/bisect.js'
import type { LogAnalysis, LogFileInfo } from '../../../../shared/records/logs.js'
import type { PageContext, PageView } from '../../app/context.js'
import * as logbus from '../../app/logbus.js'
import { attempt } from '../../app/state.js'
import {
  button,
  iconButton,
  pageHead,
  searchField,
  segmented,
  toggle,
} from '../../components/widgets/index.js'
import { el, formatCount } from '../../core/dom.js'
import { analysisPanel } from './analysis.js'
import { bisectPanel } from './bisect.js'
import { fileList } from './files.js'
import { lineView } from './lines.js'
import { isOfGame } from './names.js'
import { initialState, type LineFilter, MAX_RENDERED } from './state.js'

export { esc, field } from '../../components/widgets/index.js'
export { MAX_RENDERED } from './state.js'

export function mount(root: HTMLElement, context: PageContext): PageView {
  const { api, params, store, toast } = context
  const state = initialState(store.state.bisect)
  /** Number of the latest file request. Replies to earlier ones are ignored. */
  let request = 0
  /** The same for the list of files. */
  let listing = 0
  // The instance that the files and the analysis on the page belong to. showOtherInstance()
  // compares against it to tell a real change from a repeated notice.
  let instanceId = store.state.instances.selectedId

  const lines = lineView(state)
  const files = fileList(state, { isPlaying, refresh: loadFiles, openFile: chooseFile, startLiveView })
  const bisect = bisectPanel(state, context)
  const analysis = analysisPanel(state, context, {
    startBisect: bisect.startBisect,
    showLog,
    // An analysis may bring up the log it is about, but not over a file that the player picked or
    // over the live view. It calls openFile() and not chooseFile(), so `isChosen` stays false and
    // a later analysis may switch the file again.
    openLog({ file }) {
      if (file && !state.isChosen && !state.live && file !== state.active) void openFile(file)
    },
  })
  root.append(
    pageHead({
      eyebrow: 'Behind the scenes',
      title: 'Logs',
      blurb: 'What the game writes while it runs, and why it stopped.',
    }),
    renderToolbar(),
    bisect.node,
    analysis.node,
    el('div', { class: 'logs__body' }, [files.node, lines.node]),
  )
  analysis.renderAnalysis()
  bisect.renderBisect()
  void loadFiles()
  api.mods.bisect({}).then(
    ({ run }) => followSearch(run),
    () => {},
  )

  const stops = [
    logbus.on(() => {
      // Before a file is open, the page shows new lines too, even if the live view wasn't started.
      // While a file is open, they are left to the bus.
      if (state.live || state.active === null) lines.showLive()
    }),
    store.subscribe('play.running', followGame),
    store.subscribe('settings.minecraft.showGameLog', followGame),
    store.subscribe('instances.selectedId', showOtherInstance),
    store.subscribe('bisect', () => followSearch(store.state.bisect)),
  ]
  if (params.analyse) {
    // Clear the parameters now, so that rebuilding the page doesn't ask again.
    context.router.setParams('logs', {}, { replace: true })
    void analysis.runAnalysis(typeof params.file === 'string' ? params.file : undefined)
  }
  // This runs before the reply to loadFiles() above can arrive. With `live` already set, that
  // reply fills the list but doesn't open the newest file over the live view.
  if (isPlaying() && showsGameLog()) startLiveView()

  return {
    destroy() {
      for (const stop of stops) stop()
      lines.destroy()
      // The player may have opened a file since, so the page may no longer show what the game writes.
      api.logs.liveStop().catch(() => {})
    },
  }

  function renderToolbar(): HTMLElement {
    const label = el('span', { class: 'row__label', text: 'Follow' })
    const filter = segmented<LineFilter>({
      label: 'Show lines',
      value: state.filter,
      options: [
        { value: 'all', label: 'All' },
        { value: 'errors', label: 'Errors' },
        { value: 'warnings', label: 'Warnings' },
        { value: 'other', label: 'Other' },
      ],
      onChange: changeFilter,
    })
    const following = toggle({
      label: 'Follow',
      value: state.following,
      onChange: on => {
        state.following = on
        if (on) lines.scrollToEnd()
      },
    })
    following.dataset.probe = 'click'
    const search = searchField({
      placeholder: 'Search lines…',
      onInput: text => {
        state.query = text
        lines.renderLines()
      },
    })
    return el('div', { class: 'row toolbar' }, [
      filter,
      el('hr'),
      label,
      following,
      el('span', { class: 'spacer' }),
      search,
      button({ label: 'Analyse', icon: 'wand', size: 'sm', onClick: () => analysis.runAnalysis() }),
      iconButton('copy', { tip: 'Copy lines', onClick: copyLines }),
      iconButton('folder-open', {
        tip: 'Open log folder',
        onClick: () => attempt(api.logs.reveal(), { title: 'Couldn’t open the log folder' }),
      }),
    ])
  }

  function changeFilter(value: LineFilter): void {
    state.filter = value
    // A change of filter animates the rows; typing in the search field doesn't set this, as it
    // redraws with each input.
    state.animateNext = true
    lines.renderLines()
  }

  /** The latest lines, as many as one request can take. Players post them where they ask for help. */
  async function copyLines(): Promise<void> {
    let room = LIMITS.copiedLog
    // These are the lines before filter and search, so hidden ones are copied too.
    const texts = state.lines.map(({ text }) => text)
    // Walks back from the last line and stops at the first that no longer fits; the 1 is for its
    // line break. With room for 10 and three lines of 4 characters, the room goes 5, 0, -5, so the
    // index is 0 and the last two lines are copied. If everything fits, the index is -1 and the
    // slice starts at 0.
    const first = texts.findLastIndex(text => {
      room -= text.length + 1
      return room < 0
    })
    const copied = texts.slice(first + 1)
    const reply = await attempt(api.logs.copyLines({ text: copied.join('\n') }), {
      title: 'Couldn’t copy the log',
    })
    if (!reply.ok) return
    toast.success(
      'Log copied',
      `${formatCount(copied.length, 'line')}, without your name, your folders and your sign-in.`,
    )
  }

  async function loadFiles(): Promise<void> {
    const number = ++listing
    const reply = await api.logs.list().catch(() => null)
    if (number !== listing) return
    // If the folder can't be read now, its files are still there.
    state.files = reply?.files ?? state.files
    files.renderFiles()
    // Refreshing the list must not replace what is on screen, so a file is opened here only if the
    // page shows none and isn't live.
    if (state.active !== null || state.live) return
    // The launcher writes more often than the game, but players rarely need its log.
    const newest = state.files.find(isOfGame) ?? state.files[0]
    if (newest) await openFile(newest.path)
  }

  function chooseFile({ path }: LogFileInfo): Promise<void> {
    state.isChosen = true
    return openFile(path)
  }

  async function openFile(path: string): Promise<void> {
    const number = ++request
    state.live = false
    // The list marks the file at once, while the line view keeps its old lines until the reply is
    // there.
    state.active = path
    files.renderFiles()
    const reply = await attempt(api.logs.read({ file: path, lines: MAX_RENDERED }), {
      title: 'Couldn’t read the log',
    })
    // Another file or the live view has been opened during the read. Going on would put this
    // file's lines under the other title.
    if (number !== request) return
    state.files = reply.ok ? reply.value.files : state.files
    state.lines = reply.ok ? reply.value.lines.map(text => ({ text })) : []
    state.blank = reply.ok ? null : 'unreadable'
    files.renderFiles()
    lines.renderLines()
    // The reason is at the top of a crash report.
    if (reply.ok && reply.value.file?.crash) lines.scrollToStart()
  }

  function startLiveView(): void {
    // Outdates a file that is still being read, so its reply can't replace the live lines.
    request += 1
    state.live = true
    state.active = null
    state.isChosen = false
    state.lines = logbus.recent(MAX_RENDERED)
    state.blank = null
    api.logs.liveStart().catch(() => {})
    files.renderFiles()
    lines.renderLines()
  }

  /** Shows the log behind the explanation, with one click. */
  async function showLog({ file }: LogAnalysis): Promise<void> {
    // Waits until the lines are drawn, so that the view is scrolled to and focused with its new
    // content.
    if (file) await openFile(file)
    else startLiveView()
    lines.node.scrollIntoView({ block: 'nearest' })
    lines.focus()
  }

  function followSearch(run: BisectStatus | null): void {
    state.bisect = run
    bisect.renderBisect()
    analysis.renderAnalysis()
  }

  /** Files, suspects and mods all belong to one instance. */
  function showOtherInstance(): void {
    const { selectedId } = store.state.instances
    // The page may have opened because of this very change.
    if (selectedId === instanceId) return
    instanceId = selectedId
    state.files = []
    state.active = null
    state.isChosen = false
    analysis.forget()
    // Starting again redraws the live view and keeps `live` set, so loadFiles() then only updates
    // the list. Otherwise `active` is null by now, and loadFiles() opens the newest file of the
    // new instance.
    if (state.live) startLiveView()
    void loadFiles()
  }

  function followGame(): void {
    files.renderFiles()
    bisect.renderBisect()
    // A file that is open stays open when a game starts, even if the page had picked it by itself.
    if (isPlaying() && showsGameLog() && !state.live && state.active === null) startLiveView()
    // The game that has just ended has left new files.
    else if (!isPlaying()) void loadFiles()
  }

  function isPlaying(): boolean {
    return store.state.play.running
  }

  function showsGameLog(): boolean {
    return context.settings('minecraft.showGameLog')
  }
}
