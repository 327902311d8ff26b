import { clearCaches, writeReport } from '../../app/common-actions.js'
import { attempt } from '../../app/state.js'
import { button, settingRow, storageRows } from '../../components/widgets/index.js'
import { el } from '../../core/dom.js'
import { pageContext, redrawSection } from './open-page.js'
import { sectionPanel, toggleRow } from './rows.js'

export function developer(): HTMLElement {
  const { api } = pageContext()
  const report = () => attempt(writeReport({ api }), { title: 'The report was not written' })
  return sectionPanel('Tools', 'None of this is needed for playing.', [
    toggleRow(
      'developer.enabled',
      'Developer mode',
      'Ctrl Shift D opens the developer tools, from the next start on.',
    ),
    toggleRow('developer.devToolsOnStart', 'Tools open at start', 'For faults that come early.'),
    toggleRow(
      'developer.mockApi',
      'Leave the launcher’s service alone',
      'No reports, and the server search answers from its own list.',
    ),
    toggleRow('developer.allowPrereleaseUpdater', 'Early versions', 'Updates before they are finished.'),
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
        onClick: () => attempt(api.diag.openDevTools(), { title: 'The tools didn’t open' }),
      }),
    }),
    settingRow({
      title: 'Report for a fault',
      hint: 'Versions, settings and the last log lines in one file.',
      control: button({ label: 'Write it', size: 'sm', busy: true, onClick: report }),
    }),
    settingRow({ title: 'Storage', control: storage(), stack: true }),
    settingRow({
      title: 'Start the launcher again',
      control: button({
        label: 'Restart',
        size: 'sm',
        onClick: () => attempt(api.app.relaunch(), { title: 'The launcher didn’t restart' }),
      }),
    }),
  ])
}

function storage(): HTMLElement {
  const { api } = pageContext()
  const container = el('div', { class: 'grid grid--tight' })
  const clear = async () => {
    await attempt(clearCaches({ api }), { title: 'The cache is still there' })
    redrawSection()
  }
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
