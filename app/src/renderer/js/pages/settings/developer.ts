/*
 * Builds the section with tools for finding problems: toggles, and buttons that call the back end
 * through the page's `api`. Those calls go through `attempt`, which gets the title of the message
 * for a failure, or `silent` when the player needn't know. The storage block is put in place empty
 * and fills itself once the sizes have arrived.
 */
import { clearCaches, writeReport } from '../../app/common-actions.js'
import { attempt } from '../../app/state.js'
import { button, settingRow, storageRows } from '../../components/widgets/index.js'
import { el } from '../../core/dom.js'
import { pageContext, redrawSection } from './open-page.js'
import { sectionPanel, toggleRow } from './rows.js'

export function developer(): HTMLElement {
  const { api } = pageContext()
  // A function and not a promise, so the report is written at the click and not while the section
  // is drawn.
  const report = () => attempt(writeReport({ api }), { title: 'Couldn’t save the report' })
  return sectionPanel('Tools', 'None of this is needed for playing.', [
    toggleRow(
      'developer.enabled',
      'Developer mode',
      'Ctrl Shift D opens the developer tools after a restart.',
    ),
    toggleRow('developer.devToolsOnStart', 'Open the tools at startup', 'For problems during startup.'),
    toggleRow(
      'developer.mockApi',
      'Work without the launcher’s service',
      'No reports, and the server search answers from its own list.',
    ),
    toggleRow('developer.allowPrereleaseUpdater', 'Early versions', 'Get updates before they’re finished.'),
    toggleRow(
      'developer.showFpsMeter',
      'Show frames per second',
      'In the corner of the window, in developer mode.',
    ),
    settingRow({
      title: 'Developer tools',
      control: button({
        label: 'Open',
        size: 'sm',
        onClick: () => attempt(api.diag.openDevTools(), { title: 'Couldn’t open the tools' }),
      }),
    }),
    settingRow({
      title: 'Problem report',
      hint: 'Versions, settings and the last log lines in one file.',
      control: button({ label: 'Save it', size: 'sm', busy: true, onClick: report }),
    }),
    settingRow({ title: 'Storage', control: storage(), stack: true }),
    settingRow({
      title: 'Restart the launcher',
      control: button({
        label: 'Restart',
        size: 'sm',
        onClick: () => attempt(api.app.relaunch(), { title: 'Couldn’t restart the launcher' }),
      }),
    }),
  ])
}

function storage(): HTMLElement {
  const { api } = pageContext()
  const container = el('div', { class: 'grid grid--tight' })
  // Redraws whether or not clearing worked. That builds a new storage block, which asks for the
  // sizes again, so the numbers are those after clearing.
  const clear = async () => {
    await attempt(clearCaches({ api }), { title: 'Couldn’t clear the cache' })
    redrawSection()
  }
  // The container is returned before this answer arrives. If the call fails, it stays empty, and
  // the button for clearing is missing too.
  void attempt(api.diag.cacheSize(), { silent: true }).then(sizes => {
    if (!sizes.ok) return
    container.append(
      ...storageRows(sizes.value),
      el(
        'div',
        { class: 'row' },
        button({ label: 'Clear the cache', size: 'sm', busy: true, onClick: clear }),
      ),
    )
  })
  return container
}
