/*
 * Shows the course of a single ping in an element that the caller provides. `showPing` puts a
 * waiting line there, awaits the request that the caller has started and then replaces the line
 * with the result or an error. `pingResult` turns an answer into a line of facts, followed by a
 * button that saves the address or a note that it is already in the list.
 */
import type { AdHocPing } from '../../../../shared/records/servers.js'
import { addressOf } from '../../../../shared/server-address.js'
import { button, statusLine } from '../../components/widgets/index.js'
import { el, formatNumber, messageOf, setChildren } from '../../core/dom.js'
import * as toast from '../../core/toast.js'
import type { SavedServers } from './saved.js'

/** Shows what a pinged address answered, and offers to save it. */
function pingResult({ host, port, ping, exists }: AdHocPing, servers: SavedServers): HTMLElement[] {
  const address = addressOf({ host, port })
  // Read before `online` is checked, so `players` has to be present in a failed answer too.
  const { online, max } = ping.players
  const facts = ping.online
    ? [
        { text: address, data: true, tone: 'ok' as const },
        { text: `${formatNumber(online)}/${formatNumber(max)} players` },
        ping.version.name && { text: ping.version.name.replace(/§./g, '') },
        { text: `${ping.latencyMs} ms`, data: true },
      ]
    : [{ text: ping.error, tone: 'bad' as const }]
  const known = () => el('span', { class: 'note', text: 'In your list' })
  const save = button({
    label: 'Save',
    icon: 'plus',
    size: 'sm',
    busy: true,
    onClick: async () => {
      try {
        await servers.add({ address, name: address })
        // Reached only once the server has been added. After an error the button stays, and the
        // player can press it again.
        save.replaceWith(known())
      } catch (error) {
        toast.error('Couldn’t save the server', messageOf(error, 'Try again in a moment.'))
      }
    },
  })
  return [statusLine(facts), exists ? known() : save]
}

/** Shows that a ping is running, then its result. */
export async function showPing(
  place: HTMLElement,
  request: Promise<{ adHoc?: AdHocPing }>,
  servers: SavedServers,
  isCurrent = () => true,
): Promise<void> {
  const dots = el('span', { class: 'waiting-dots' }, [el('i'), el('i'), el('i')])
  setChildren(place, dots, el('span', { text: 'Pinging…' }))
  // Stays empty if the reply carries no `adHoc`, so that only the waiting line is taken away.
  let result: HTMLElement[] = []
  try {
    const { adHoc } = await request
    if (adHoc) result = pingResult(adHoc, servers)
  } catch (error) {
    result = [statusLine([{ text: messageOf(error, 'That address can’t be pinged.'), tone: 'bad' }])]
  }
  // Asked after the wait, because a newer ping may have taken over the place by then.
  if (isCurrent()) setChildren(place, result)
}
