/*
 * Runs the catalogue dialog: it searches, adds further pages to the list and installs what the
 * player picks. Searches belong to one opening of the dialog and are outdated by a newer search or
 * by closing. Installs belong to the module instead: `downloads` and `undecided` outlive the
 * dialog, so a reopened dialog can join an install that is still running. Questions about other
 * versions wait until the dialog is closed and no install is left, whichever happens last.
 */
import type {
  CatalogueHit,
  ModrinthInstallResult,
  ModrinthTarget,
} from '../../../../shared/records/catalogue.js'
import type { FlagNotice, OtherVersion } from '../../../../shared/records/mods.js'
import type { PageContext } from '../../app/context.js'
import { announceDownload } from '../../app/download-toast.js'
import { sharersOf } from '../../app/instances.js'
import { offerToReplace, tellSwitchedOff } from '../../app/other-versions.js'
import { instance } from '../../app/state.js'
import { button, searchField, setLabel, tipWhenCut } from '../../components/widgets/index.js'
import {
  capitalize,
  debounce,
  el,
  esc,
  formatCount,
  formatNumber,
  formatRelative,
  formatSome,
  icon,
  messageOf,
  setAttributes,
  setChildren,
  setText,
} from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import { loaded } from '../../core/picture.js'
import { speak } from '../../core/speak.js'
import * as toast from '../../core/toast.js'
import { revealFolder } from './files.js'
import { monogram } from './library.js'

export interface BrowserOptions {
  /** What to look for first. */
  search?: string
  /** Called after a mod was installed. */
  installed?: () => unknown
  /** Called if something that was installed is flagged. */
  flagged?: (notices: readonly FlagNotice[]) => unknown
}

interface Row {
  readonly node: HTMLElement
  readonly install: HTMLButtonElement
  readonly hit: CatalogueHit
}

interface Download {
  readonly title: string
  /** The projects that were installed. */
  readonly done: Promise<readonly string[]>
}

const DEBOUNCE_MS = 320 // ms after the last key press

/** Running installs by instance and project. They go on after the dialog has closed. */
const downloads = new Map<string, Download>()
/** Other versions of what was installed, by instance. One question about all of them comes at the end. */
const undecided = new Map<string | undefined, OtherVersion[]>()
let isOpen = false

