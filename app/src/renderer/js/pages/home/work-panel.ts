import { button, type Progress, progress, tipWhenCut } from '../../components/widgets/index.js'
import { el, icon, setText } from '../../core/dom.js'

export interface Work {
  icon: string
  title: string
  /** 0 to 1; null leaves the bar out, since it got nowhere. */
  fraction: number | null
  /** How far it is, in place of the percentage. */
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
 * One piece of work with its bar. `cancel` gives false when there was nothing to cancel; until the work itself
 * says that it has ended, the button stays busy.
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
    // It keeps its place, so that the title does too.
    stop.style.visibility = work.cancellable ? '' : 'hidden'
    if (!work.cancellable) stop.dataset.busy = 'false'
  }

  return { node, update }
}
