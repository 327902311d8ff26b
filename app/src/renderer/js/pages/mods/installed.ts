import { withoutTurns } from '../../../../shared/reading-direction.js'
import type { FlagNotice, ListedMod, ModListResult, ModStats } from '../../../../shared/records/mods.js'
import { switchAllMods } from '../../app/common-actions.js'
import type { PageContext } from '../../app/context.js'
import { sharersOf } from '../../app/instances.js'
import { instance as instanceOf, play } from '../../app/state.js'
import { esc, messageOf } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'

/** A mod on the page. */
export interface InstalledMod {
  /** Stays the same when switching the mod renames its file. */
  readonly id: string
  readonly mod: ListedMod
}

export interface InstalledMods {
  /** Null until the first reply for this instance. */
  readonly list: readonly InstalledMod[] | null
  readonly stats: ModStats | null
  /** Why the list couldn't be read. */
  readonly failure: string | null
  /** Reads the folder. Settles when the page shows its current content. */
  load(): Promise<void>
  /** Shows the new state immediately, and the real one once the back end has answered. */
  setEnabled(id: string, enabled: boolean): Promise<void>
  setAllEnabled(enabled: boolean): Promise<void>
  remove(id: string): Promise<void>
  /** Why a mod is flagged, for the dialog that warns about it; empty if it isn't. */
  noticesOf(id: string): FlagNotice[]
  /** Reads the mods again if the folder or the selected instance has changed. */
  follow(): void
  destroy(): void
}

const UNDO_LIFE = 7000 // ms in which the player can notice that it was the wrong mod
/** If these counts are the same, the page shows the folder's current content. */
const COMPARED = ['files', 'unfinished'] as const

/** What the page showed on its last visit. The next visit starts with it while the folder is read again. */
let lastShown: { instanceId: string | undefined; list: readonly InstalledMod[]; stats: ModStats } | null =
  null

