/*
 * Builds the file panel from the shared page state, which it reads and doesn't change. The caller
 * first updates `state` and then calls renderFiles(), which brings the entries in line with
 * `files`, `active` and `live`. Clicks leave through the options, and the page answers them with
 * another renderFiles(). The list stays empty until the first such call.
 */
import type { LogFileInfo } from '../../../../shared/records/logs.js'
import { chip, iconButton, panel, tipWhenCut } from '../../components/widgets/index.js'
import {
  arrange,
  type Child,
  el,
  formatBytes,
  formatRelative,
  icon,
  setAttributes,
  setChildren,
  setText,
} from '../../core/dom.js'
import { titleOf } from './names.js'
import type { LogsPageState } from './state.js'

export interface FileList {
  readonly node: HTMLElement
  renderFiles(): void
}

export interface FileListOptions {
  isPlaying(): boolean
  refresh(): unknown
  openFile(file: LogFileInfo): unknown
  startLiveView(): unknown
}

interface Row {
  readonly node: HTMLElement
  update(file: LogFileInfo, isCurrent: boolean): void
}

const ICONS: Readonly<Record<LogFileInfo['kind'], string>> = {
  game: 'scroll',
  crash: 'bug',
  launcher: 'rocket',
}

/** Lists the live view and every log file of the instance. Entries that stay keep their elements. */
export function fileList(state: LogsPageState, options: FileListOptions): FileList {
  const rows = new Map<string, Row>()
  const following = el('span', { class: 'entry__meta' })
  const running = chip('Running', 'ok')
  const live = entry('terminal', 'Live', following, running)
  live.addEventListener('click', options.startLiveView)
  const divider = el('hr')
  const none = el('p', {
    class: 'section__text',
    text: 'No log files yet. Start the game once, and they appear here.',
  })
  const list = el('div', { class: 'entries logs__files' })
  const node = panel({
    title: 'Files',
    plain: true,
    tight: true,
    actions: [iconButton('refresh', { tip: 'Refresh', onClick: options.refresh })],
    body: list,
  })

  function renderFiles(): void {
    const isPlaying = options.isPlaying()
    setText(
      following,
      !isPlaying ? 'No game is running' : state.live ? 'Following the game' : 'What the game writes now',
    )
    setAttributes(live, { 'aria-current': state.live ? 'true' : null })
    running.hidden = !isPlaying

    const paths = new Set(state.files.map(({ path }) => path))
    // Rows of files that have gone are dropped first; a Map allows deletion while its keys are
    // being walked. If such a path returns later, it gets a new row.
    for (const path of rows.keys()) if (!paths.has(path)) rows.delete(path)
    const files = state.files.map(file => {
      const row = rows.get(file.path) ?? fileRow(file, options.openFile)
      rows.set(file.path, row)
      row.update(file, file.path === state.active)
      return row.node
    })
    // The live entry and the divider stay in front, and the hint takes the place of the files when
    // there are none.
    arrange(list, [live, divider, ...(files.length > 0 ? files : [none])])
  }

  return { node, renderFiles }
}

function fileRow(file: LogFileInfo, open: (file: LogFileInfo) => unknown): Row {
  // Icon, title, tooltip and crash mark come from the first record of a path. Later calls of
  // update() bring in a new size, age and current mark.
  const { name, kind, crash } = file
  const meta = el('span', { class: 'entry__meta' })
  const node = entry(crash ? 'bug' : ICONS[kind], titleOf(file), meta)
  // Helpers ask for files by these names.
  node.dataset.tip = name
  // The click listener is added once, so it reads the newest record from here and not the one that
  // the row was built with.
  let latest = file
  node.dataset.crash = String(crash)
  node.addEventListener('click', () => open(latest))

  function update(next: LogFileInfo, isCurrent: boolean): void {
    latest = next
    const facts = `${formatBytes(next.size)} · ${formatRelative(next.modified)}`
    setChildren(meta, crash && chip('Crash', 'bad'), crash ? ` · ${facts}` : facts)
    setAttributes(node, { 'aria-current': isCurrent ? 'true' : null })
  }
  return { node, update }
}

function entry(image: string, title: string, meta: HTMLElement, end?: Child): HTMLButtonElement {
  return el('button', { type: 'button', class: 'entry' }, [
    icon(image),
    el('span', { class: 'entry__body' }, [
      tipWhenCut(el('span', { class: 'entry__title', text: title })),
      meta,
    ]),
    end,
  ])
}
