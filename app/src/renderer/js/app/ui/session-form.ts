import type { PublicAccount } from '../../../../shared/records/accounts.js'
import { SESSION_CHARACTERS, SESSION_TOO_LONG } from '../../../../shared/session-text.js'
import { button, el, field, notice, settingRow, textField, toggle } from '../../components/widgets/index.js'
import { messageOf, setChildren } from '../../core/dom.js'
import { context } from './current.js'

export interface SessionFormOptions {
  /** Tells the player that it worked. */
  onDone: (account: PublicAccount) => unknown
  label?: string
}

/** `trySubmit` returns true if the player may continue: they're signed in, or they pasted nothing. */
export type SessionForm = HTMLElement & { trySubmit: () => Promise<boolean> }

/** Signs in with a game session that the player has copied from elsewhere. */
export function sessionIdForm(options: SessionFormOptions): SessionForm {
  const { onDone, label = 'Or paste a game session' } = options
  const message = el('div', { class: 'session__message' })
  const input = textField({ type: 'password', placeholder: 'eyJ…', onInput: () => setChildren(message) })
  input.addEventListener('keydown', event => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    event.stopPropagation()
    if (!event.repeat) void trySubmit()
  })
  const reveal = toggle({
    label: 'Show the text',
    onChange: isOn => {
      input.type = isOn ? 'text' : 'password'
    },
  })
  const submit = button({ label: 'Add', icon: 'plus', tone: 'primary', onClick: trySubmit })
  let busy = false

  async function trySubmit(): Promise<boolean> {
    if (busy) return false
    const token = input.value.trim()
    if (!token) return true
    busy = true
    submit.dataset.busy = 'true'
    setChildren(message)
    try {
      // The back end refuses longer texts too, but its message is written for developers.
      if (token.length > SESSION_CHARACTERS) throw new Error(SESSION_TOO_LONG)
      const { account } = await context().api.accounts.addSession({ token })
      input.value = ''
      if (reveal.getAttribute('aria-checked') === 'true') reveal.click()
      onDone(account)
      return true
    } catch (error) {
      const title = messageOf(error, 'Couldn’t check the session. Try again in a moment.')
      const hint = 'Your text is still there, so you can fix it.'
      setChildren(message, notice({ kind: 'error', title, message: hint }))
      input.focus()
      return false
    } finally {
      busy = false
      submit.dataset.busy = 'false'
    }
  }

  const form = el('div', { class: 'session' }, [
    field({
      label,
      hint: 'A session works like a password. Only paste your own, and never share it.',
      control: el('div', {}, [
        el('div', { class: 'row' }, [input, submit]),
        settingRow({ title: 'Show the text', hint: 'Check first that nobody is watching.', control: reveal }),
      ]),
    }),
    message,
  ])
  return Object.assign(form, { trySubmit })
}
