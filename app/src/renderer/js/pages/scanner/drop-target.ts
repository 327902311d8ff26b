import { button } from '../../components/widgets/index.js'
import { el, icon, setChildren } from '../../core/dom.js'

export interface DropTarget {
  readonly node: HTMLElement
  setBusy(isBusy: boolean): void
}

/**
 * An area where files can be dropped or chosen. It takes files from anywhere on its page: the window doesn't see these
 * drags, or it would install what has only missed the area.
 */
export function dropTarget(
  page: Element,
  onFiles: (files: readonly File[]) => void,
  onChoose: () => unknown,
): DropTarget {
  const choose = button({
    label: 'Choose a file',
    icon: 'folder-open',
    tone: 'primary',
    busy: true,
    onClick: onChoose,
  })
  const actions = [choose, el('span', { text: '.jar, .zip or .disabled' })]
  const waiting = [
    icon('clock'),
    el('span', { text: 'One file is being checked. The next can follow in a moment.' }),
  ]
  const row = el('div', { class: 'row', tabindex: -1 }, actions)
  const node = el(
    'section',
    {
      class: 'scan-drop',
      dataset: { dragging: false, busy: false },
      onClick: ({ target }) => {
        if (target instanceof Element && !target.closest('button')) choose.click()
      },
    },
    el('div', { class: 'scan-drop__inner' }, [
      el('span', { class: 'scan-drop__mark' }, icon('shield')),
      el('h2', { text: 'Drop a mod here to check it' }),
      el('p', { text: 'The scanner only reads the file. Nothing is run or installed.' }),
      row,
    ]),
  )

  const setDragging = (isOver: boolean) => {
    node.dataset.dragging = String(isOver)
  }
  const onDrag = (
    type: 'dragenter' | 'dragover' | 'dragleave' | 'drop',
    handle: (event: DragEvent) => void,
  ) =>
    page.addEventListener(type, event => {
      if (!(event instanceof DragEvent) || !event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.stopPropagation()
      handle(event)
    })
  onDrag('dragenter', () => setDragging(true))
  onDrag('dragover', ({ dataTransfer }) => {
    if (dataTransfer) dataTransfer.dropEffect = 'copy'
  })
  onDrag('dragleave', ({ relatedTarget }) => {
    // Moving between parts of the page doesn't leave it.
    if (!(relatedTarget instanceof Node && page.contains(relatedTarget))) setDragging(false)
  })
  onDrag('drop', ({ dataTransfer }) => {
    setDragging(false)
    if (dataTransfer && dataTransfer.files.length > 0) onFiles([...dataTransfer.files])
  })

  function setBusy(isBusy: boolean): void {
    const hadFocus = row.contains(document.activeElement)
    node.dataset.busy = String(isBusy)
    setChildren(row, ...(isBusy ? waiting : actions))
    // The button comes back, so it only lends its focus.
    if (hadFocus) (isBusy ? row : choose).focus({ preventScroll: true })
  }

  return { node, setBusy }
}
