import type { PageContext, PageView } from '../../app/context.js'
import { netGate } from '../../components/net-gate.js'
import { button, pageHead } from '../../components/widgets/index.js'
import { directory } from './directory.js'
import { quickConnect } from './quick-connect.js'
import { savedServers } from './saved.js'
import { savedPanel } from './saved-panel.js'

const MINUTE_MS = 60_000

export function mount(host: HTMLElement, context: PageContext): PageView {
  const { store, params } = context
  const servers = savedServers(context, render)
  const quick = quickConnect(context, servers)
  const saved = savedPanel(context, servers)
  const finder = directory(context, servers)
  // Until the saved servers are there, it would be where they appear.
  finder.node.hidden = true

  function render(): void {
    quick.update()
    saved.update()
    finder.update()
    finder.node.hidden = false
  }

  const pingAll = button({ label: 'Ping all', icon: 'refresh', busy: true, onClick: servers.pingAll })
  const add = button({ label: 'Add a server…', icon: 'plus', onClick: servers.openAddDialog })
  add.dataset.probe = 'click'
  host.append(
    pageHead({
      eyebrow: 'Play together',
      title: 'Servers',
      blurb: 'See who is on, then join with one click.',
      actions: [netGate(pingAll, { label: 'Pinging your servers' }), add],
    }),
    quick.node,
    saved.node,
    finder.node,
  )
  quick.update()
  void servers.load()
  if (params.action === 'add') {
    // Clear the parameters now, so that rebuilding the page doesn't ask again.
    context.router.setParams('servers', {}, { replace: true })
    void servers.openAddDialog()
  }

  const showPings = () => {
    quick.update()
    saved.update({ mayMove: false })
  }
  // Results grow old while the page is open.
  const clock = setInterval(showPings, MINUTE_MS)
  const stops = [
    () => clearInterval(clock),
    store.subscribe('instances', quick.update),
    store.subscribe('serverPings', showPings),
    // A server counts as played if the game has got there.
    store.subscribe('play', () => void servers.load()),
  ]
  return {
    destroy() {
      finder.destroy()
      for (const stop of stops) stop()
    },
  }
}
