/*
 * Asks the player before an account is signed out or another one becomes active. Both dialogs take
 * their accounts from the store, and the change itself is left to the back end or to `playAs`, so
 * nothing here writes to the store. An empty list leads straight to the sign-in.
 */
import type { PublicAccount } from '../../../../shared/records/accounts.js'
import { avatar, button, chip, el, tipWhenCut } from '../../components/widgets/index.js'
import { esc } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { playAs } from '../common-actions.js'
import { activeAccount, store } from '../state.js'
import { context } from './current.js'
import { signIn } from './sign-in.js'

/** Asks first, then signs out the account with this id, or the active one. */
export async function signOut(id?: string): Promise<void> {
  // Without an id, `accountOf` finds nothing and the active account is used. With no accounts at
  // all this is null, and no dialog opens.
  const account = accountOf(id) ?? activeAccount()
  if (!account) return
  await modal.confirm({
    name: 'sign-out',
    title: `Sign out ${account.name}?`,
    icon: 'logout',
    message:
      account.source === 'session'
        ? 'To sign in again, you’ll have to paste a new game session.'
        : 'Your worlds stay, and you can sign in again at any time.',
    confirmLabel: 'Sign out',
    cancelLabel: 'Stay signed in',
    onConfirm: async () => {
      // The toast waits for this request, so a refused removal is never announced as done.
      await context().api.accounts.remove({ id: account.id })
      toast.success('Signed out', `${esc(account.name)} was removed from this computer.`)
    },
  })
}

/** Lets the player choose the active account, or sign in if there is none. */
export async function accountSwitcher(): Promise<void> {
  // Rows and accounts are matched by index in `mark`, so both must come from this one list, even
  // if the store changes while the dialog is open.
  const { accounts, activeId } = store.state.accounts
  if (accounts.length === 0) return signIn()
  // A click changes only this variable. Nothing is switched until the player confirms.
  let chosen = activeId
  const rows = accounts.map(account => {
    const row = accountRow(account, account.id === activeId)
    row.addEventListener('click', () => {
      chosen = account.id
      mark()
    })
    return row
  })
  const mark = (): void => {
    for (const [index, row] of rows.entries()) {
      const isChosen = accounts[index]?.id === chosen
      row.dataset.active = String(isChosen)
      row.setAttribute('aria-pressed', String(isChosen))
    }
  }
  // Sets the first pressed state, which `accountRow` leaves out.
  mark()

  await modal.open({
    name: 'accounts',
    title: 'Switch account',
    icon: 'user',
    message: 'The next game starts with the one you choose.',
    confirmLabel: 'Switch',
    body: el('div', { class: 'grid' }, [
      el('div', { class: 'switcher' }, rows),
      el('div', { class: 'row' }, [
        button({
          label: 'Add an account…',
          icon: 'plus',
          size: 'sm',
          onClick: () => {
            modal.closeAll()
            return signIn()
          },
        }),
      ]),
    ]),
    onConfirm: async () => {
      // Choosing "b" and then the active "a" again gives undefined here, so no switch is
      // requested.
      const account = chosen === activeId ? undefined : accounts.find(({ id }) => id === chosen)
      if (account) await playAs(context(), account)
    },
  })
}

/**
 * The chip shows the state at opening and doesn't follow clicks. A needed sign-in takes precedence
 * over "Active".
 */
function accountRow(account: PublicAccount, isActive: boolean): HTMLElement {
  return el('button', { type: 'button', class: 'switcher__tile' }, [
    avatar(account),
    tipWhenCut(el('span', { class: 'switcher__name', text: account.name })),
    tipWhenCut(el('span', { class: 'switcher__facts data', text: account.uuid || '—' })),
    account.needsSignIn ? chip('Sign in again', 'warn') : isActive ? chip('Active', 'ok') : chip(''),
  ])
}

export function accountOf(id?: string): PublicAccount | undefined {
  return store.state.accounts.accounts.find(account => account.id === id)
}
