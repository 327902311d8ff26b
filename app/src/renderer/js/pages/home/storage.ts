/*
 * Measures the launcher's folders through the API and lists their sizes, with a button that clears
 * the cache. The region watches no state: a measurement starts when `render` is called, and again
 * after the cache was cleared.
 */
import type { CacheSizes } from '../../../../shared/records/shell.js'
import { clearCaches } from '../../app/common-actions.js'
import type { PageContext } from '../../app/context.js'
import { attempt } from '../../app/state.js'
import { button, storageRows } from '../../components/widgets/index.js'
import { el, formatBytes, setChildren, setText } from '../../core/dom.js'
import type { Region } from '../region.js'

/** Shows what uses the disk space. Measuring takes a moment, so it is done once per visit. */
export function storage(context: PageContext): Region {
  const total = el('strong')
  const clear = button({
    label: 'Clear cache',
    icon: 'trash',
    size: 'sm',
    busy: true,
    onClick: async () => {
      const { ok } = await attempt(clearCaches(context), { title: 'Couldn’t clear the cache' })
      // Measures again only after success. If clearing failed, the sizes on the page stay as they
      // are.
      if (ok) await loadStorage()
    },
  })
  const body = el('div', { class: 'storage' })
  const node = el('section', { class: 'glass panel' }, [
    el('div', { class: 'panel__head' }, [
      el('h2', { text: 'Storage' }),
      el('span', { class: 'spacer' }),
      total,
      clear,
    ]),
    body,
  ])

  async function loadStorage(): Promise<void> {
    // Removes the old total first, so that it doesn't stand beside the placeholder or, if
    // measuring fails, beside the note.
    setText(total, '')
    setChildren(body, el('div', { class: 'skeleton' }))
    try {
      // Awaited inside the `try`, so a rejected request ends in the note below and not in an
      // unhandled rejection.
      renderStorage(await context.api.diag.cacheSize())
    } catch {
      setChildren(body, el('p', { class: 'note', text: 'The launcher couldn’t measure its folders.' }))
    }
  }

  function renderStorage(sizes: CacheSizes): void {
    setText(total, formatBytes(sizes.total))
    setChildren(
      body,
      storageRows(sizes),
      el('p', {
        class: 'note',
        text: 'Clearing the cache never touches your worlds. Files come back when they are needed.',
      }),
    )
  }

  return { node, watches: [], render: () => void loadStorage() }
}