/** Lets the player search the catalogue and install mods from it. Settles when the dialog has closed. */
export async function openModBrowser(context: PageContext, options: BrowserOptions = {}): Promise<void> {
  const { api, store } = context
  // Read once, so installs from this dialog keep going to the same instance if the player selects
  // another one meanwhile.
  const { instanceId } = store.state.mods
  let query = options.search ?? ''
  let rows: readonly Row[] = []
  let total = 0
  /** Number of the latest search. Answers to earlier ones are ignored. */
  let latest = 0
  // Keeps a second click on the button from requesting the same page twice.
  let isAppending = false
  /** Projects that were installed while the dialog was open. */
  const installed = new Set<string>()
  // The instance is part of the key, so the same project can be installed into two instances at
  // the same time.
  const keyOf = ({ id }: CatalogueHit) => `${instanceId}/${id}`

  /** What the list is about; null if the search for it has failed. */
  let searched: string | null = null
  // Enter and the delayed call both end up here, and the second of them finds nothing new to do.
  // After a failed search `searched` is null, so the same text is searched again.
  const searchIfNew = () => {
    if (query !== searched) void search()
  }
  const scheduled = debounce(searchIfNew, DEBOUNCE_MS)
  const field = searchField({
    value: query,
    placeholder: 'Search the catalogue…',
    onInput: text => {
      query = text
      scheduled()
    },
    onEnter: searchIfNew,
  })
  const scope = el('p', { class: 'mod-browser__scope' })
  const list = el('div', { class: 'mod-browser__list', tabindex: 0, role: 'group', 'aria-label': 'Mods' })
  const count = el('span', { role: 'status' })
  const newMoreButton = () =>
    button({ label: 'Show more', size: 'sm', tone: 'quiet', busy: true, onClick: showMore })
  let more = newMoreButton()
  const foot = el('div', { class: 'mod-browser__foot' }, [count, el('span', { class: 'spacer' }), more])

  async function search(): Promise<void> {
    const request = ++latest
    searched = query
    isAppending = false
    // The old button may still be busy with the previous search.
    const next = newMoreButton()
    more.replaceWith(next)
    more = next
    tell('search', 'Searching…')
    try {
      const answer = await api.mods.browse({ query, offset: 0 })
      if (request !== latest) return
      rows = answer.hits.map(rowOf)
      // A total of 0 next to real hits falls back to the number of rows, so that the count below
      // the list makes sense.
      total = answer.total || rows.length
      const sharers = sharersOf(instance(instanceId))
      setText(scope, scopeText(answer) + (sharers && `. Also for ${sharers}`))
      list.scrollTop = 0
      if (rows.length > 0) showRows()
      else tell('search', nothingFound(searched, answer))
    } catch (error) {
      if (request !== latest) return
      searched = null
      rows = []
      tell('alert', messageOf(error, 'The mod catalogue isn’t responding. Try again.'), search)
    }
  }

  async function showMore(): Promise<void> {
    if (isAppending) return
    const request = latest
    isAppending = true
    try {
      // Asks for the text that the list is about and not for what is in the field now. The player
      // may have typed on, and the rows of two searches would mix.
      const answer = await api.mods.browse({ query: searched ?? '', offset: rows.length })
      if (request !== latest) return
      // Pages can overlap if the catalogue changes between requests. With 20 rows and a page of 20
      // that repeats one of them, 19 are added, and the next request starts at 39.
      const known = new Set(rows.map(({ hit }) => hit.id))
      const added = answer.hits.filter(({ id }) => !known.has(id)).map(rowOf)
      rows = [...rows, ...added]
      // If a page brings nothing new, the list is complete, whatever total the catalogue reports.
      total = added.length > 0 ? answer.total || rows.length : rows.length
      showRows()
    } catch (error) {
      if (request === latest)
        toast.error('Couldn’t load more mods', messageOf(error, 'Try again in a moment.'))
    } finally {
      // A new search has already reset the flag. An outdated request must not clear it while a
      // newer one is still loading.
      if (request === latest) isAppending = false
    }
  }

  function showRows(): void {
    const nodes = rows.map(({ node }) => node)
    // If the list already starts with the first row, this is the same search with more rows: with
    // 20 elements and 39 nodes, the nodes from index 20 on are appended. The elements already
    // there stay untouched and keep their focus. After a new search or a message the first element
    // differs, and the whole content is replaced.
    if (nodes[0] === list.firstElementChild) list.append(...nodes.slice(list.childElementCount))
    else setChildren(list, nodes)
    setText(count, `${rows.length} of ${formatCount(total, 'mod')} shown`)
    more.hidden = rows.length >= total
  }

  function tell(name: string, text: string, retry?: () => void): void {
    setChildren(
      list,
      el('div', { class: 'mod-browser__message' }, [
        icon(name),
        el('p', { text }),
        retry && button({ label: 'Try again', icon: 'refresh', size: 'sm', onClick: retry }),
      ]),
    )
    // A message takes the place of the rows, so their count and the button for more make no sense
    // beside it.
    setText(count, '')
    speak(text)
    more.hidden = true
  }

  function rowOf(hit: CatalogueHit): Row {
    // An older release of it may be there.
    const label = hit.installed ? 'Update' : 'Install'
    const install = button({
      label,
      icon: hit.installed ? 'refresh' : 'download',
      size: 'sm',
      busy: true,
      onClick: () => installHit(hit),
    })
    install.setAttribute('aria-label', `${label} ${hit.title}`)
    const facts = [
      `${formatNumber(hit.downloads)} downloads`,
      hit.updated > 0 && `updated ${formatRelative(hit.updated)}`,
      hit.categories.join(', '),
    ]
    const node = el('article', { class: 'mod-hit', dataset: { installed: false } }, [
      pictureOf(hit),
      el('div', { class: 'mod-hit__body' }, [
        tipWhenCut(
          el('h3', { class: 'mod-hit__title' }, [
            el('strong', { text: hit.title }),
            hit.author ? ` by ${hit.author}` : null,
          ]),
        ),
        hit.description ? el('p', { text: hit.description }) : null,
        tipWhenCut(el('div', { class: 'mod-hit__facts', text: facts.filter(Boolean).join(' · ') })),
      ]),
      install,
    ])
    const row = { node, install, hit }
    // This check comes first: a finished install needs only its mark, while a running one is
    // joined by the click below, which finds it in `downloads` and starts nothing new.
    if (installed.has(hit.id)) showInstalled(row)
    // Shows that the mod is still being installed, and for how long.
    else if (downloads.has(keyOf(hit))) install.click()
    return row
  }

  async function installHit(hit: CatalogueHit): Promise<void> {
    // The button of an installed mod still receives clicks, because it is marked as disabled for
    // assistive technology only.
    if (installed.has(hit.id)) return
    // An install of this project that is already running is joined and not started twice. It may
    // come from an earlier opening of the dialog, whose rows are gone.
    const running = downloads.get(keyOf(hit)) ?? { title: hit.title, done: installNow(hit) }
    downloads.set(keyOf(hit), running)
    // One install can bring several projects, and the rows of the others are marked as well. After
    // a failure the list is empty, so the row stays as it was and can be tried again.
    for (const id of await running.done) installed.add(id)
    // A new search may have built another row for this mod.
    for (const row of rows) if (installed.has(row.hit.id)) showInstalled(row)
  }

  /** Resolves to the projects that were installed. */
  async function installNow(hit: CatalogueHit): Promise<readonly string[]> {
    try {
      // Without an instance the field is left out of the request altogether, and not sent as
      // undefined.
      const result = await api.mods.installProject({ projectId: hit.id, ...(instanceId && { instanceId }) })
      tellInstalled(hit, result, nextTime(instanceId))
      if (result.flagged.length > 0) options.flagged?.(result.flagged)
      void options.installed?.()
      // Adds to what earlier installs into this instance have left open, so that one question can
      // cover them together.
      undecided.set(instanceId, [...(undecided.get(instanceId) ?? []), ...result.others.stillOn])
      return result.projects
    } catch (error) {
      toast.error(`Couldn’t install ${hit.title}`, messageOf(error, 'Try again in a moment.'))
      return []
    } finally {
      // This must come before askAboutOthers(), which returns early while an install is listed. It
      // also runs after a failure, so a failed last install doesn't hold back the question about
      // the earlier ones.
      downloads.delete(keyOf(hit))
      // Not awaited: the row shows its result without waiting for the player's answer.
      void askAboutOthers(context)
    }
  }

  void search()
  isOpen = true
  await modal.open({
    name: 'mod-browser',
    title: 'Find mods',
    icon: 'package',
    width: 'wide',
    body: el('div', { class: 'mod-browser' }, [field, scope, list, foot]),
    cancelLabel: false,
    confirmLabel: 'Done',
    actions: [
      {
        label: 'Open mods folder',
        icon: 'folder-open',
        tone: 'quiet',
        onClick: () => revealFolder(context),
      },
      {
        label: 'Not in the list?',
        icon: 'info',
        tone: 'quiet',
        onClick: () =>
          toast.info('Mods from elsewhere', 'Download the .jar file and drop it anywhere on this window.'),
      },
    ],
  })
  // Ignore answers that arrive after closing.
  latest += 1
  // A search that is still waiting for its delay now finds nothing new, so it sends no request for
  // a closed dialog.
  searched = query
  // Has to be false before askAboutOthers() below, which does nothing while the dialog is open.
  isOpen = false
  showDownloads()
  await askAboutOthers(context)
}

