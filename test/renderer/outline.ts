/** Something that a player can do with an element. */
export interface Control {
  element: Element
  action: 'press' | 'change' | 'right-click'
  name: string
  /** The element's line in the outline. */
  line: string
  /** Name of the card that it's on. */
  card: string
}

/**
 * Stays undefined in a page until readPage has run there, so a test has to load that first.
 */
declare global {
  /** Only in a page that a test reads. */
  var reading: {
    /** What can be seen in these parts of the page, one line for each. */
    outline(selector: string): string[]
    /** Everything that can be pressed, changed or right-clicked in these parts of the page. */
    controls(selector: string): Control[]
    /** Notes that an element has a menu for right-clicks. */
    hasMenu(element: Element): void
  }
}

/** Runs in a page before its own scripts. Reads it as a player and a screen reader do. */
export function readPage(): void {
  // An a without href isn't matched, and neither is an element that only has tabindex="-1". The
  // string is also used inside longer selectors, so it has to stay a plain list with commas.
  const CONTROLS =
    'button, a[href], input, textarea, select, summary, [role=button], [role=switch], [role=option], [role=tab], [tabindex="0"]'
  // Mixes three sorts of keys: tag names in capitals, roles, and input types. The difference in
  // case keeps tags apart from the rest, and checkbox and radio serve both as role and as type.
  const KINDS: Readonly<Record<string, string>> = {
    A: 'link',
    ARTICLE: 'card',
    TEXTAREA: 'text field',
    SELECT: 'choice',
    checkbox: 'check box',
    radio: 'option',
    range: 'slider',
    menuitemradio: 'option',
    menuitem: 'button',
  }
  // Only a text of two or more pieces is split at this length. A single long piece stays on one
  // line.
  const LONGEST_LINE = 160
  // Filled by hasMenu. Being weak, it doesn't keep removed elements alive, but it can't be listed
  // either, so controls has to walk through the whole body.
  const menus = new WeakSet<Element>()

  // An element that is animating away is still in the document, but counts as gone. isShown checks
  // just the element itself, so callers that don't come from above must look at its ancestors too.
  const LEAVING = '[data-leaving], [data-state="exiting"]'
  /** If the elements around it are. Some have no box of their own, but their children do. */
  const isShown = (element: Element) =>
    (element.checkVisibility({ visibilityProperty: true }) ||
      getComputedStyle(element).display === 'contents') &&
    !element.matches(LEAVING)
  const isControl = (element: Element) => element.matches(CONTROLS) || menus.has(element)
  const tidy = (text: string) => text.replace(/\s+/g, ' ').trim()

  /** Texts, one for each block, and icons, in their order. */
  const piecesOf = (element: Element): string[] => {
    // Inline neighbours run together and blocks are kept apart: “<b>3</b> mods<div>Fabric</div>”
    // gives “3 mods” and “Fabric”.
    const pieces: string[] = []
    let line = ''
    // Finishes the gathered line. One of only spaces and middle dots is dropped, as it merely
    // separates other texts.
    const end = () => {
      if (!/^[\s·]*$/.test(line)) pieces.push(tidy(line))
      line = ''
    }
    const read = (node: Node) => {
      if (node instanceof Text) line += node.data
      // Skips a hidden element with everything inside it.
      if (!(node instanceof Element) || !isShown(node)) return
      const own = wordsOf(node)
      const isInline = getComputedStyle(node).display.startsWith('inline')
      // The line must end before own words are pushed, or the text in front of them would come out
      // after them.
      if (!isInline || own) end()
      if (own) pieces.push(own)
      // Text inside a drawing isn't read; wordsOf has already given its name and label.
      if (node instanceof SVGElement) return
      for (const child of node.childNodes) read(child)
      if (!isInline) end()
    }
    for (const child of element.childNodes) read(child)
    end()
    return pieces
  }

  /** What an element says beside its text. */
  const wordsOf = (element: Element): string => {
    if (element instanceof SVGElement) {
      // An icon that uses “#i-play” becomes “‹play›”. Without a use element or a label, the result
      // is empty.
      const name = element.querySelector('use')?.getAttribute('href')?.replace('#i-', '')
      return [name && `‹${name}›`, element.ariaLabel && `(${element.ariaLabel})`].filter(Boolean).join(' ')
    }
    if (element instanceof HTMLImageElement) {
      // The address of an embedded picture is its whole content, so only others show the last part
      // of their path.
      const file = element.src.startsWith('data:') ? '' : element.src.split('/').at(-1)
      return `picture ${[element.alt && `“${element.alt}”`, file].filter(Boolean).join(' ')}`
    }
    if (element.role === 'progressbar') {
      const { ariaLabel, ariaValueText, ariaValueNow } = element
      // The written value wins over the number. With neither, the progress is given as unknown.
      return `progress “${ariaLabel ?? ''}” ${ariaValueText ?? ariaValueNow ?? 'unknown'}`
    }
    const { tone, kind, level } = element instanceof HTMLElement ? element.dataset : {}
    // The first of the three that is present decides, so a tone hides a kind or level.
    const look = tone ?? kind ?? level
    // A control's label and tip are left out here, because describe adds them through nameOf and
    // tipOf. Otherwise they would appear twice.
    const label = element.ariaLabel && !isControl(element) ? `(${element.ariaLabel})` : ''
    const tip = element instanceof HTMLElement && !isControl(element) ? tipOf(element) : ''
    return [look && !['plain', 'none'].includes(look) && `[${look}]`, label, tip].filter(Boolean).join(' ')
  }

  // Gives only what the tip adds: parts that repeat the element's text are dropped, and so is a
  // tip that equals its label.
  const tipOf = (element: HTMLElement): string => {
    const { tip, tipTitle, tipDetail, tipKbd } = element.dataset
    const text = tidy(element.textContent)
    // Whether a text is cut off depends on the fonts.
    const parts = [tipTitle, tip, tipDetail, tipKbd].filter(part => part && tidy(part) !== text)
    return parts.length > 0 && parts.join() !== element.ariaLabel ? `tip “${parts.join(' | ')}”` : ''
  }

  // Matches “‹play›” and “‹play› (Start)”, but not an icon with other words behind it.
  const isIcon = (piece: string) => /^‹[^›]*›( \(.*\))?$/.test(piece)
  const isControlLine = (line: string) =>
    /^(#|dialog|menu|(button|link|text field|switch|slider|choice) )/.test(line)
  const wordsIn = (pieces: readonly string[]) => pieces.filter(piece => !isIcon(piece)).join(' ')
  // The first source that exists wins, even if its text turns out empty. The element's own text is
  // no source, so callers fall back on that themselves.
  const nameOf = (element: Element): string => {
    const ids = element.getAttribute('aria-labelledby')?.split(' ') ?? []
    // Several ids give one name in the order of the ids. An id that no element has adds nothing.
    if (ids.length > 0) return tidy(ids.map(id => document.getElementById(id)?.textContent ?? '').join(' '))
    if (element.ariaLabel !== null) return element.ariaLabel
    if (element.tagName === 'ARTICLE') return tidy(element.querySelector('h2, h3, h4')?.textContent ?? '')
    const labels =
      element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement ? element.labels : null
    return labels?.[0] ? tidy(labels[0].textContent) : ''
  }

  const stateOf = (element: Element): string[] => {
    const { role, ariaChecked, ariaPressed, ariaSelected, ariaCurrent, ariaExpanded } = element
    const data = element instanceof HTMLElement ? element.dataset : {}
    const isOff = element.matches(':disabled') || element.ariaDisabled === 'true'
    // A switch is described in both positions, while other elements only mention a state that
    // holds. Entries that aren't strings are filtered out at the end.
    return [
      isOff && 'disabled',
      element.closest('[inert]')?.closest('.page') && 'out of reach',
      role === 'switch' ? (ariaChecked === 'true' ? 'on' : 'off') : ariaChecked === 'true' && 'chosen',
      ariaPressed === 'true' && 'chosen',
      ariaSelected === 'true' && 'selected',
      ariaCurrent && ariaCurrent !== 'false' && 'current',
      ariaExpanded === 'true' && element.ariaHasPopup !== 'menu' && 'open',
      data.busy === 'true' && 'busy',
      element.ariaInvalid === 'true' && 'refused',
      (element.matches('.btn--danger') || data.tone === 'danger') && 'dangerous',
      element.matches('.btn--primary') && 'first choice',
      element === document.activeElement && 'has the focus',
    ].filter(state => typeof state === 'string')
  }

  const contentOf = (element: Element): string => {
    // Has to come before the general case, which would show the value attribute of a check box as
    // if it were typed text.
    if (element instanceof HTMLInputElement && ['checkbox', 'radio'].includes(element.type))
      return element.checked ? 'on' : 'off'
    if (element instanceof HTMLInputElement && element.type === 'range')
      return `at ${element.ariaValueText ?? element.value} of ${element.min} to ${element.max}`
    if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return ''
    // An empty field shows its placeholder as a hint, or nothing if it has none.
    return element.value
      ? `= “${element.value}”`
      : element.placeholder && `empty, hint “${element.placeholder}”`
  }

  const describe = (element: Element): string => {
    const { tagName, role } = element
    const type = element instanceof HTMLInputElement ? element.type : ''
    // An explicit role goes before the input type, and that before the tag. An unknown role is
    // used as it is.
    const known = KINDS[role ?? ''] ?? KINDS[type] ?? KINDS[tagName]
    const kind = known ?? role ?? (tagName === 'BUTTON' ? 'button' : type ? 'text field' : 'area')
    // With controls inside, the text is left out here, since read gives the contents their own
    // lines.
    const pieces = element.querySelector(CONTROLS) ? [] : piecesOf(element)
    const text = pieces.filter(piece => !isIcon(piece)).join(' | ')
    const name = nameOf(element)
    const notes = element.getAttribute('aria-describedby')?.split(' ') ?? []
    // A button labelled “Delete” with the text “×” gives: button “Delete” shows “×”. If the words
    // equal the name, the second part is omitted. Empty entries fall away.
    return [
      element.ariaHasPopup === 'menu' ? `${kind} with menu` : kind,
      name ? `“${name}”` : text && `“${text}”`,
      name && text && wordsIn(pieces) !== name && `shows “${text}”`,
      ...pieces.filter(isIcon),
      contentOf(element),
      ...stateOf(element),
      element instanceof HTMLElement && tipOf(element),
      notes.some(id => !document.getElementById(id)) && 'is described by nothing',
      menus.has(element) && '(right-click)',
    ]
      .filter(Boolean)
      .join(' ')
  }

  /** Elements with controls, headings and the like inside. They need several lines. */
  const wholes = new Set<Element>()
  // Must run again for each outline, as the page may have changed since the last one.
  const findWholes = () => {
    wholes.clear()
    for (const part of document.querySelectorAll(`${CONTROLS}, h1, h2, h3, h4, [role=progressbar]`)) {
      let around = part.parentElement
      // Can stop at a known element, because whoever added that has also added everything around
      // it.
      while (around && !wholes.has(around)) {
        wholes.add(around)
        around = around.parentElement
      }
    }
  }

  // Adds lines for an element and its contents to the shared list, two spaces for each level of
  // depth.
  const read = (element: Element, depth: number, lines: string[]): void => {
    if (!isShown(element)) return
    const put = (text: string) => lines.push('  '.repeat(depth) + text)
    const hasParts = wholes.has(element)
    const heading = /^H(\d)$/.exec(element.tagName)?.[1]
    let inner = depth
    if (heading) {
      // It was written behind the kind of the dialog.
      if (element.id && element.closest('[role=dialog]')?.getAttribute('aria-labelledby') === element.id)
        return
      put(`${'#'.repeat(Number(heading))} ${piecesOf(element).join(' | ')}`)
      // A heading with parts goes on to its children, so that a control inside gets a line too.
      if (!hasParts) return
    } else if (isControl(element)) {
      put(describe(element))
      // A button is described in one line whatever it contains. Other controls with parts have
      // their contents listed one level deeper.
      if (!hasParts || element.tagName === 'BUTTON') return
      inner += 1
    } else {
      const own = wordsOf(element)
      const pieces = hasParts ? [] : piecesOf(element)
      const line = [own, ...pieces].filter(Boolean).join(' | ')
      // Two pieces of 100 characters make 201 with the comma, so they go on to be split by child.
      // Nothing is put for an element without words.
      if (!hasParts && (pieces.length < 2 || pieces.join().length <= LONGEST_LINE)) {
        if (line) put(line)
        return
      }
      const { role, tagName } = element
      // The own words of a labelled dialog or card are left out, since they would repeat its name.
      const layer =
        role === 'menu'
          ? role
          : (role === 'dialog' || tagName === 'ARTICLE') &&
            [role ?? 'card', nameOf(element) && `“${nameOf(element)}”`, !element.ariaLabel && own]
              .filter(Boolean)
              .join(' ')
      if (own || layer) {
        put(layer || own)
        inner += 1
      }
    }
    // Collects text that stands directly between child elements. It's written before the next
    // child, which keeps the order of the page.
    let loose = ''
    const end = () => {
      if (tidy(loose)) lines.push('  '.repeat(inner) + tidy(loose))
      loose = ''
    }
    for (const child of element.childNodes) {
      if (child instanceof Text) loose += child.data
      if (!(child instanceof Element)) continue
      end()
      read(child, inner, lines)
    }
    end()
  }

  globalThis.reading = {
    outline(selector) {
      // read asks wholes about every element, so this has to come first.
      findWholes()
      const lines: string[] = []
      for (const part of document.querySelectorAll(selector)) read(part, 0, lines)
      // Neighbours are looked up in the unchanged list, so a line dropped here can still be seen
      // by the ones around it.
      return lines.flatMap((line, at) => {
        const text = line.trim()
        const indent = line.slice(0, -text.length)
        const next = lines[at + 1]?.trim() ?? ''
        const before = lines[at - 1]?.trim() ?? ''
        // A visible label is also the name of the control below it.
        if (lines.slice(at + 1, at + 4).some(next => next.includes(` “${text}”`))) return []
        // An icon belongs to the text that follows.
        if (isIcon(text) && next && !isControlLine(next)) return []
        // Puts back the icon whose own line was dropped: “‹clock›” and then “Played today” become
        // “‹clock› Played today”.
        return isIcon(before) && !isControlLine(text) ? `${indent}${before} ${text}` : line
      })
    },
    // Gives the controls in document order. An element with aria-disabled stays in the list, as
    // only natively disabled ones are left out.
    controls: selector =>
      [...document.querySelectorAll('body *')]
        .filter(element => isControl(element) && element.closest(selector))
        .filter(element => !element.matches(':disabled') && isShown(element) && !element.closest(LEAVING))
        .flatMap(element => {
          // Sliders count as text here and get “change”, while check boxes, radio buttons and
          // choices are pressed.
          const isText = element.matches('textarea, input:not([type=checkbox], [type=radio])')
          // A button with a menu for right-clicks gives two entries, one for each action.
          const actions = [
            element.matches(CONTROLS) && (isText ? 'change' : 'press'),
            menus.has(element) && 'right-click',
          ] as const
          return actions
            .filter(action => action !== false)
            .map(action => ({
              element,
              action,
              // Name, line and card are getters, so they describe the element as it is when they
              // are read, not when the list was made.
              get name() {
                return nameOf(element) || wordsIn(piecesOf(element))
              },
              get line() {
                return `${action === 'press' ? '' : `${action} `}${describe(element)}`
              },
              // Outside a card, this is the name of the element itself.
              get card() {
                return nameOf(element.closest('article') ?? element)
              },
            }))
        }),
    hasMenu: element => void menus.add(element),
  }
}
