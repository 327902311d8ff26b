/*
 * Puts two panels together: recent sessions, and storage with its actions. All of it is rebuilt
 * from the store at each render, and only the outer section is kept. The buttons hand their
 * promises to `attempt`, along with the title to use for a failure.
 */
import { writeReport } from '../../app/common-actions.js'
import type { PageContext } from '../../app/context.js'
import { attempt, store } from '../../app/state.js'
import { sessionList } from '../../components/session-list.js'
import { button, kv, panel } from '../../components/widgets/index.js'
import { el, formatHours, redraw } from '../../core/dom.js'
import type { Region } from '../region.js'

/**
 * The list is cut to this many from its start: of 20 sessions, the first 8 in the store's order
 * are shown.
 */
const SESSIONS_SHOWN = 8

/** What is stored on this computer: the latest sessions, and where the files are. */
export function computer(context: PageContext): Region {
  const { api } = context
  const node = el('section', { class: 'computer' })

  function render(): void {
    const { packaged, dataDir, version } = store.state.app
    // The defaults cover statistics that have not been read yet: no sessions gives the note in
    // place of the list, and zero playtime is formatted as usual. They apply to undefined, not to
    // null.
    const { sessions = [], totalPlaytimeMs = 0 } = store.state.stats
    redraw(
      node,
      el('div', { class: 'section__head' }, [
        el('h2', { text: 'On this computer' }),
        el('span', { class: 'spacer' }),
        el('span', { class: 'section__count', text: packaged ? 'Installed launcher' : 'Working copy' }),
      ]),
      el('div', { class: 'duo' }, [
        panel({
          title: 'Recent sessions',
          plain: true,
          body:
            sessions.length > 0
              ? sessionList(sessions.slice(0, SESSIONS_SHOWN))
              : el('p', { class: 'note', text: 'Your games will be listed here.' }),
        }),
        panel({
          title: 'Storage',
          plain: true,
          body: [
            kv([
              ['Folder', dataDir],
              ['Launcher', version],
              ['Skins', 'Kept for offline play'],
              ['Played', `${formatHours(totalPlaytimeMs)} in all`],
            ]),
            el('div', { class: 'row' }, [
              button({
                label: 'Open folder',
                icon: 'folder-open',
                size: 'sm',
                // Uses the folder as it was when this button was drawn.
                onClick: () =>
                  attempt(api.app.openPath({ target: dataDir ?? '' }), { title: 'Couldn’t open the folder' }),
              }),
              button({
                label: 'Save a report',
                icon: 'scroll',
                size: 'sm',
                busy: true,
                onClick: () => attempt(writeReport(context), { title: 'Couldn’t save the report' }),
              }),
            ]),
          ],
        }),
      ]),
    )
  }

  return { node, watches: ['stats', 'instances.list'], render }
}
