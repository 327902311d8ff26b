import type { VersionEntry } from '../../../../shared/records/versions.js'
import { NO_WAY_BACK } from '../../app/instances.js'
import { getApi, playInstance } from '../../app/state.js'
import { versionList } from '../../app/ui/version-list.js'
import { messageOf, setChildren } from '../../core/dom.js'
import { button, el, type StatusTone, searchField, setLabel, statusLine } from '../widgets/index.js'
import { state, step, stepBody } from './parts.js'

/** Longest list shown. The search finds the rest. */
const SHOWN = 90

/**
 * Each choice is saved immediately, unless the instance had a version: its worlds could never go back, so only
 * "Continue" changes it.
 */
export function versionStep(): HTMLElement {
  const api = getApi()
  const target = playInstance()
  const status = el('div')
  const newest = button({ label: 'Use the newest', size: 'sm', onClick: () => choose(latest) })
  const search = searchField({ placeholder: 'Search versions…', onInput: draw })
  const list = versionList(choose, SHOWN)
  let versions: readonly VersionEntry[] = []
  let latest = ''
  /** Number of the latest choice. Only its result is shown. */
  let choices = 0

  async function load(): Promise<void> {
    tell('Loading the versions…')
    const listing = await api?.versions.manifest().catch(() => null)
    if (!listing) {
      tell('Couldn’t load the versions. Continue, and choose one when you press Play.', 'warn')
      return
    }
    versions = listing.versions
    latest = listing.latest.release ?? ''
    // After "Back", a choice that isn't saved yet is still there.
    if (state.before && state.version !== playInstance()?.version) tellChoice()
    else tell(`Newest release: ${latest || 'not known'}`)
    setLabel(newest, `Use ${latest || 'the newest'}`)
    newest.hidden = latest === '' || state.before !== null
    draw()
    // New players want the newest release. If only the version was lost, it would convert the worlds for good.
    if (state.version) return list.reveal()
    const isPlayed = await hasWorlds()
    // Meanwhile, the player may have chosen a version or left the step.
    if (choices > 0 || !body.isConnected) return
    if (isPlayed === false) await choose(latest)
    else {
      const reason = isPlayed ? 'there are worlds already' : 'there may be worlds'
      tell(`Choose the version that you played before: ${reason}.`, 'warn')
    }
    list.reveal()
  }

  /** Undefined if nobody can tell. */
  async function hasWorlds(): Promise<boolean | undefined> {
    if (!api || !target) return false
    const files = await api.instances.files({ id: target.id }).catch(() => null)
    if (!files) return undefined
    if (files.worlds > 0 || (files.elsewhere?.worlds ?? 0) > 0) return true
    return files.unread ? undefined : false
  }

  async function choose(id: string): Promise<void> {
    if (!id) return
    if (!state.before) return save(id)
    state.version = id
    tellChoice()
    draw()
  }

  function tellChoice(): void {
    const present = playInstance()?.version
    tell(state.version === present ? `${present} stays` : `“Continue” changes ${present} to ${state.version}`)
  }

  /** For "Continue", which stays on this step if the version was refused. */
  async function saveChoice(): Promise<boolean> {
    const { version } = state
    const present = playInstance()?.version ?? null
    if (!version || version === present) return true
    state.version = present
    await save(version)
    draw()
    return state.version === version
  }

  async function save(id: string): Promise<void> {
    const choice = ++choices
    try {
      await api?.versions.pick({ id })
      if (choice !== choices) return
      state.version = id
      tell(target ? `${target.name} has ${id} now` : `${id} is chosen`, 'ok')
      draw()
    } catch (error) {
      if (choice === choices) tell(messageOf(error, `Couldn’t choose ${id}. Try again.`), 'bad')
    }
  }

  function draw(): void {
    const query = search.input.value.trim().toLowerCase()
    list.show({
      entries: versions.filter(({ id }) => id.toLowerCase().includes(query)),
      installed: new Set(),
      chosen: state.version,
      empty: 'No version has that in its name.',
    })
  }

  function tell(text: string, tone?: StatusTone): void {
    setChildren(status, statusLine([{ text, tone }]))
  }

  if (state.before) step.gate = saveChoice
  newest.hidden = true
  const body = stepBody(
    // Somebody who repeats the setup may have worlds there.
    target && state.before
      ? el('p', { class: 'note', text: `This is for “${target.name}” and all its worlds. ${NO_WAY_BACK}` })
      : null,
    el('div', { class: 'versions' }, [
      el('div', { class: 'row' }, [status, el('span', { class: 'spacer' }), newest]),
      search,
      list.node,
    ]),
  )
  void load()
  return body
}
