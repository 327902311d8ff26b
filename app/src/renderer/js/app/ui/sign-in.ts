import { el } from '../../components/widgets/index.js'
import * as modal from '../../core/modal.js'
import { refresh } from '../state.js'
import { context } from './current.js'
import { microsoftSignIn } from './microsoft-sign-in.js'
import { sessionIdForm } from './session-form.js'

/** Adds an account, with Microsoft or a pasted game session. */
export async function signIn(): Promise<void> {
  const microsoft = microsoftSignIn({
    onCancel: modal.closeAll,
    onDone: ({ name, account }) => {
      modal.closeAll()
      context().ui.notifications.push({
        id: `signed-in:${account?.id ?? Date.now()}`,
        title: 'Signed in',
        message: `${name} is ready to play.`,
        icon: 'user',
        page: 'profile',
      })
      refresh().catch(() => {})
    },
  })
  await modal.open({
    name: 'sign-in',
    title: 'Sign in',
    icon: 'user',
    message: 'Use the Microsoft account that owns the game. We never see your password.',
    body: el('div', { class: 'signin' }, [
      microsoft.actions,
      microsoft.status,
      sessionIdForm({ onDone: modal.closeAll }),
    ]),
    footer: false,
  })
  microsoft.stop()
}
