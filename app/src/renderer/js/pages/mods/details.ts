/*
 * Collects what is known about one mod and opens a dialog with it. The list's record is combined
 * with a new inspection of the file, the body is built from the result, and the dialog's buttons
 * hand over to the file helpers. The content is a snapshot: nothing here redraws it if the mod
 * changes while the dialog is open.
 */
import { loaderName } from '../../../../shared/loader-name.js'
import { withoutTurns } from '../../../../shared/reading-direction.js'
import type { ListedMod, ModInspection } from '../../../../shared/records/mods.js'
import type { PageContext } from '../../app/context.js'
import { kv, statusLine } from '../../components/widgets/index.js'
import { el, formatBytes, formatDate, icon } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import { copyName, reveal } from './files.js'
import { monogram } from './library.js'

const MAX_AUTHORS = 3

/** Shows everything that is known about a mod. If it can't be read again, the list's values are shown. */
export async function showModDetails(mod: ListedMod, context: PageContext): Promise<void> {
  // A failed inspection becomes an empty object, so the dialog opens either way.
  const inspection: Partial<ModInspection> = await context.api.mods
    .inspect({ id: mod.fileName })
    .catch(() => ({}))
  // These values come from the list's record, even if the inspection carries them too.
  const { displayName, fileName, size, modified, description, error, flagged } = mod
  // The later spread wins: each key that the inspection has replaces the list's value, and an
  // empty inspection replaces none.
  const { loader, version, authors, mcVersions, mixinCount } = { ...mod, ...inspection }
  // Blank names go before the cut, so they don't use up a place: '', A, B, C, D gives “A, B, C”.
  // If no name is left, the dialog says that the author is unknown.
  const makers = authors.filter(Boolean).slice(0, MAX_AUTHORS).join(', ')

  const mark = el('span', { class: 'mod-icon', 'aria-hidden': 'true' }, monogram(displayName))
  // The letters are in place first, and return if the image can't be loaded.
  if (mod.icon) {
    const letters = () => mark.replaceChildren(monogram(displayName))
    mark.replaceChildren(el('img', { src: mod.icon, alt: '', draggable: 'false', onError: letters }))
  }

  const body = el('div', { class: 'mod-details' }, [
    el('div', { class: 'mod-details__head' }, [
      mark,
      el('div', {}, [
        el('p', { text: makers ? `By ${makers}` : 'Author unknown' }),
        statusLine([
          { text: loaderName(loader), tone: 'accent' },
          version ? { text: version, data: true } : null,
          { text: formatBytes(size), data: true },
          flagged && (mod.blocked ? { text: 'Blocked', tone: 'bad' } : { text: 'Flagged', tone: 'warn' }),
        ]),
      ]),
    ]),
    el('div', { class: 'mod-details__sections' }, [
      section('Identity', [
        ['Mod id', mod.modId],
        ['Loader', loader === 'unknown' ? null : loaderName(loader)],
        ['File', withoutTurns(fileName)],
      ]),
      section('Fits', [
        ['Versions', mcVersions?.filter(Boolean).join(', ')],
        ['Mixins', mixinCount || null],
      ]),
      section('File', [
        ['Size', formatBytes(size)],
        ['Changed', modified ? formatDate(modified) : null],
      ]),
    ]),
    description
      ? el('section', {}, [el('h3', { text: 'Description' }), el('p', { text: description })])
      : null,
    error ? note('alert', 'This file can’t be read', error) : null,
    flagged
      ? note(
          'alert',
          `${flagged.label} isn’t welcome everywhere`,
          `It was found by “${flagged.evidence || 'its name'}”. ${
            mod.blocking
              ? 'Servers don’t allow clients like this, so it stays off.'
              : 'Many servers ban players for it. You decide whether it stays on.'
          }`,
        )
      : null,
  ])

  // The dialog isn't awaited, so the caller's promise settles without waiting for the player to
  // close it.
  void modal.open({
    name: 'mod-details',
    title: displayName,
    width: 'wide',
    body,
    cancelLabel: false,
    confirmLabel: 'Close',
    actions: [
      { label: 'Show in folder', icon: 'folder-open', tone: 'quiet', onClick: () => reveal(mod, context) },
      { label: 'Copy file name', icon: 'copy', tone: 'quiet', onClick: () => copyName(fileName) },
    ],
  })
}

/**
 * An undefined value, an empty string and zero all become null, so kv gets a single form of “no
 * value”. Callers can therefore pass optional fields as they are.
 */
function section(title: string, rows: Parameters<typeof kv>[0]): HTMLElement {
  return el('section', {}, [
    el('h3', { text: title }),
    kv(rows.map(([label, value]) => [label, value || null])),
  ])
}

/**
 * Unreadable files and flags share this box, so both carry the kind 'warn'.
 */
function note(name: string, title: string, text: string): HTMLElement {
  return el('div', { class: 'notice', dataset: { kind: 'warn' } }, [
    icon(name),
    el('div', { class: 'notice__body' }, [el('strong', { text: title }), el('p', { text })]),
  ])
}
