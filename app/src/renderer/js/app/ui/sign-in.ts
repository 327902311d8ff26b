import type { PublicAccount } from '../../../../shared/records/accounts.js'
import { el } from '../../components/widgets/index.js'
import * as modal from '../../core/modal.js'
import { showSignedIn } from './account-signed-in.js'
import { microsoftSignIn } from './microsoft-sign-in.js'
import { sessionIdForm } from './session-form.js'

function finish(account: PublicAccount | undefined): void {
  modal.closeAll()
  if (account) void showSignedIn(account)
}

/** Adds an account, with Microsoft or a pasted game session. */
export async function signIn(): Promise<void> {
  const microsoft = microsoftSignIn({
    onCancel: modal.closeAll,
    onDone: ({ account }) => finish(account),
  })
  await modal.open({
    name: 'sign-in',
    title: 'Sign in',
    icon: 'user',
    message: 'Use the Microsoft account that owns the game. We never see your password.',
    body: el('div', { class: 'signin' }, [
      microsoft.actions,
      microsoft.status,
      sessionIdForm({ onDone: finish }),
    ]),
    footer: false,
  })
  microsoft.stop()
}
