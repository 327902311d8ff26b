import { button, type Progress, progress, tipWhenCut } from '../../components/widgets/index.js'
import { el, icon, setText } from '../../core/dom.js'

export interface Work {
  icon: string
  title: string
  /** 0 to 1, or null to hide the bar. */
  fraction: number | null
  /** Shown instead of the percentage. */
  count?: string
  detail: string
  isOver?: boolean
  failed?: boolean
  cancellable?: boolean
}

export interface WorkPanel {
  readonly node: HTMLElement
  update(work: Work): void
}

/**
 * One running task with its progress bar. `cancel` returns false if there was nothing to cancel; otherwise the
 * button stays busy until the task reports its end.
 */
export function workPanel(cancel?: () => Promise<boolean>): WorkPanel {
  const picture = el('span', { class: 'job__icon' })
  const title = tipWhenCut(el('strong', { class: 'job__title' }))
  const amount = el('span', { class: 'job__percent' })
  const detail = tipWhenCut(el('p', { class: 'job__detail' }))
  const bar: Progress = progress({ striped: true })
  const stop = button({
    label: 'Cancel',
    tone: 'quiet',
    size: 'sm',
    onClick: async () => {
      stop.dataset.busy = 'true'
      if (!(await cancel?.())) stop.dataset.busy = 'false'
    },
  })
  const node = el('section', { class: 'glass panel panel--tight panel--plain job' }, [
    el('div', { class: 'job__head' }, [
      picture,
      title,
      el('span', { class: 'spacer' }),
      cancel && stop,
      amount,
    ]),
    bar,
    detail,
  ])

  function update(work: Work): void {
    const { fraction, count = fraction === null ? '' : `${Math.round(fraction * 100)}%` } = work
    if (picture.dataset.icon !== work.icon) {
      picture.dataset.icon = work.icon
      picture.replaceChildren(icon(work.icon))
    }
    setText(title, work.title)
    setText(amount, count)
    setText(detail, work.detail)
    node.dataset.failed = String(work.failed === true)
    bar.hidden = fraction === null
    bar.classList.toggle('progress--striped', !work.isOver)
    bar.setAttribute('aria-label', work.title)
    bar.setValue(fraction)
    // Keeps its space, so that the title doesn't move.
    stop.style.visibility = work.cancellable ? '' : 'hidden'
    if (!work.cancellable) stop.dataset.busy = 'false'
  }

  return { node, update }
}