async function askAboutOthers(context: PageContext): Promise<void> {
  if (isOpen || downloads.size > 0) return
  // Takes the lists and empties the map before the first wait. A second call during a question
  // then doesn't ask the same again, and what later installs add is kept for their own call.
  const lists = [...undecided]
  undecided.clear()
  for (const [instanceId, others] of lists) await offerToReplace(context, others, instanceId)
}

/** Shows on every page what is still being installed. */
function showDownloads(): void {
  for (const [id, { title, done }] of downloads) {
    const shown = toast.show({ kind: 'progress', id, title: `Installing ${title}…` })
    // installNow() turns a failure into an empty list, so the progress notice goes away in both
    // cases, and the error has its own notice.
    void done.finally(shown.dismiss)
  }
}

function showInstalled({ node, install, hit: { title } }: Row): void {
  node.dataset.installed = 'true'
  // A disabled button would lose the focus, and keyboard users their place in the list.
  setAttributes(install, { 'aria-disabled': 'true', 'aria-label': `${title} is installed` })
  install.querySelector('svg')?.replaceWith(icon('check'))
  setLabel(install, 'Installed')
}

/** The player may have selected another instance meanwhile. */
function nextTime(instanceId: string | undefined): string {
  const own = instance(instanceId)
  // Names the instance only if it isn't the selected one; for the selected one, or one that is no
  // longer found, the short form will do.
  return !own || own === instance() ? 'next time you play' : `next time you play ${esc(own.name)}`
}

