/*
 * Shows the active account, or an invitation to sign in when there is none. Each render reads the
 * account afresh and rebuilds the card's contents, while the section and the skin's canvas are
 * carried over from one render to the next. The sign-in state is worded twice, as a status by
 * `signInState` and as a time by `end`, and both test `needsSignIn` first so that they agree.
 * Signing in and the actions for skins are wrapped in `netGate`.
 */
import type { PublicAccount } from '../../../../shared/records/accounts.js'
import type { PageContext } from '../../app/context.js'
import { activeAccount, attempt } from '../../app/state.js'
import { netGate, online } from '../../components/net-gate.js'
import {
  button,
  emptyState,
  kv,
  type StatusItem,
  statusLine,
  tipWhenCut,
} from '../../components/widgets/index.js'
import { type Child, el, formatRelative, redraw } from '../../core/dom.js'
import type { Region } from '../region.js'
import { drawSkin } from './skin.js'

const UNKNOWN = '—'

/** The active account: its skin, its sign-in, and actions for both. */
export function accountCard(context: PageContext): Region {
  const node = el('section', { class: 'glass' })
  // Made once, outside `render`, because it remembers the last canvas and address.
  const preview = skinPreview()

  function render(): void {
    const account = activeAccount()
    node.classList.toggle('player', account !== null)
    redraw(node, account ? card(account) : nobody(context))
  }

  function card(account: PublicAccount): Child[] {
    // Without an active skin this is false, so the caption says Classic model.
    const isSlim = account.activeSkin?.variant.toLowerCase() === 'slim'
    return [
      el('div', { class: 'player__stage on-picture' }, [
        preview(account),
        el('span', { class: 'player__caption', text: isSlim ? 'Slim model' : 'Classic model' }),
      ]),
      el('div', { class: 'player__info' }, [
        el('div', { class: 'player__name' }, [
          online()
            ? null
            : el('p', {
                class: 'player__note',
                text: 'You’re offline, so this may be out of date. You can change skins once you’re back online.',
              }),
          tipWhenCut(el('h2', { text: account.name })),
          statusLine([
            account.source === 'session' ? 'Pasted game session' : 'Microsoft account',
            signInState(account),
          ]),
        ]),
        kv([
          ['Player ID', account.uuid || UNKNOWN],
          ['Added', account.addedAt ? formatRelative(account.addedAt) : UNKNOWN],
          ['Last sign-in', account.lastLogin ? formatRelative(account.lastLogin) : 'Not yet'],
          ['Signed in until', end(account)],
          ['Skins', `${account.skins.length} saved`],
        ]),
        el('div', { class: 'row' }, actions(account, context)),
      ]),
    ]
  }

  // `net.online` is here because `card` shows the offline note according to `online()`.
  return { node, watches: ['accounts', 'net.online'], render }
}

/** The canvas is kept while the skin stays the same, so that redrawing doesn't make it flicker. */
function skinPreview(): (account: PublicAccount) => HTMLCanvasElement {
  let canvas = el('canvas')
  // Null equals no address, not even an empty one, so the first call makes the labelled canvas in
  // any case. With an empty address `drawSkin` only sets the size.
  let shown: string | null = null
  return ({ name, avatar, activeSkin }) => {
    const address = avatar ?? activeSkin?.url ?? ''
    if (address !== shown) {
      canvas = el('canvas', { class: 'player__skin', role: 'img' })
      drawSkin(canvas, address)
      shown = address
    }
    // Outside the condition, since the name can change while the address stays the same.
    canvas.setAttribute('aria-label', `Skin of ${name}`)
    return canvas
  }
}

function nobody({ ui, go }: PageContext): HTMLElement {
  const open = button({ label: 'Sign in…', tone: 'primary', onClick: () => ui.signIn() })
  open.dataset.probe = 'click'
  return emptyState({
    icon: 'user',
    title: 'Nobody is signed in',
    message: 'Sign in to see your skin here and to join servers.',
    action: netGate(open, { label: 'Signing in' }),
    secondary: button({ label: 'Account settings', onClick: () => go('settings', { section: 'accounts' }) }),
  })
}

/**
 * An account that needs a new sign-in gets that button in place of the two for skins. Switching
 * and signing out are offered either way.
 */
function actions({ id, needsSignIn }: PublicAccount, { api, ui, toast }: PageContext): Child[] {
  const refresh = async () => {
    const { ok } = await attempt(api.accounts.refreshSkin({ id }), { title: 'Couldn’t refresh the skin' })
    if (ok) toast.success('Skin refreshed', 'This is what other players see.')
  }
  const skin = needsSignIn
    ? // Only the game services know the skin, and they would refuse to answer.
      [
        netGate(
          button({ label: 'Sign in again…', icon: 'key', tone: 'primary', onClick: () => ui.signIn() }),
          { label: 'Signing in' },
        ),
      ]
    : [
        netGate(
          button({
            label: 'Change skin…',
            icon: 'palette',
            tone: 'primary',
            onClick: () => ui.skinChanger(),
          }),
          { label: 'Changing your skin' },
        ),
        netGate(button({ label: 'Refresh skin', icon: 'refresh', busy: true, onClick: refresh }), {
          label: 'Refreshing your skin',
        }),
      ]
  return [
    ...skin,
    button({ label: 'Switch account…', onClick: () => ui.accountSwitcher() }),
    button({ label: 'Sign out…', tone: 'quiet', onClick: () => ui.signOut(id) }),
  ]
}

/**
 * The first match wins. A pasted session that also has `needsRefresh` set reads Signed in for now,
 * because the promise of renewal is kept for other accounts.
 */
function signInState({ source, needsRefresh, needsSignIn }: PublicAccount): StatusItem {
  if (needsSignIn) return { text: 'Sign in again', tone: 'warn' }
  if (source === 'session') return { text: 'Signed in for now', tone: 'accent' }
  if (needsRefresh) return { text: 'Renews itself when you press Play', tone: 'warn' }
  return { text: 'Signed in', tone: 'ok' }
}

/**
 * `expiresAt` is compared with `Date.now()`, so it is in milliseconds. If it lies an hour ahead,
 * the text is Renews itself followed by the relative time; once it has passed, renewal is put off
 * until Play. A missing or zero value gives the dash.
 */
function end({ source, expiresAt, needsSignIn }: PublicAccount): string {
  if (needsSignIn) return 'Expired'
  if (source === 'session') return 'Until the session expires'
  if (!expiresAt) return UNKNOWN
  return expiresAt > Date.now()
    ? `Renews itself ${formatRelative(expiresAt)}`
    : 'Renews itself when you press Play'
}
