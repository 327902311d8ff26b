import * as router from '../app/router.js'
import { settings } from '../app/state.js'
import { el, icon, messageOf, setChildren } from '../core/dom.js'
import { withoutMarkdown } from '../core/markdown.js'
import { online } from './net-gate.js'
import { button } from './widgets/index.js'

export interface OverviewCardOptions {
  /** Identifies the subject. Each is explained only once, however many cards show it. */
  key: string
  /** Asks the assistant for its explanation. */
  request: () => Promise<string>
  title?: string
  /** Shown if the explanation is empty. */
  emptyText?: string
  /** Why the player's settings keep this subject from the assistant. */
  off?: string | false
}

export interface OverviewParts {
  verdict: string
  why: string[]
  next: string
}

const REASONS_SHOWN = 4
const LONGEST_HEAD = 56 // characters
const OFFLINE = 'You’re offline, so the assistant can’t answer.'

/** Explanations that have arrived or are on their way. */
const explanations = new Map<string, Promise<OverviewParts>>()

/** The assistant's short explanation of one thing: a verdict, a few reasons, and what to do next. */
export function overviewCard(options: OverviewCardOptions): HTMLElement {
  const { key, request, title = 'In plain words', emptyText = 'The assistant had nothing to add.' } = options
  const body = el('div', { class: 'scan-ai__body' })
  const card = el('section', { class: 'scan-ai', dataset: { state: 'loading' } }, [
    el('div', { class: 'scan-ai__head' }, [icon('wand'), el('h4', { text: title })]),
    body,
  ])

  function fail(message: string): void {
    card.dataset.state = 'error'
    setChildren(
      body,
      el('p', { class: 'scan-ai__error', text: message }),
      button({ label: 'Try again', icon: 'refresh', size: 'sm', onClick: load }),
    )
  }

  async function load(): Promise<void> {
    const known = explanations.get(key)
    if (!known && !online()) {
      fail(OFFLINE)
      return
    }
    setChildren(
      body,
      el('div', { class: 'scan-ai__waiting' }, [dots(), el('span', { text: 'The assistant is reading…' })]),
    )
    const explanation = known ?? ask(key, request)
    try {
      setChildren(body, ...show(await explanation, emptyText))
      card.dataset.state = 'ready'
    } catch (error) {
      fail(messageOf(error, 'The assistant gave no answer.'))
    }
  }

  const off = settings('ai.enabled') ? options.off : 'Switch on the assistant, and it can explain this.'
  if (off) {
    card.dataset.state = 'off'
    setChildren(
      body,
      el('p', { text: off }),
      button({
        label: 'Open privacy settings',
        icon: 'sliders',
        size: 'sm',
        onClick: () => router.go('settings', { section: 'privacy' }),
      }),
    )
  } else void load()
  return card
}

/** Makes the next card of this subject ask again. */
export function forgetOverview(key: string): void {
  explanations.delete(key)
}

/**
 * Reads an explanation in the form VERDICT, WHY, NEXT. Models follow it only roughly, so any other text goes into
 * the first part that suits it.
 */
export function parseOverview(value: unknown): OverviewParts {
  const parts: OverviewParts = { verdict: '', why: [], next: '' }
  let isWhy = false
  for (const raw of withoutMarkdown(String(value ?? '')).split('\n')) {
    const line = raw.replace(/\s+/g, ' ').trim()
    if (line === '') continue
    const [, word, rest = ''] = /^\*?(verdict|why|next)\b\*? ?:? ?(.*)$/i.exec(line) ?? []
    const point = /^(?:[-*•]|\d+[.)](?!\d)) ?(.+)$/.exec(line)?.[1]
    if (word) {
      const part = word.toLowerCase()
      isWhy = part === 'why'
      if (part === 'verdict') parts.verdict = rest
      else if (part === 'next') parts.next = rest
      else if (rest) parts.why.push(rest.replace(/^[-*•] ?/, ''))
    } else if (isWhy && point) parts.why.push(point)
    else if (parts.verdict === '') parts.verdict = line
    else if (parts.next === '') parts.why.push(line)
    else parts.next += ` ${line}`
  }
  return parts
}

export function dots(className = 'scan-ai__dots'): HTMLElement {
  return el('span', { class: `waiting-dots ${className}` }, [el('i'), el('i'), el('i')])
}

/** Failures aren't stored, so the next card or another click asks again. */
function ask(key: string, request: () => Promise<string>): Promise<OverviewParts> {
  const explanation = request().then(parseOverview)
  explanations.set(key, explanation)
  explanation.catch(() => {
    if (explanations.get(key) === explanation) explanations.delete(key)
  })
  return explanation
}

function show({ verdict, why, next }: OverviewParts, emptyText: string): (HTMLElement | null)[] {
  if (!verdict && why.length === 0 && !next) return [el('p', { text: emptyText })]
  return [
    verdict ? el('p', { class: 'scan-ai__verdict', text: verdict }) : null,
    why.length > 0
      ? el(
          'ul',
          { class: 'scan-ai__list' },
          why.slice(0, REASONS_SHOWN).map(reason => el('li', {}, overviewLine(reason))),
        )
      : null,
    next ? el('p', { class: 'scan-ai__next' }, [el('strong', { text: 'Next:' }), ` ${next}`]) : null,
  ]
}

/** "A short head - and its explanation" gets a bold head. */
function overviewLine(reason: string): HTMLElement[] {
  const [head = '', ...rest] = reason.split(/ [-–—] /)
  if (rest.length === 0 || head.length > LONGEST_HEAD) return [el('span', { text: reason })]
  return [el('strong', { text: head }), el('span', { text: `: ${rest.join(', ')}` })]
}
