/*
 * Draws one row per account, with a chip on the one in use and a button on the others that
 * switches to it. A switch doesn't touch the rows itself: they are redrawn when `accounts` changes
 * in the store.
 */
import type { PublicAccount } from '../../../../shared/records/accounts.js'
import { playAs } from '../../app/common-actions.js'
import type { PageContext } from '../../app/context.js'
import { attempt, store } from '../../app/state.js'
import { avatar, button, chip, panel, tipWhenCut } from '../../components/widgets/index.js'
import { el, redraw } from '../../core/dom.js'
import type { Region } from '../region.js'

/** Lists all accounts. Hidden if there are none. */
export function accountsPanel(context: PageContext): Region {
  const { ui } = context
  const use = (account: PublicAccount) =>
    attempt(playAs(context, account), { title: 'Couldn’t switch account' })
  const list = el('div', { class: 'listing' })
  const node = panel({
    title: 'Accounts',
    blurb: 'Each one keeps its own skin and its own place on servers.',
    actions: [button({ label: 'Add an account…', icon: 'plus', size: 'sm', onClick: () => ui.signIn() })],
    body: list,
  })

  function render(): void {
    const { accounts, activeId } = store.state.accounts
    node.hidden = accounts.length === 0
    redraw(
      list,
      accounts.map(account => row(account, account.id === activeId)),
    )
  }

  // Without an active account no id matches, and every row gets the button.
  function row(account: PublicAccount, isActive: boolean): HTMLElement {
    const { name, uuid, source, needsSignIn } = account
    // Conditions that fail leave false here, and the filter below drops them along with an empty
    // id. A pasted session that still works reads as its id, then game session, with a dot
    // between.
    const facts = [uuid, source === 'session' && 'game session', needsSignIn && 'sign in again']
    return el('div', { class: 'listing__item' }, [
      avatar(account, 'sm'),
      el('div', { class: 'listing__text' }, [
        tipWhenCut(el('strong', { text: name })),
        tipWhenCut(el('span', { text: facts.filter(Boolean).join(' · ') })),
      ]),
      isActive
        ? chip('In use', 'ok')
        : button({ label: 'Use', size: 'sm', busy: true, onClick: () => use(account) }),
    ])
  }

  return { node, watches: ['accounts'], render }
}
