/*
 * Builds the element that stands for one installed mod and keeps it in step with the mod's record.
 * The elements are made once; one update function fills them at creation and on later calls, and
 * stores the record in a variable that the handlers share. Handlers and menu entries read that
 * variable when they run, so they act on the latest record, while the id they hand to the mod list
 * stays fixed. Switching and removing go through that list, whereas details, folder and clipboard
 * actions go to helper functions.
 */
import { loaderName } from '../../../../shared/loader-name.js'
import { withoutTurns } from '../../../../shared/reading-direction.js'
import type { FlagHit, ListedMod } from '../../../../shared/records/mods.js'
import type { PageContext } from '../../app/context.js'
import {
  button,
  type GridItem,
  LAUNCHER_MARK_SRC,
  moreButton,
  tipWhenCut,
  toggle,
} from '../../components/widgets/index.js'
import * as menu from '../../core/contextmenu.js'
import {
  el,
  formatBytes,
  formatRelative,
  icon,
  setAgeingText,
  setAttributes,
  setChildren,
  setText,
} from '../../core/dom.js'
import { showModDetails } from './details.js'
import { copyName, reveal } from './files.js'
import type { InstalledMod, InstalledMods } from './installed.js'
import { compactMc, type View } from './library.js'

const DESCRIPTION_LENGTH = 220 // characters
const UNKNOWN = '—'

