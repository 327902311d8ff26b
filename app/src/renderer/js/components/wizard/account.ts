import { microsoftSignIn } from '../../app/ui/microsoft-sign-in.js'
import { sessionIdForm } from '../../app/ui/session-form.js'
import { setChildren } from '../../core/dom.js'
import { el, notice } from '../widgets/index.js'
import { step, stepBody } from './parts.js'

/** How long the step takes to appear, in ms. */
const FOCUS_DELAY = 60

export function accountStep(): HTMLElement {
  const microsoft = microsoftSignIn({ onDone: showSignedIn })
  const session = sessionIdForm({ label: 'Or paste a game session', onDone: showSignedIn })
  const body = stepBody(el('div', { class: 'signin' }, [microsoft.actions, microsoft.status, session]))

  function showSignedIn({ name }: { name: string }): void {
    microsoft.stop()
    setChildren(
      microsoft.status,
      notice({ kind: 'success', title: 'Signed in', message: `${name} is ready to play.` }),
    )
    setChildren(microsoft.actions)
    if (body.isConnected) step.goOn()
  }

  step.gate = session.trySubmit
  step.leave = microsoft.stop
  setTimeout(() => body.isConnected && microsoft.focus(), FOCUS_DELAY)
  return body
}
