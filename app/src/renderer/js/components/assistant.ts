/*
 * Builds the chat panel and the button that opens and closes it, and appends both to the body. A
 * question passes from `send` to `ask` and on to `api.ai.chat`, and the answer or an error takes
 * the place of the waiting dots. The state lives in the closure of `mount`: `history` is the talk
 * so far, `isBusy` holds back a second question, and `isOpen` and `isAtEnd` steer focus and
 * scrolling. A change of the setting or the connection arrives through the store and renews the
 * texts and the disabled fields. `destroy` undoes what `mount` attached to the window, the store
 * and the page.
 */
import type { ChatTurn } from '../../../shared/records/assistant.js'
import { shortcutKey } from '../../../shared/shortcut-key.js'
import type { ComponentHandle, Context } from '../app/context.js'
import * as router from '../app/router.js'
import { settings } from '../app/state.js'
import { el, messageOf, setText } from '../core/dom.js'
import { withoutMarkdown } from '../core/markdown.js'
import * as modal from '../core/modal.js'
import { online } from './net-gate.js'
import { dots } from './overview-card.js'
import { button, iconButton } from './widgets/index.js'

export interface AssistantPanel extends ComponentHandle {
  open(): void
}

/** What the panel says about the assistant. */
interface Availability {
  status: string
  note: string
  tip: string
}

const MAX_TURNS = 6
const MAX_QUESTION = 1200 // characters
/** So much of each answer is sent along with later questions. A request has no room for six whole long ones. */
const MAX_REMEMBERED = 1500 // characters
const ASSISTANT_MARK_SRC = 'app://assets/ai_chatbot_icon.png'

const STARTERS = [
  'Why does my game stutter?',
  'How do I add a mod?',
  'How much memory should I give the game?',
  'How do I join a friend’s server?',
]

const READY: Availability = {
  status: 'Switched on',
  note: 'It can be wrong. Check before you delete anything.',
  tip: 'Ask the assistant',
}
const OFFLINE: Availability = {
  status: 'Offline',
  note: 'It answers again once you’re online.',
  tip: 'The assistant needs the internet',
}
const OFF: Availability = {
  status: 'Switched off',
  note: 'Switch it on in the settings, under privacy.',
  tip: 'The assistant is switched off',
}