/** The mods of the selected instance. `changed` is called after every change. */
export function installedMods({ api, store }: PageContext, changed: () => void): InstalledMods {
  let failure: string | null = null
  let instanceId = store.state.mods.instanceId
  const known = lastShown?.instanceId === instanceId ? lastShown : null
  let list: readonly InstalledMod[] | null = known?.list ?? null
  let stats: ModStats | null = known?.stats ?? null
  /** The counts that came with the list. After a change made here, they are older than `stats`. */
  let listed = stats

  /** The running read, and whether another one has to follow it. */
  let reading: Promise<void> | null = null
  let isStale = false
  /** The back end has counted the mods again during the read. */
  let hasNews = false
  let isOver = false
  /** Number of changes made here. A list that was read before the latest one is out of date. */
  let changes = 0
  /** For each mod that is being switched, what the player wants. */
  const wishes = new Map<string, boolean>()

  function load(): Promise<void> {
    isStale = true
    reading ??= read().finally(() => {
      reading = null
      if (hasNews) follow()
    })
    return reading
  }

  async function read(): Promise<void> {
    while (isStale && !isOver) {
      isStale = false
      const before = changes
      const wanted = instanceId
      try {
        const reply = await api.mods.refresh()
        if (before !== changes || wanted !== instanceId) isStale = true
        else show(reply)
      } catch (error) {
        if (wanted !== instanceId) isStale = true
        else failure = messageOf(error, 'Couldn’t read the mods folder. Try again.')
      }
      if (!isOver) changed()
    }
  }

  function show(reply: ModListResult): void {
    const isSame = list && isKnown(reply.stats, listed)
    stats = reply.stats
    listed = stats
    failure = reply.missing
      ? `The folder ${reply.dir} is missing. Connect its drive, or put the folder back if you’ve moved it.`
      : null
    if (isSame) return
    const ids = new Set<string>()
    list = reply.mods.map(mod => {
      // A folder may contain the same file switched on and switched off.
      const id = ids.has(mod.baseName) ? mod.fileName : mod.baseName
      ids.add(id)
      return { id, mod }
    })
  }

  function isKnown(counts: Partial<ModStats>, known = stats): boolean {
    return COMPARED.every(name => known?.[name] === counts[name])
  }

  /**
   * Stores the counts that came with a change. Files may have been added, removed or replaced by hand at the same
   * time, so the list is read again.
   */
  function count(next: ModStats): void {
    changes += 1
    stats = next
    void load()
  }

  function find(id: string): ListedMod | undefined {
    return list?.find(entry => entry.id === id)?.mod
  }

  function replace(id: string, change: Partial<ListedMod>): void {
    list = list?.map(entry => (entry.id === id ? { id, mod: { ...entry.mod, ...change } } : entry)) ?? null
  }

  async function setEnabled(id: string, enabled: boolean): Promise<void> {
    const mod = find(id)
    if (!mod || (enabled && !(await mayEnable(mod)))) {
      changed()
      return
    }
    const isRunning = wishes.has(id)
    wishes.set(id, enabled)
    changed()
    // A running request is followed by one for the player's latest choice.
    if (!isRunning) await fulfil(id)
  }

  async function fulfil(id: string): Promise<void> {
    const instance = instanceId
    try {
      for (let done: boolean | undefined; done !== wishes.get(id); ) {
        const mod = find(id)
        const enabled = wishes.get(id)
        if (!mod || enabled === undefined) return
        const reply = await api.mods.setEnabled({
          id: mod.fileName,
          enabled,
          ...(instance && { instanceId: instance }),
        })
        if (instance !== instanceId) return
        done = enabled
        replace(id, {
          id: reply.id,
          fileName: reply.id,
          baseName: reply.id.replace(/\.disabled$/i, ''),
          enabled,
          blocked: mod.blocking === true && !enabled,
        })
        count(reply.stats)
      }
      const mod = find(id)
      if (mod) tellSwitched(mod)
    } catch (error) {
      const name = find(id)?.displayName ?? 'The mod'
      toast.error(
        `Couldn’t switch ${name}`,
        messageOf(error, 'If the game is running, close it and try again.'),
      )
      // The folder may have changed, so read it again.
      void load()
    } finally {
      if (instance === instanceId) wishes.delete(id)
      if (!isOver) changed()
    }
  }

  function tellSwitched({ displayName, enabled, addsContent }: ListedMod): void {
    const { running, instanceId: played } = play()
    const later = running && played === instanceId ? ' It counts from the next time you play.' : ''
    const loss = !enabled && addsContent ? ' Worlds that need it lose what it has added.' : ''
    toast.info(enabled ? 'Switched on' : 'Switched off', `${esc(displayName)}.${later}${loss}`, {
      id: 'mod-switched',
    })
  }

  async function setAllEnabled(enabled: boolean): Promise<void> {
    await switchAllMods({ api }, enabled)
    changes += 1
    void load()
  }

  async function remove(id: string): Promise<void> {
    const mod = find(id)
    if (!mod) return
    const { displayName, fileName, addsContent } = mod
    const instance = instanceId
    const sharers = esc(sharersOf(instanceOf(instance)))
    await modal.confirm({
      name: 'delete-mod',
      title: `Remove ${displayName}?`,
      icon: 'trash',
      message: [
        `${esc(withoutTurns(fileName))} moves out of the mods folder. The launcher keeps a backup.`,
        addsContent && 'Worlds that need it lose what it has added.',
        sharers && `It’s also gone from ${sharers}, where the mods are the same.`,
      ]
        .filter(Boolean)
        .join(' '),
      confirmLabel: 'Remove',
      cancelLabel: 'Keep it',
      onConfirm: async () => {
        // The mod may have been switched, and its file renamed, since the dialog opened.
        const { removed, trash, stats } = await api.mods.delete({
          id: find(id)?.fileName ?? fileName,
          ...(instance && { instanceId: instance }),
        })
        toast.success('Mod removed', esc(removed), {
          life: UNDO_LIFE,
          actions: [{ id: 'deleted-mod', label: 'Show file', path: trash }],
        })
        if (instance !== instanceId) return
        list = list?.filter(entry => entry.id !== id) ?? null
        count(stats)
        if (!isOver) changed()
      },
    })
  }

  function follow(): void {
    const { instanceId: selected, ...counts } = store.state.mods
    if (selected !== instanceId) {
      instanceId = selected
      list = null
      stats = null
      failure = null
      wishes.clear()
      changed()
      void load()
      return
    }
    hasNews = reading !== null
    // Counts that change because of a switch arrive with its reply.
    if (!isKnown(counts) && wishes.size === 0 && !reading) void load()
  }

  return {
    get list() {
      if (wishes.size === 0 || !list) return list
      return list.map(entry => {
        const enabled = wishes.get(entry.id)
        return enabled === undefined ? entry : { id: entry.id, mod: { ...entry.mod, enabled } }
      })
    },
    get stats() {
      return stats
    },
    get failure() {
      return failure
    },
    load,
    setEnabled,
    setAllEnabled,
    remove,
    noticesOf(id) {
      const { fileName, displayName, flagged, enabled } = find(id) ?? {}
      if (!flagged || !fileName || !displayName || !instanceId) return []
      const notice = { instanceId, name: fileName, display: displayName, flag: flagged }
      return [{ ...notice, signal: flagged.evidence, blocked: enabled === false }]
    },
    follow,
    destroy() {
      isOver = true
      lastShown = list && stats && { instanceId, list, stats }
    },
  }
}

/** Asks before switching on a flagged mod that the player is free to use. */
async function mayEnable({ displayName, flagged, blocking }: ListedMod): Promise<boolean> {
  if (!flagged || blocking) return true
  return modal.confirm({
    name: 'enable-flagged-mod',
    title: `Switch on ${displayName}?`,
    icon: 'alert',
    message: `${esc(flagged.label)} isn’t allowed on many servers. They may ban players who use it.`,
    confirmLabel: 'Switch on anyway',
    cancelLabel: 'Keep it off',
  })
}
