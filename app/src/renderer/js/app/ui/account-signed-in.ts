import type { PublicAccount } from '../../../../shared/records/accounts.js'
import { esc } from '../../core/dom.js'
import * as toast from '../../core/toast.js'
import { activeAccount, refresh } from '../state.js'
import { context } from './current.js'

/** After a sign-in, tells who plays. If that is another account, one press changes it. */
export async function showSignedIn({ id, name }: Pick<PublicAccount, 'id' | 'name'>): Promise<void> {
  await refresh().catch(() => null)
  const player = activeAccount()
  const isOther = player !== null && player.id !== id
  const message = `${isOther ? player.name : name} plays when you press Play.`
  const title = `Signed in as ${name}`
  toast.success(title, esc(message), {
    ...(isOther && { life: 0, actions: [{ id: 'play-as', label: `Play as ${name}`, payload: { id } }] }),
  })
  // It stays there when somebody else plays.
  const lasting = { title, message: 'Your profile shows who plays.', icon: 'user', page: 'profile' } as const
  context().ui.notifications.push({ id: `signed-in:${id}`, ...lasting })
}
