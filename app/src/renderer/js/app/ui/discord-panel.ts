/*
 * Shows the state of the player's Discord link in a dialog, with buttons to link, cancel, sync
 * roles and unlink. `discordPanel` owns the dialog's body and redraws it through `render` when
 * `discord` or `badges` change in the store. `content` chooses between three views by what the
 * store says about the link. The handlers in those views leave their result in the module's
 * `discordNotice` by way of `tell`, which draws again at once.
 */
import type { DiscordLink, PendingLink } from '../../../../shared/records/discord.js'
import { earnedIn } from '../../components/badge-wall.js'
import { type ButtonOptions, button, copyRow, panel, statusLine } from '../../components/widgets/index.js'
import { type Child, el, formatCount, messageOf, redraw, setAgeingText } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import { openLink } from '../common-actions.js'
import { attempt, patch, refresh, store } from '../state.js'
import { context } from './current.js'
import { expiryLabel } from './expiry-label.js'

interface Notice {
  /** `waiting` is only shown while the link is waiting. */
  kind: 'ok' | 'info' | 'waiting' | 'error'
  text: string
}

const NO_REASON = 'Discord gave no reason. Try again later.'

/** The result of the last action. It is still shown when the panel is opened again. */
let discordNotice: Notice | null = null

/** Links the player's Discord account, and keeps its roles in step with the badges. */
export async function discordPanel(): Promise<void> {
  const { api } = context()
  const body = el('div', { class: 'grid' })
  // `render` hands itself to the content, so that the handlers in there can redraw after they
  // change the notice.
  const render = () => redraw(body, content(render))
  render()
  const stop = store.subscribe(['discord', 'badges'], render)
  // The dialog is there at once, so that a second click can't open another one.
  api.discord.status().then(
    status => patch({ discord: status }),
    () => {},
  )
  await modal.open({
    name: 'discord',
    title: 'Discord',
    icon: 'discord',
    body,
    cancelLabel: false,
    confirmLabel: 'Done',
  })
  // `modal.open` settles when the dialog closes. Without this call the store would go on redrawing
  // a body that is no longer on show.
  stop()
  void refresh().catch(() => null)
}

function content(render: () => void): Child[] {
  const { configured, linked, pending } = store.state.discord
  // Only hides the notice and leaves `discordNotice` as it is, since this function draws and
  // changes nothing. The next click on `Link Discord` clears it.
  const notice = discordNotice?.kind === 'waiting' && !pending ? null : discordNotice
  // `pending` wins over `linked`, and `notLinked` remains when neither is set. As long as
  // `configured` isn't exactly true, the button to link is disabled and a note says why.
  return [
    header(linked, pending),
    ...(pending
      ? waiting(pending, render)
      : linked
        ? whileLinked(linked, render)
        : notLinked(configured === true, render)),
    notice &&
      el('p', {
        class: notice.kind === 'error' ? 'modal__error' : 'note',
        role: notice.kind === 'error' ? 'alert' : 'status',
        text: notice.text,
      }),
  ]
}

function header(linked?: DiscordLink | null, pending?: PendingLink | null): HTMLElement {
  const words = linked
    ? `Linked as ${linked.username || linked.id}`
    : pending
      ? 'Waiting for your answer'
      : 'Not linked'
  return panel({
    tight: true,
    plain: true,
    body: el('div', { class: 'row' }, [
      el('span', { class: `dot dot--${linked ? 'ok' : pending ? 'warn' : 'idle'}` }),
      statusLine([
        words,
        linked?.mc?.name && `plays as ${linked.mc.name}`,
        formatCount(earnedIn(store.state.badges), 'badge'),
      ]),
    ]),
  })
}

function waiting({ url, expiresAt, isOpen }: PendingLink, render: () => void): Child[] {
  const { api } = context()
  // The notice goes only if the cancelling worked. After a failure it stays as it was.
  const cancel = async () => {
    const { ok } = await attempt(api.discord.cancel(), { title: 'Couldn’t cancel the link' })
    if (ok) tell(null, render)
  }
  const ending = el('span', { class: 'note' })
  // Passed as a function, so that the text can be worked out again as time goes by. With 330
  // seconds left it reads `Ends in 5 minutes`, and below 90 seconds `Ends in a moment`.
  setAgeingText(ending, () => `Ends ${expiryLabel(expiresAt)}`)
  return [
    ...(isOpen
      ? [
          el('p', {
            text: 'Say yes to the link on the page that opened, then come back. This updates by itself.',
          }),
        ]
      : [
          el('p', {
            text: 'No program on this computer opened the page. Open its address on any device, and say yes to the link there. This updates by itself.',
          }),
          copyRow('Address', url),
        ]),
    el('div', { class: 'row' }, [
      small({
        label: isOpen ? 'Open the page again' : 'Try to open it again',
        icon: 'external',
        disabled: !url,
        onClick: () => attempt(openLink({ api }, url), { title: 'Couldn’t open the page' }),
      }),
      small({ label: 'Cancel', icon: 'close', tone: 'quiet', onClick: cancel }),
      ending,
    ]),
  ]
}