function tellInstalled(
  { title, installed: isUpdate }: CatalogueHit,
  { installed, flagged, failed, duplicates, switchedOn, others: { switchedOff } }: ModrinthInstallResult,
  when: string,
) {
  const name = esc(title)
  const tell = (message: string) =>
    announceDownload('Installed', [message, tellSwitchedOff(switchedOff)].filter(Boolean).join(' '))
  const [missing] = failed
  // The mod itself is one of the installed, so 3 installed means 2 that came with it. If nothing
  // was installed this is -1, which the check for extra mods below rules out.
  const extra = installed.length - 1
  // The first case that fits decides the message, so the more urgent come first: a flagged mod
  // hides that something is missing, and a missing one hides what was switched on.
  if (flagged.length > 0)
    toast.warn('Installed, but flagged', `${name} looks like a client that servers forbid.`)
  else if (missing) {
    const list = esc(formatSome(failed.map(({ source }) => source)))
    toast.warn('Something is missing', `${name} also needs ${list}. ${esc(missing.reason)}`)
  } else if (switchedOn.length > 0) {
    tell(`${name} loads ${when}. Also switched on for it: ${esc(switchedOn.join(', '))}.`)
  } else if (installed.length === 0 && duplicates.length > 0)
    toast.info(isUpdate ? 'Already up to date' : 'Already installed', name)
  else if (extra > 0) tell(`${name}, with ${formatCount(extra, 'mod')} that it needs.`)
  else tell(`${name} loads ${when}.`)
}

function pictureOf({ icon: address, title }: CatalogueHit): HTMLElement {
  const mark = el('span', { class: 'mod-icon', 'aria-hidden': 'true' }, monogram(title))
  if (!address) return mark
  const picture = el('img', { alt: '', loading: 'lazy', decoding: 'async', draggable: 'false' })
  // Hidden this way, the picture keeps its box, which lazy loading needs to tell when it comes
  // near the view. The player sees no broken image meanwhile, and if loading fails, the monogram
  // returns.
  picture.style.visibility = 'hidden'
  loaded(picture).then(
    () => picture.style.removeProperty('visibility'),
    () => mark.replaceChildren(monogram(title)),
  )
  picture.src = address
  mark.replaceChildren(picture)
  return mark
}

/**
 * Version 1.20.1 with an assumed loader `fabric` gives “Fits Minecraft 1.20.1 · Fabric, which Play
 * installs for you”. search() may add who else shares the mods, so the text ends without a full
 * stop.
 */
function scopeText({ gameVersion, loader, loaderIsAssumed }: ModrinthTarget): string {
  const game = gameVersion ? `Minecraft ${gameVersion}` : 'any version of Minecraft'
  const assumed = loaderIsAssumed ? ', which Play installs for you' : ''
  return `Fits ${game} · ${loader ? capitalize(loader) : 'any loader'}${assumed}`
}

function nothingFound(query: string | null, { gameVersion, loader }: ModrinthTarget): string {
  const target = `${capitalize(loader)}${gameVersion ? ` and Minecraft ${gameVersion}` : ''}`
  // A query of spaces counts as none, so it gets the message about the whole catalogue and not an
  // empty pair of quotes.
  return query?.trim()
    ? `Nothing for ${target} is called “${query.trim()}”. Try part of the name.`
    : `The catalogue has no mods for ${target} yet.`
}
