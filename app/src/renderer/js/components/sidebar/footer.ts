/*
 * Builds a sidebar section from an account chip and two navigation items. The code here doesn't
 * subscribe to the store: the caller receives a node and a `render` function, and has to call
 * `render` whenever the state changes. That call reads the store and passes the result on to the
 * three parts. The chip also remembers the account it last drew, which its context menu uses when
 * it opens.
 */
import type { PublicAccount } from '../../../../shared/records/accounts.js'
import { playAs } from '../../app/common-actions.js'
import type { Context } from '../../app/context.js'
import { activeAccount, attempt, store } from '../../app/state.js'
import * as menu from '../../core/contextmenu.js'
import { el, icon, setAttributes, setText } from '../../core/dom.js'
import { avatar, tipWhenCut } from '../widgets/index.js'
import { navItem, pressable } from './parts.js'

/** The player's account, the Discord link and the settings. */
export function footer(context: Context) {
  const { go, ui } = context
  const chip = accountChip(context)
  const discord = navItem({ label: 'Discord', icon: 'discord', onOpen: () => ui.discordPanel() })
  const settings = navItem({
    label: 'Settings',
    icon: 'sliders',
    onOpen: () => go('settings'),
    drawNote: text => el('kbd', { class: 'kbd', text }),
  })
  const node = el('div', { class: 'sidebar__section' }, [chip.node, discord.node, settings.node])

  function render(): void {
    const { collapsed, page } = store.state.shell
    chip.render()
    discord.update({ collapsed, note: store.state.discord.linked ? 'Linked' : 'Not linked' })
    settings.update({ collapsed, current: page === 'settings', note: 'Ctrl ,' })
  }

  return { node, render }
}

function accountChip(context: Context) {
  const { go, ui } = context
  // Kept for as long as the chip exists, so that the same placeholder can return when no account
  // is active.
  const seat = el('div', { class: 'avatar avatar--sm avatar--empty', 'aria-hidden': 'true' }, icon('key'))
  const name = tipWhenCut(el('div', { class: 'account-chip__name' }))
  const dot = el('span', { class: 'dot' })
  const status = el('span')
  const node = pressable(
    el('div', { class: 'account-chip' }, [
      seat,
      el('div', { class: 'account-chip__body' }, [
        name,
        el('div', { class: 'account-chip__meta' }, [dot, status]),
      ]),
    ]),
    () => go('profile'),
  )
  // Set by `render` and read by `entries`, so the menu treats the account on the chip as the
  // current one.
  let account: PublicAccount | null = null
  let face: HTMLElement = seat
  /** The account whose face is shown. */
  let faceOf = ''

  // The entries are built anew for each opening, so they match the accounts stored at that moment.
  node.addEventListener('contextmenu', event => menu.openAtEvent(event, entries()))

  function render(): void {
    account = activeAccount()
    const { collapsed } = store.state.shell
    const [short, detail] = statusOf(account)
    node.dataset.account = account?.id ?? 'none'
    node.dataset.ended = String(account?.needsSignIn === true)
    setAttributes(node, {
      'aria-label': account ? `${account.name}, your account: ${short}` : 'Sign in with an account',
      'data-tip': collapsed ? (account?.name ?? 'Not signed in') : null,
      'data-tip-detail': collapsed ? detail : null,
    })
    setText(name, account?.name ?? 'Sign in')
    setText(status, short)
    // An account that only needs a refresh still counts as `ok`, because the player doesn't have
    // to do anything about it.
    dot.className = `dot dot--${account ? (account.needsSignIn ? 'warn' : 'ok') : 'idle'}`
    // The face is replaced only when the name or the avatar changes, not for a new status. Without
    // an account the key is empty like the initial `faceOf`, so a first render while signed out
    // leaves the placeholder in place.
    const key = account ? `${account.name} ${account.avatar}` : ''
    if (key === faceOf) return
    faceOf = key
    const next = account ? avatar(account, 'sm') : seat
    face.replaceWith(next)
    // Must always be the element that is in the chip now, since the next `replaceWith` acts on it.
    face = next
  }

  function entries(): menu.MenuItems {
    const { accounts } = store.state.accounts
    // The handlers below keep this account even if a render changes `account` while the menu is
    // open, so signing out applies to the one the menu was built for.
    const current = account
    // Entries that don't apply are left as null or false. Signed out, only "Sign in…" follows the
    // separator; with an expired sign-in all four entries do; otherwise "Sign in again…" is
    // missing.
    return [
      { header: accounts.length > 1 ? 'Accounts' : 'Account' },
      ...accounts.map(other => ({
        id: other.id,
        label: other.id === current?.id ? `● ${other.name}` : other.name,
        icon: 'user',
        onSelect: () => attempt(playAs(context, other), { title: 'Couldn’t switch account' }),
      })),
      { separator: true },
      current && { id: 'profile', label: 'Open profile', icon: 'user', onSelect: () => go('profile') },
      (!current || current.needsSignIn) && {
        id: 'sign-in',
        label: current ? 'Sign in again…' : 'Sign in…',
        icon: 'key',
        onSelect: () => ui.signIn(),
      },
      current && {
        id: 'accounts',
        label: 'Manage accounts…',
        icon: 'list',
        onSelect: () => ui.accountSwitcher(),
      },
      current && {
        id: 'sign-out',
        label: 'Sign out…',
        icon: 'logout',
        tone: 'danger',
        onSelect: () => ui.signOut(current.id),
      },
    ]
  }

  return { node, render }
}

/** Describes the sign-in in a few words, and in a sentence. */
function statusOf(account: PublicAccount | null): [short: string, detail: string] {
  if (!account) return ['Not signed in', 'Open your profile to sign in.']
  // Checked before `needsRefresh`, so an account with both flags is told to sign in again and not
  // that it renews itself.
  if (account.needsSignIn)
    return ['Sign in again', 'Your sign-in has expired. Open your profile to sign in again.']
  if (account.needsRefresh) return ['Renews on Play', 'Your sign-in renews itself when you press Play.']
  return ['Signed in', 'Ready to play.']
}