function whileLinked({ roles, rolesSyncedAt }: DiscordLink, render: () => void): Child[] {
  const { api } = context()
  // The compact label doesn't say whether a time is past, so the next line adds `ago`: three hours
  // after a sync, `3h` becomes `, synced 3h ago`. Under 90 seconds the label is `now`, which has
  // to become `just now`. Without a time both strings are empty.
  const since = rolesSyncedAt ? expiryLabel(rolesSyncedAt, true) : ''
  const age = since && `, synced ${since === 'now' ? 'just now' : `${since} ago`}`
  const sync = async () => {
    // Turns a rejection into a reply with `ok: false`, so that one branch below reports both kinds
    // of failure. Such a reply has no `status`, which is why the next step asks with `in`.
    const reply = await api.discord
      .refresh()
      .catch(error => ({ ok: false as const, detail: messageOf(error, NO_REASON) }))
    // Comes before the check of `ok`, because a reply that failed can also carry a status, and the
    // panel should show it.
    if ('status' in reply) patch({ discord: reply.status })
    if (!reply.ok) tell({ kind: 'error', text: reply.detail ?? NO_REASON }, render)
    else if (reply.granted.length === 0) tell({ kind: 'ok', text: 'Your roles are up to date.' }, render)
    else tell({ kind: 'ok', text: `You were given ${formatCount(reply.granted.length, 'role')}.` }, render)
  }
  // The notice is set only after success, so a failed attempt doesn't claim that the account is
  // unlinked.
  const unlink = async () => {
    const { ok } = await attempt(api.discord.unlink(), { title: 'Couldn’t unlink the account' })
    if (ok) tell({ kind: 'info', text: 'The account is no longer linked.' }, render)
  }
  return [
    el('p', {
      text:
        roles.length > 0
          ? `You have ${formatCount(roles.length, 'role')} from your badges${age}.`
          : 'No roles from your badges yet.',
    }),
    el('div', { class: 'row' }, [
      small({ label: 'Sync roles', icon: 'refresh', busy: true, onClick: sync }),
      invitation(),
      small({ label: 'Unlink', icon: 'unlink', tone: 'danger', busy: true, onClick: unlink }),
    ]),
  ]
}

function notLinked(canLink: boolean, render: () => void): Child[] {
  const { api } = context()
  // Clearing an old notice redraws the body and so replaces the button that was clicked. Without
  // an old notice that step is skipped, and the button stays in place during the call.
  const link = async () => {
    // Only then, because the new button wouldn't be busy.
    if (discordNotice) tell(null, render)
    try {
      const { started, isOpen } = await api.discord.link()
      const text = started ? 'Continue in your browser.' : 'You’ve already started. Continue in your browser.'
      // If no page was opened, there is no notice: `Continue in your browser` would contradict the
      // waiting view, which then shows the address to copy.
      tell(isOpen ? { kind: 'waiting', text } : null, render)
    } catch (error) {
      tell({ kind: 'error', text: messageOf(error, NO_REASON) }, render)
    }
  }
  return [
    el('p', {
      text: 'Link your account, and the badges you earn here become roles on the server’s Discord.',
    }),
    el('div', { class: 'row' }, [
      small({
        label: 'Link Discord',
        icon: 'link',
        tone: 'primary',
        busy: true,
        disabled: !canLink,
        onClick: link,
      }),
      invitation(),
    ]),
    canLink
      ? null
      : el('p', {
          class: 'note',
          text: 'This launcher isn’t connected to Discord yet, so nothing can be linked.',
        }),
  ]
}

function invitation(): HTMLElement | null {
  const { discordInvite } = store.state.app
  if (!discordInvite) return null
  return small({
    label: 'Open the server’s Discord',
    icon: 'external',
    onClick: () => attempt(openLink(context(), discordInvite), { title: 'Couldn’t open the page' }),
  })
}

function small(options: ButtonOptions): HTMLButtonElement {
  // `options` is spread last, so a caller's own `size` would win.
  return button({ size: 'sm', ...options })
}

/**
 * Sets the variable before drawing, because `content` reads it from there. Null removes the
 * notice.
 */
function tell(notice: Notice | null, render: () => void): void {
  discordNotice = notice
  render()
}
