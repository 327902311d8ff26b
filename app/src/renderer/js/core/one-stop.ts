/**
 * A long row of elements that Tab reaches only once. The arrow keys, Home and End move between them, and Tab returns
 * to the one that had the focus last.
 */
export interface OneStop {
  /** Sets the elements in their order. `first` is the one that Tab reaches. */
  set(elements: readonly HTMLElement[], first?: HTMLElement): void
  /** The element that Tab reaches. */
  current(): HTMLElement | undefined
}

export function oneStop(parent: HTMLElement): OneStop {
  let elements: readonly HTMLElement[] = []
  const current = () => elements.find(({ tabIndex }) => tabIndex === 0)

  function neighbour(key: string): HTMLElement | undefined {
    const at = elements.findIndex(element => element.matches(':focus'))
    if (at < 0) return undefined
    if (key === 'Home') return elements[0]
    if (key === 'End') return elements.at(-1)
    if (key === 'ArrowDown' || key === 'ArrowRight') return elements[at + 1]
    return key === 'ArrowUp' || key === 'ArrowLeft' ? elements[at - 1] : undefined
  }

  parent.addEventListener('keydown', event => {
    const target = neighbour(event.key)
    if (!target) return
    event.preventDefault()
    target.focus()
  })
  parent.addEventListener('focusin', ({ target }) => {
    const focused = elements.find(element => element === target)
    if (!focused) return
    current()?.setAttribute('tabindex', '-1')
    focused.tabIndex = 0
  })

  return {
    set(next, first = next[0]) {
      elements = next
      for (const element of elements) element.tabIndex = element === first ? 0 : -1
    },
    current,
  }
}
