import type { PublicAccount } from '../../../../shared/records/accounts.js'
import { playAs } from '../../app/common-actions.js'
import { attempt, store } from '../../app/state.js'
import { avatar, button, chip, emptyState, kv, settingRow } from '../../components/widgets/index.js'
import { el, formatRelative } from '../../core/dom.js'
import { success } from '../../core/toast.js'
import { pageContext, redrawSection } from './open-page.js'
import { sectionPanel } from './rows.js'

const KINDS = { microsoft: 'Microsoft', session: 'Pasted session' }

export function accounts(): HTMLElement {
  const { ui } = pageContext()
  const { accounts: all = [], activeId } = store.state.accounts
  const active = all.find(({ id }) => id === activeId)
  const toolbar = settingRow({
    title: 'Accounts on this computer',
    hint: 'Sign in or out, change a skin, or choose who plays.',
    control: el('div', { class: 'setting__controls' }, [
      button({
        label: 'Add an account…',
        icon: 'plus',
        size: 'sm',
        onClick: async () => {
          await ui.signIn()
          redrawSection()
        },
      }),
      button({ label: 'Refresh', icon: 'refresh', size: 'sm', busy: true, onClick: refresh }),
      button({ label: 'Switch…', size: 'sm', onClick: () => ui.accountSwitcher() }),
    ]),
  })
  const list =
    all.length > 0
      ? el(
          'div',
          { class: 'listing' },
          all.map(account => accountRow(account, account.id === activeId)),
        )
      : emptyState({
          icon: 'user',
          title: 'Nobody is signed in',
          message: 'Sign in with Microsoft to play on servers and to keep your skin.',
          action: button({ label: 'Sign in…', tone: 'primary', onClick: () => ui.signIn() }),
        })
  return el('div', { class: 'grid' }, [
    sectionPanel('Signed in', 'Each account keeps its own skin.', [toolbar, list]),
    sectionPanel('Good to know', 'You sign in on Microsoft’s own page.', [
      kv([
        ['Your password', 'Never reaches the launcher'],
        ['What is kept', 'An encrypted key, on this computer only'],
        ['Who plays', active?.name],
      ]),
    ]),
  ])
}

function accountRow(account: PublicAccount, isActive: boolean): HTMLElement {
  const { id, name, source, lastLogin, needsSignIn } = account
  const since = lastLogin ? `signed in ${formatRelative(lastLogin)}` : 'not used yet'
  const context = pageContext()
  const { ui } = context
  const use = () => attempt(playAs(context, account), { title: 'Couldn’t switch account' })
  return el('div', { class: 'listing__item' }, [
    avatar(account, 'sm'),
    el('div', { class: 'listing__text' }, [
      el('strong', { text: name }),
      el('span', {
        text: `${KINDS[source] ?? 'Account'} · ${needsSignIn ? 'sign in again' : since}`,
      }),
    ]),
    isActive ? chip('In use', 'ok') : button({ label: 'Use', size: 'sm', busy: true, onClick: use }),
    button({ label: 'Skin…', tone: 'quiet', size: 'sm', onClick: () => ui.skinChanger(id) }),
    button({
      label: 'Sign out…',
      tone: 'quiet',
      size: 'sm',
      onClick: async () => {
        await ui.signOut(id)
        redrawSection()
      },
    }),
  ])
}

async function refresh(): Promise<void> {
  const list = await attempt(pageContext().api.accounts.list(), { title: 'Couldn’t refresh the accounts' })
  if (!list.ok) return
  store.patch({ accounts: list.value })
  success('The accounts are up to date')
  redrawSection()
}