/** One mod with its switch, as a tile or as a row. Its elements stay when the mod changes. */
export function modCard(
  { id, mod: first }: InstalledMod,
  view: View,
  mods: InstalledMods,
  context: PageContext,
): GridItem<InstalledMod> {
  const isTile = view === 'grid'
  let mod = first
  // Undefined means that no picture has been drawn yet, by which update recognises its first call.
  // After that it holds the icon that showPicture drew last.
  let picture: string | null | undefined

  const mark = el('span', { class: 'mod-icon' })
  const name = el('h3', { class: 'mod-card__name' })
  const flag = el('span', { class: 'mod-card__flag chip' })
  const version = tipWhenCut(el('span', { class: 'mod-card__version chip chip--data' }))
  const facts = tipWhenCut(el('span', { class: 'mod-card__facts' }))
  const meta = el('div', { class: 'mod-card__meta' }, [version, facts])
  const title = el('div', { class: 'mod-card__title' }, [name, flag])

  const switching = toggle({
    async onChange(on) {
      // This also settles when the player turns down the warning or the request fails, so the
      // switch is then set from the record and not from `on`.
      await mods.setEnabled(id, on)
      // The player may have decided against it.
      switching.setValue(mod.enabled)
    },
  })
  // `aria-disabled` only announces the state. With the real `disabled` attribute the button
  // couldn't be pressed, and a press is what opens the explanation.
  const blocked = el(
    'button',
    { type: 'button', class: 'pill pill--bad', 'aria-disabled': 'true', onClick: explainFlag },
    [icon('lock'), el('span', { text: 'Blocked' })],
  )
  const description = el('p')
  const trouble = el('p', { class: 'mod-card__error' })
  const time = el('span', { class: 'mod-card__time' })
  const details = button({ label: 'Details', size: 'sm', tone: 'quiet', busy: true, onClick: showDetails })
  const why = button({ label: 'Why?', size: 'sm', tone: 'quiet', onClick: explainFlag })
  const more = moreButton(entries)

  const node = el(
    'article',
    {
      class: isTile ? 'mod-card' : 'mod-card mod-card--list',
      onContextMenu: (event: MouseEvent) => menu.openAtEvent(event, entries()),
    },
    [
      el('div', { class: 'mod-card__head' }, [
        mark,
        el('div', { class: 'mod-card__names' }, [title, isTile && meta]),
        switching,
        blocked,
      ]),
      !isTile && meta,
      isTile && description,
      isTile && trouble,
      el('div', { class: 'mod-card__foot' }, [time, el('span', { class: 'spacer' }), why, details, more]),
    ],
  )

  function update(next: InstalledMod): void {
    // The first call brings the very object that `mod` already holds, so comparing records alone
    // would skip it; `picture` is still undefined then and lets it through. Later calls with the
    // same object stop here, so a changed mod has to arrive as a new object: a record edited in
    // place wouldn't be drawn.
    if (next.mod === mod && picture !== undefined) return
    mod = next.mod
    const { displayName, fileName, enabled, flagged, error } = mod
    setAttributes(node, {
      'data-disabled': String(!enabled),
      'data-flagged': String(flagged !== null),
      'data-error': error ? 'true' : null,
    })
    // The image is rebuilt only for a different icon, so switching a mod on or off doesn't load it
    // again.
    if (picture !== mod.icon) showPicture()
    setText(name, displayName)
    setAttributes(name, { 'data-tip': displayName, 'data-tip-detail': withoutTurns(fileName) })
    showFlag(flagged)

    setText(version, mod.version ?? '')
    version.hidden = !mod.version
    setText(facts, factsOf(mod, view))
    // The cut adds no ellipsis: of 300 characters the first 220 stay, and a text of 100 stays
    // whole.
    setText(description, mod.description?.slice(0, DESCRIPTION_LENGTH) ?? '')
    setText(trouble, error ? `Can’t be read: ${error}` : '')
    // The function reads `mod` when it is called, so a later call uses the record of that moment.
    // A missing or zero time gives the dash.
    setAgeingText(time, () => (mod.modified ? `Changed ${formatRelative(mod.modified)}` : UNKNOWN))

    // Exactly one of the two is visible: the lock if `blocked` is true, otherwise the switch.
    // After a switch, the mod list sets `blocked` only for a blocking mod that is off, so one that
    // is still on keeps its switch and can be switched off.
    switching.hidden = mod.blocked === true
    setAttributes(switching, {
      'aria-checked': String(enabled),
      'aria-label': displayName,
      'data-tip': enabled ? 'On' : 'Off',
    })
    blocked.hidden = mod.blocked !== true
    setAttributes(details, { 'aria-label': `Details of ${displayName}` })
    setAttributes(more, { 'aria-label': `More for ${displayName}` })
  }

  function showPicture(): void {
    picture = mod.icon
    const fallback = () => {
      mark.classList.add('mod-icon--fallback')
      setChildren(mark, el('img', { src: LAUNCHER_MARK_SRC, alt: '', draggable: 'false' }))
    }
    // The class goes first, so that a mod which gains a working icon loses the fallback's style.
    // The fallback itself serves both a missing icon and one that fails to load.
    mark.classList.remove('mod-icon--fallback')
    if (!picture) fallback()
    else {
      const options = { alt: '', decoding: 'async', draggable: 'false' }
      setChildren(mark, el('img', { src: picture, ...options, onError: fallback }))
    }
  }

  function showFlag(hit: FlagHit | null): void {
    flag.hidden = why.hidden = hit === null
    if (!hit) return
    // This reads the shared `mod`, so update has to store the new record before it calls showFlag.
    const blocking = mod.blocking === true
    flag.classList.toggle('chip--bad', blocking)
    flag.classList.toggle('chip--warn', !blocking)
    setChildren(flag, icon('alert'), el('span', { text: flagWord(hit, blocking) }))
    setAttributes(flag, {
      'data-tip': `${hit.label}, found by “${hit.evidence || '?'}”`,
      'data-tip-detail': blocking
        ? 'It stays off.'
        : 'Many servers don’t allow it. You decide whether it stays on.',
    })
    setAttributes(blocked, {
      'aria-label': `Why ${mod.displayName} is blocked`,
      'data-tip': `${hit.label} can’t be switched on here`,
      'data-tip-detail': 'Press to see why.',
    })
    setAttributes(why, { 'aria-label': `Why ${mod.displayName} is flagged` })
  }

  function explainFlag(): void {
    context.ui.flagSummary(mods.noticesOf(id))
  }
  function showDetails(): Promise<void> {
    return showModDetails(mod, context)
  }

  // The entries are put together from the current record on each call. A blocked mod gets the
  // explanation in place of the switch entry; a flagged mod that isn't blocked gets the switch
  // entry and, after the separator, the explanation as well.
  function entries(): menu.MenuItems {
    const { enabled, flagged, fileName } = mod
    return [
      mod.blocked
        ? {
            label: `Why ${flagged?.label ?? 'it'} is blocked…`,
            icon: 'lock',
            tone: 'danger',
            onSelect: explainFlag,
          }
        : {
            label: enabled ? 'Switch off' : 'Switch on',
            icon: enabled ? 'eye-off' : 'eye',
            // The target is fixed when the menu is built: entries made while the mod was on ask
            // for off.
            onSelect: () => mods.setEnabled(id, !enabled),
          },
      { label: 'Details…', icon: 'info', onSelect: showDetails },
      { label: 'Show in folder', icon: 'folder-open', onSelect: () => reveal(mod, context) },
      { label: 'Copy file name', icon: 'copy', onSelect: () => copyName(fileName) },
      { separator: true },
      flagged &&
        !mod.blocked && {
          label: `${flagged.label} is restricted…`,
          icon: 'alert',
          tone: 'danger',
          onSelect: explainFlag,
        },
      { label: 'Remove…', icon: 'trash', tone: 'danger', onSelect: () => mods.remove(id) },
    ]
  }

  // The first filling has to come after the constants above, because update uses them.
  update({ id, mod: first })
  return { node, update }
}

/**
 * A tile lists loader, size, versions and authors; a row stops after the size. Parts without
 * content aren't pushed, so no separator is left over: without versions, the authors A and B
 * follow the size directly as “A, B”.
 */
function factsOf({ loader, size, mcVersions = [], authors }: ListedMod, view: View): string {
  const facts = [loaderName(loader), formatBytes(size)]
  if (view === 'grid') {
    if (mcVersions.length > 0) facts.push(`MC ${compactMc(mcVersions)}`)
    if (authors.length > 0) facts.push(authors.join(', '))
  }
  return facts.join(' · ')
}

/**
 * `blocking` changes the word only for 'utility'. A kind that isn't listed still gets a word,
 * “Flagged”.
 */
function flagWord({ kind }: FlagHit, blocking: boolean): string {
  if (kind === 'client') return 'Cheat'
  if (kind === 'generic') return 'Suspicious'
  if (kind === 'cracked') return 'Cracked'
  if (kind === 'utility') return blocking ? 'Forbidden' : 'Restricted'
  return 'Flagged'
}