/** The owl in the corner of every page, with its chat. Closing the chat keeps the messages and the draft. */
export function mount({ api, store, ui }: Context): AssistantPanel {
  /** Answered questions, oldest first. "Start over" begins a new list. */
  let history: ChatTurn[] = []
  // True from the moment a question is sent until its answer is shown or the chat is cleared.
  // `canAsk` refuses further questions meanwhile.
  let isBusy = false
  let isOpen = false
  /** The newest message is visible, and the chat keeps it in view. */
  let isAtEnd = true

  const status = el('span', { class: 'assistant__status' })
  const transcript = el('div', {
    class: 'assistant__transcript',
    role: 'log',
    'aria-live': 'polite',
    // Scrolling by `showNewest` fires this too. The one pixel of tolerance is needed because
    // `scrollTop` can be a fraction while the two heights are rounded.
    onScroll: () => {
      isAtEnd = transcript.scrollTop + transcript.clientHeight >= transcript.scrollHeight - 1
    },
  })
  const input = el('textarea', {
    class: 'textarea assistant__input',
    rows: 1,
    'aria-label': 'Question',
    placeholder: 'Type a question…',
    spellcheck: 'true',
    onKeyDown: event => {
      // Input methods also use Enter, to finish a word.
      if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
      // Otherwise the textarea would also insert a line break. Shift+Enter returned above and
      // keeps that effect.
      event.preventDefault()
      send()
    },
  })
  const sendButton = button({
    label: 'Send',
    icon: 'arrow-right',
    tone: 'primary',
    size: 'sm',
    kbd: '↵',
    onClick: send,
  })
  const composer = el('div', { class: 'assistant__composer' }, [input, sendButton])
  const note = el('p', { class: 'assistant__note' })
  const closeButton = iconButton('close', { tip: 'Close', onClick: () => setOpen(false) })
  const panel = el('section', { class: 'assistant__panel', role: 'dialog', 'aria-label': 'Assistant' }, [
    el('header', { class: 'assistant__head' }, [
      el('div', { class: 'assistant__id' }, [
        assistantMark('assistant__mark--head'),
        el('strong', { text: 'Assistant' }),
        status,
      ]),
      el('div', { class: 'assistant__head-actions' }, [
        iconButton('trash', { tip: 'Start over', onClick: startOver }),
        closeButton,
      ]),
    ]),
    transcript,
    composer,
    note,
  ])
  const bubble = el(
    'button',
    {
      type: 'button',
      class: 'assistant__bubble',
      dataset: { tipKbd: 'Ctrl I' },
      onClick: () => setOpen(!isOpen),
    },
    assistantMark('assistant__mark--lg'),
  )
  const root = el('div', { class: 'assistant' }, [panel, bubble])

  function setOpen(open: boolean): void {
    // Read before anything is hidden, because hiding an element can take the focus away from it.
    // The bubble gets the focus on closing only if it was in the panel, so closing doesn't pull it
    // away from the page.
    const hadFocus = panel.contains(document.activeElement)
    isOpen = open
    root.dataset.open = String(open)
    panel.setAttribute('aria-hidden', String(!open))
    bubble.setAttribute('aria-label', open ? 'Close the assistant' : 'Ask the assistant')
    if (open) {
      // Comes before `focusInput`, which chooses its target by whether the field is disabled.
      showAvailability()
      focusInput()
      showNewest()
    } else if (hadFocus) bubble.focus()
  }

  function focusInput(): void {
    // A disabled field can't take the focus, so the close button gets it. While the chat is
    // closed, the focus stays where it is.
    if (isOpen) (input.disabled ? closeButton : input).focus()
  }

  function showAvailability(): void {
    const isOn = settings('ai.enabled')
    const isUsable = isOn && online()
    // The switch outranks the connection: if the assistant is off and the computer is offline too,
    // the panel says "Switched off".
    const words = !isOn ? OFF : isUsable ? READY : OFFLINE
    setText(status, words.status)
    setText(note, words.note)
    status.dataset.state = isUsable ? 'on' : 'off'
    composer.dataset.disabled = String(!isUsable)
    input.disabled = !isUsable
    sendButton.disabled = !isUsable
    root.dataset.net = online() ? 'online' : 'offline'
    bubble.dataset.tip = words.tip
  }

  function add(row: HTMLElement): HTMLElement {
    transcript.append(row)
    showNewest()
    return row
  }

  function showNewest(): void {
    transcript.scrollTop = transcript.scrollHeight
  }

  function startOver(): void {
    // The answer to an earlier question no longer matters.
    history = []
    // A request may still be running. Without this, its question would block the new chat until it
    // ends.
    setBusy(false)
    transcript.replaceChildren(
      el('p', {
        class: 'assistant__greeting',
        text: 'Ask about the launcher, your mods or a game that won’t start.',
      }),
      el(
        'div',
        { class: 'assistant__starters' },
        STARTERS.map(text =>
          button({
            label: text,
            size: 'sm',
            onClick: () => {
              input.value = text
              send()
            },
          }),
        ),
      ),
    )
  }

  /** Tells the player if there is no connection. */
  function canAsk(): boolean {
    // Refuses silently. `send` then returns before it empties the field, so the draft stays.
    if (isBusy) return false
    if (!online()) add(message('error', 'You’re offline, so the assistant can’t answer.'))
    return online()
  }

  function send(): void {
    if (!canAsk()) return
    // Trimmed first, so surrounding blanks don't use up the limit. Of 1300 remaining characters
    // the last 100 are dropped, and the chat shows the shortened question.
    const question = input.value.trim().slice(0, MAX_QUESTION)
    if (question === '') {
      focusInput()
      return
    }
    // Removes the greeting and the starters, which are the children without the message class.
    // Once they are gone, this finds nothing.
    for (const start of transcript.querySelectorAll(':scope > :not(.assistant__msg)')) start.remove()
    add(message('user', question))
    input.value = ''
    void ask(question)
  }

  async function ask(question: string): Promise<void> {
    // Keeps hold of the list this question belongs to. `startOver` assigns a new array instead of
    // emptying the old one, so comparing the two later shows whether the chat was cleared.
    const talk = history
    setBusy(true)
    // The button that was pressed may be gone, so move the focus now. Later the player may be busy elsewhere.
    focusInput()
    const waiting = add(message('assistant', dots('assistant__bubble-dots')))
    let answer: HTMLElement
    try {
      const { result } = await api.ai.chat({
        prompt: question,
        history: talk.slice(-MAX_TURNS),
        page: router.currentId() ?? undefined,
      })
      const text = withoutMarkdown(result.text)
      answer = message('assistant', text || 'I have no answer to that. Try other words.')
      // Taken from the original text, with its Markdown, not from the text on display.
      const remembered = result.text.slice(0, MAX_REMEMBERED)
      // Question and answer are added together and only on success, so the list stays in pairs and
      // a failed question leaves no trace in it.
      talk.push({ role: 'user', content: question }, { role: 'assistant', content: remembered })
      // Drops the oldest pair once there are more than 12 entries: with 14, it removes 14 − 12 =
      // 2. With fewer than 12 the count is negative, which `splice` treats as zero.
      talk.splice(0, talk.length - 2 * MAX_TURNS)
    } catch (error) {
      answer = message('error', messageOf(error, 'The assistant gave no answer.'))
      // Calls `ask` and not `send`, because the question is still in the chat and would otherwise
      // appear twice.
      const again = () => {
        if (!canAsk()) return
        answer.remove()
        void ask(question)
      }
      answer.append(button({ label: 'Ask again', icon: 'refresh', size: 'sm', onClick: again }))
    }
    waiting.remove()
    // The player may have cleared the chat meanwhile, and be waiting for another answer.
    if (talk !== history) return
    add(answer)
    // Stays behind the check above, or a late answer to a cleared chat would unlock the field
    // while a newer question is waiting.
    setBusy(false)
  }

  function setBusy(busy: boolean): void {
    isBusy = busy
    sendButton.dataset.busy = String(busy)
  }

  function onKey(event: KeyboardEvent): void {
    // The command palette handles its keys earlier and prevents their default, so an Escape that
    // closes the palette leaves the chat open.
    if (event.defaultPrevented) return
    if (event.key === 'Escape' && isOpen) {
      event.preventDefault()
      // Whatever lies on top closes first. The chat closes only if `closeTopLayer` reports that it
      // closed nothing.
      if (!ui.closeTopLayer()) setOpen(false)
    } else if ((event.ctrlKey || event.metaKey) && shortcutKey(event) === 'i' && !isCovered()) {
      event.preventDefault()
      setOpen(!isOpen)
    }
  }

  startOver()
  setOpen(false)
  // `setOpen(false)` doesn't do this, but the bubble needs its tip before the chat is first
  // opened.
  showAvailability()
  document.body.append(root)
  window.addEventListener('keydown', onKey)
  const stop = store.subscribe(['settings.ai.enabled', 'net'], showAvailability)
  // A long question makes the chat above it smaller.
  const room = new ResizeObserver(() => {
    // A smaller chat keeps its scroll position and fires no scroll event, so `isAtEnd` still tells
    // how it was before.
    if (isAtEnd) showNewest()
  })
  room.observe(transcript)

  return {
    open: () => setOpen(true),
    destroy() {
      window.removeEventListener('keydown', onKey)
      stop()
      room.disconnect()
      root.remove()
    },
  }
}

/** A dialog or the first steps are in front of the chat. */
function isCovered(): boolean {
  return modal.isOpen() || document.querySelector('[data-wizard]') !== null
}

function message(from: 'user' | 'assistant' | 'error', content: string | HTMLElement): HTMLElement {
  return el('div', { class: `assistant__msg assistant__msg--${from}` }, [
    from === 'assistant' ? assistantMark() : null,
    el('div', { class: 'assistant__text' }, content),
  ])
}

function assistantMark(variant = ''): HTMLImageElement {
  // The empty `alt` makes screen readers skip the picture, which is only decoration.
  return el('img', {
    class: `assistant__mark ${variant}`.trim(),
    src: ASSISTANT_MARK_SRC,
    alt: '',
    draggable: 'false',
  })
}
