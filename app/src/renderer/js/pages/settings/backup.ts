/** Exports, imports and resets the settings. */

import { exportSettings, importSettings } from '../../app/common-actions.js'
import { attempt } from '../../app/state.js'
import { button, kv, panel } from '../../components/widgets/index.js'
import { el } from '../../core/dom.js'
import { confirm } from '../../core/modal.js'
import { success } from '../../core/toast.js'
import { pageContext, redrawSection } from './open-page.js'

const RESET_WORD = 'reset'

export function backup(): HTMLElement {
  const { api, store } = pageContext()
  const { dataDir, instanceDir } = store.state.app
  const folders = store.state.instances.list.map(({ gameDir }) => gameDir)
  const elsewhere = [...new Set(folders)].filter(folder => !isInside(folder, instanceDir))
  const open = (target = '') => attempt(api.app.openPath({ target }), { title: 'Couldn’t open the folder' })
  return panel({
    title: 'Backup and reset',
    blurb: 'Your settings in one small file, for another computer or a rainy day.',
    body: [
      topic(
        'Settings in a file',
        'A backup of your choices on these pages. It leaves out accounts, worlds, and where you play and keep your files.',
        [
          el('div', { class: 'row' }, [
            button({
              label: 'Export settings…',
              icon: 'upload',
              busy: true,
              tone: 'primary',
              onClick: () => attempt(exportSettings({ api }), { title: 'Couldn’t export the settings' }),
            }),
            button({
              label: 'Import…',
              icon: 'download',
              busy: true,
              onClick: () => attempt(importSettings({ api }), { title: 'Couldn’t import the settings' }),
            }),
          ]),
        ],
      ),
      el('div', { class: 'divider' }),
      topic(
        'Reset all settings',
        'Every choice on these pages goes back to default. Worlds, mods, accounts and the game folder stay.',
        [button({ label: 'Reset all settings…', icon: 'refresh', onClick: resetAll })],
      ),
      el('div', { class: 'divider' }),
      topic(
        'Folders',
        'Where the launcher keeps its files, and the game its worlds. To save your worlds, copy all of these.',
        [
          kv([
            ['Launcher', dataDir],
            ['Instances', instanceDir],
            ...elsewhere.map(folder => ['Worlds', folder] as const),
          ]),
          el('div', { class: 'row' }, [
            button({
              label: 'Open launcher folder',
              icon: 'folder',
              size: 'sm',
              onClick: () => open(dataDir),
            }),
            button({
              label: 'Open instances folder',
              icon: 'folder',
              size: 'sm',
              onClick: () => open(instanceDir),
            }),
          ]),
        ],
      ),
    ],
  })
}

function isInside(path: string, folder = ''): boolean {
  return path.startsWith(folder) && /^[\\/]/.test(path.slice(folder.length))
}

/** A heading, a sentence and their content. The search finds it like any other row. */
function topic(title: string, hint: string, body: readonly HTMLElement[]): HTMLElement {
  return el('div', { class: 'setting settings-topic' }, [
    el('h3', { class: 'setting__title', text: title }),
    el('p', { class: 'setting__hint', text: hint }),
    ...body,
  ])
}

async function resetAll(): Promise<void> {
  const agreed = await confirm({
    name: 'reset-all',
    title: 'Reset all settings?',
    message:
      'Theme, memory, sounds and everything else on these pages go back to default. <strong>Worlds, mods, accounts, the game folder and what you’ve chosen under Privacy stay.</strong>',
    requireText: RESET_WORD,
    confirmLabel: 'Reset all',
    tone: 'danger',
    onConfirm: () => true,
  })
  if (!agreed) return
  const done = await attempt(pageContext().api.settings.resetAll(), { title: 'Couldn’t reset the settings' })
  if (!done.ok) return
  success('All settings are back to default')
  redrawSection()
}
