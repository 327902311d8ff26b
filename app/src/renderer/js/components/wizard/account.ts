import { activeAccount, getApi } from '../../app/state.js'
import { microsoftSignIn } from '../../app/ui/microsoft-sign-in.js'
import { sessionIdForm } from '../../app/ui/session-form.js'
import { esc, setChildren } from '../../core/dom.js'
import * as toast from '../../core/toast.js'
import { el, notice } from '../widgets/index.js'
import { step, stepBody } from './parts.js'

/** How long the step takes to appear, in ms. */
const FOCUS_DELAY = 60

export function accountStep(): HTMLElement {
  const microsoft = microsoftSignIn({ onDone: ({ name, account }) => showSignedIn(name, account?.id) })
  const session = sessionIdForm({
    label: 'Or paste a game session',
    onDone: ({ name, id }) => showSignedIn(name, id),
  })
  const body = stepBody(el('div', { class: 'signin' }, [microsoft.actions, microsoft.status, session]))
  // The player may go through the steps again.
  const known = activeAccount()
  if (known) {
    const title = `${known.name} plays when you press Play`
    const message = 'Continue, or sign in with another account.'
    setChildren(microsoft.status, notice({ kind: 'info', title, message }))
  }

  async function showSignedIn(name: string, id: string | undefined): Promise<void> {
    microsoft.stop()
    setChildren(microsoft.actions)
    // Whoever signs in here wants to play with this account, even if there are others.
    const reply = id
      ? await getApi()
          ?.accounts.setActive({ id })
          .catch(() => null)
      : null
    const player = (reply?.active ?? activeAccount())?.name
    const message = player ? `${player} plays when you press Play.` : `${name} is in your accounts.`
    const title = `Signed in as ${name}`
    // “Continue” signs in with a pasted session and leaves this step.
    if (!body.isConnected) {
      toast.success(title, esc(message))
      return
    }
    setChildren(microsoft.status, notice({ kind: 'success', title, message }))
    step.goOn()
  }

  step.gate = session.trySubmit
  step.leave = microsoft.stop
  setTimeout(() => {
    // The player may be quicker.
    if (body.isConnected && !body.contains(document.activeElement)) microsoft.focus()
  }, FOCUS_DELAY)
  return body
}
