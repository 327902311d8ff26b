/** The toasts that the back end shows, whichever page is open. */
import { basename, join } from 'node:path'
import { application } from '../../platform/index.js'
import type { RenewalRefusedEvent } from '../../shared/records/accounts.js'
import type { BisectEvent } from '../../shared/records/bisect.js'
import type { LinkEvent } from '../../shared/records/discord.js'
import type { RuntimeResolution } from '../../shared/records/java.js'
import type { GameFailedEvent, GameLog, GameStoppedEvent } from '../../shared/records/launch.js'
import type { LogAnalysis } from '../../shared/records/logs.js'
import type { FlagNotice, ModEvent } from '../../shared/records/mods.js'
import type { BrandModsEvent, ReleaseEvent } from '../../shared/records/server-mods.js'
import type { ToastAction } from '../../shared/records/shell.js'
import type { StatsEvent } from '../../shared/records/stats.js'
import * as serverModReleases from '../services/brand-payloads.js'
import { MEMORY, type PlaceOfOptions } from '../services/crash-analyzer/index.js'
import { halfDeleted } from '../services/instance-removal.js'
import * as instances from '../services/instances.js'
import * as logs from '../services/logs/index.js'
import type { ApiReplaced } from '../services/minecraft/install/fabric-api.js'
import type { DiskTrouble } from '../services/minecraft/launch/disk-watch.js'
import * as modBisect from '../services/mod-bisect.js'
import { servesVersion } from '../services/server-mod-names.js'
import * as settings from '../services/settings.js'
import { unreadable } from '../services/store-file.js'
import { amount } from '../util/amount.js'
import { diskTrouble } from '../util/files.js'
import { send } from './push.js'
import { showOrReopen } from './window.js'

/** A new message about the search for a broken mod replaces the last one, which isn't true any more. */
const SEARCH = 'search'
/** A game that ends this soon has hardly opened, and the player who pressed Play still waits for it. */
const OPENING_MS = 60_000

/** For a start whose page has been closed meanwhile. */
export function showFailedStart({ instanceId, error }: GameFailedEvent): void {
  // If the instance can't be found, the title still makes sense: “The game didn’t start”. The same
  // fallback by `??` serves the other messages here that name an instance.
  send('event:toast', {
    kind: 'error',
    title: `${instances.get(instanceId)?.name ?? 'The game'} didn’t start`,
    message: error,
    sticky: true,
  })
}

/**
 * Waits for the analysis of the log before it sends anything, so the toast can name a cause at
 * once. It takes both a stored log and the event of a game that has just stopped; the two differ
 * below in whether the player is still waiting.
 */
export async function showCrash(
  crash: GameLog | GameStoppedEvent,
  title = 'The game has crashed',
): Promise<void> {
  const { instanceId, captureFile } = crash
  // A log that can't be analysed must not hide the crash itself. The rejection becomes undefined,
  // and the toast goes out with its general text.
  const found = await logs.analyse(instanceId, captureFile, { hasCrashed: true }).catch(() => undefined)
  // An empty analysis counts as none. Otherwise the button would promise “What to try” with
  // nothing behind it.
  const analysis = found?.empty ? undefined : found
  const name = instances.get(instanceId)?.name ?? 'The game'
  // The id holds the instance, so a second crash of the same game replaces the first message,
  // while crashes of two instances stay side by side. Only a stop event has `durationMs`: after
  // 45,000 ms the toast counts as an answer to Play, after 60,000 ms or for a plain log it
  // doesn't.
  send('event:toast', {
    kind: 'error',
    title,
    id: `crash-${instanceId}`,
    message: analysis ? inShort(analysis) : `${name} closed unexpectedly. The log may say why.`,
    sticky: true,
    shake: true,
    isAnswer: 'durationMs' in crash && crash.durationMs < OPENING_MS,
    actions: [
      {
        id: 'crash:analyse',
        label: analysis ? 'What to try' : 'Find the cause',
        instance: { id: instanceId, name },
        file: captureFile,
        analysis,
      },
    ],
  })
}

/** For a game that something else than the launcher has ended by force. */
export function showKill({ outOfMemory, instanceId }: GameStoppedEvent): void {
  // Without a sign of memory trouble, the text blames no setting and offers no button.
  if (!outOfMemory) {
    send('event:toast', {
      kind: 'warn',
      title: 'Another program closed the game',
      message: 'Task managers do that, and so do some systems when memory runs low.',
      sticky: true,
    })
    return
  }
  // Which memory limit applies depends on the instance. Its key into `MEMORY` gives the words for
  // the place, and also where the button must lead, so that text and button can't disagree.
  const { place, action, setting } = MEMORY[logs.memoryOf(instanceId)]
  send('event:toast', {
    kind: 'warn',
    title: 'Your system closed the game',
    message: `The computer ran out of memory. Close other programs, or lower the game’s maximum ${place}.`,
    sticky: true,
    actions: [openSetting(action, instanceId, setting)],
  })
}

/**
 * Turns a place of options into a button. Only 'edit-instance' leads to the instance, which is why
 * the id is needed even though the settings don't use it.
 */
function openSetting(action: PlaceOfOptions, id: string, setting?: string): ToastAction {
  if (action !== 'edit-instance') {
    // Every place other than 'java-settings' that gets this far opens the Minecraft section, so a
    // new kind of place would land there too unless it is handled here.
    const section = action === 'java-settings' ? 'java' : 'minecraft'
    return { id: 'open:settings', label: 'Open settings', payload: { section, setting } }
  }
  const name = instances.get(id)?.name ?? 'this instance'
  return { id: 'open:instances', label: 'Show instance', instance: { id, name } }
}

/**
 * Takes only the first suspect, which is undefined if the list is empty; hence the optional
 * chaining below.
 */
function inShort({ title, cause, evidence, suspects: [suspect] }: LogAnalysis): string {
  // The label is compared as exact text. If the analyser words it differently, nothing fails: the
  // message just falls through to the suspect or the cause.
  const said = evidence.find(({ label }) => label === 'The mod loader says')?.value
  // The mod loader's own words win, then a suspect, then the general cause. A suspect with a score
  // of 0 is passed over: with no quote from the loader, the player reads the title and `cause`,
  // and no mod is accused.
  return `${title}. ${said ?? (suspect?.score ? `The likely cause is ${suspect.name}.` : cause)}`
}

/**
 * Sorts the events in three steps: a mod switched off by its flag, a danger to a world, and any
 * other change of the folder. The first two return early, so a search for a broken mod silences
 * only the last kind.
 */
export function showModChange(event: ModEvent): void {
  const { instanceId: id } = event
  const name = instances.get(id)?.name ?? 'this instance'
  if (event.type === 'flagged') {
    send('event:toast', {
      kind: 'warn',
      title: `${event.flag.label} was switched off`,
      message: `${event.replaces} isn’t allowed on the servers. It’s still in the mods folder of ${name}, as ${event.name}.`,
      sticky: true,
      actions: [{ id: 'open:mods', label: 'Show mods', instance: { id, name } }],
    })
    return
  }
  // The check for the property, not for each type, narrows the event to exactly those that
  // `dangerOf` accepts.
  if ('world' in event) {
    const { world } = event
    // Events without an id each keep their own toast, so a warning about one world doesn't push
    // out that of another. A 'needed' event whose `missing` is null gets no id either, as it has
    // no list of mods that could cover the earlier ones. Spreading `false` adds nothing.
    send('event:toast', {
      kind: 'error',
      title: event.type === 'opened' ? `Leave ${world} now` : `Don’t open ${world} yet`,
      message: dangerOf(event),
      isUrgent: true,
      isOfGame: true,
      sticky: true,
      // The latest names all of them.
      ...(event.type === 'tooLate' && { id: 'mods-too-late' }),
      ...(event.type === 'needed' && event.missing !== null && { id: 'mods-needed' }),
    })
    // The player is on the way back to the game.
    showOrReopen()
    return
  }
  // A search for a broken mod switches mods in each round, and once more at its end.
  if (modBisect.owns(id) || modBisect.hasJustSwitched(id)) return
  // Reached only when no search is switching mods in this instance. The shared id leaves one toast
  // with the latest count, however many changes come in a row.
  send('event:toast', {
    id: 'mods-folder',
    silent: true,
    title: 'Mods folder changed',
    message: `${amount(event.count, 'mod')} in ${name}.`,
  })
}

/**
 * Each branch returns, so the order matters only for the end: what the four checks leave over,
 * such as 'needed', gets the last text.
 */
function dangerOf(event: Extract<ModEvent, { world: string }>): string {
  if (event.type === 'things') return event.reason
  if (event.type === 'opened') {
    // Both halves stop in mid-sentence, because the line below completes them with “wherever you
    // go”. Here a null `missing` means that a newer version has saved the world.
    const loss =
      event.missing === null
        ? 'A newer version has saved it. What this one doesn’t know is lost'
        : `The running game doesn’t have these mods: ${event.missing}. What they have added is lost`
    return `${loss} wherever you go. Everywhere else, it’s still there.`
  }
  if (event.type === 'tooLate') {
    return `The running game doesn’t have these mods yet: ${event.added}. Worlds that need them would lose everything that they have added. Close the game, then play again.`
  }
  if (event.type === 'tooNew') {
    return 'A newer version has saved it. In the running game, you can lose everything in it. Close the game and choose a newer version for this world.'
  }
  // Here null means a world saved by Forge, not by a newer version as for 'opened'. The two must
  // not share their text.
  return event.missing === null
    ? 'Forge has saved it. Its mods can’t be in this game, and the world would lose everything that they have added.'
    : `The running game doesn’t have these mods: ${event.missing}. Worlds that were played with them would lose everything that they have added. Close the game, install them, then play again.`
}

/** For a mod that has just been installed. */
export function warnOfFlag(dir: string, { name, flag, blocked }: FlagNotice): void {
  // `name` is shown to the player and also joined to the folder for the button, so it has to be
  // the file's real name in `dir`.
  send('event:toast', {
    kind: 'warn',
    title: blocked ? `${flag.label} stays switched off` : `${flag.label} was recognised`,
    message: blocked
      ? `${name} isn’t allowed on the servers, so it’s installed but switched off.`
      : `${name} is installed. Some servers don’t allow it: ask before you use it there.`,
    isAnswer: true,
    shake: true,
    sticky: true,
    actions: [{ id: 'flagged-mod', label: 'Show file', path: join(dir, name) }],
  })
}

export function showServerMods(event: BrandModsEvent): void {
  // Other events about these mods pass without a toast.
  if (event.type !== 'switched-off') return
  send('event:toast', {
    // What the settings answer to their switch has the same id, and takes the place of this.
    id: 'server-mods',
    kind: 'warn',
    title: 'The server mods are off',
    message: `${event.reason} You can switch them on again in the settings.`,
    sticky: true,
    actions: [{ id: 'open:settings', label: 'Open settings', payload: { section: 'launcher' } }],
  })
}

export function showRelease({ modId }: ReleaseEvent): void {
  const selected = instances.selected()
  // A mod that isn't listed, or has no current release, gives an empty list. That counts as
  // unknown, not as unsuitable.
  const versions = serverModReleases.status().mods.find(mod => mod.modId === modId)?.current?.mcVersions ?? []
  // True only if an instance with a version is selected, the release names its versions, and none
  // of them serves it. With any of these unknown, the player reads that it loads next time. The
  // check also tells TypeScript that `selected` exists in the message below, which works because
  // both are constants.
  const isForOther = selected?.version && versions.length > 0 && !servesVersion(versions, selected.version)
  send('event:toast', {
    kind: 'info',
    title: `${serverModReleases.label(modId)} has a new version`,
    message: isForOther
      ? `It’s for Minecraft ${versions.join(', ')}, and ${selected.name} has ${selected.version}.`
      : 'It loads next time you play.',
    // Long enough to reach the button.
    life: 8000,
    actions: [{ id: 'open:settings', label: 'Show versions', payload: { section: 'launcher' } }],
  })
}

export function showReplacedApi({ instanceId, gameVersion, old, installed }: ApiReplaced): void {
  // Has no id, so replacements in several instances are all reported.
  send('event:toast', {
    kind: 'info',
    title: 'Another Fabric API is in use',
    message: `${old} isn’t known to be made for ${gameVersion}, so ${instances.get(instanceId)?.name ?? 'the game'} now has ${installed}. The old file is in the backups.`,
    sticky: true,
  })
}

export function showReplacedJava({ reason }: RuntimeResolution): void {
  send('event:toast', {
    id: 'other-java',
    kind: 'warn',
    title: 'Not the Java that you chose',
    message: reason,
    isAnswer: true,
    // Long enough to reach the button.
    life: 8000,
    actions: [{ id: 'open:settings', label: 'Choose Java', payload: { section: 'java' } }],
  })
}

export function showSearchResult(event: BisectEvent): void {
  // The rounds in between are not reported here; only the end is.
  if (event.type !== 'ended') return
  const { outcome } = event
  const { instanceId: id } = event.run
  const name = instances.get(id)?.name ?? 'this instance'
  const note = event.run.note ?? 'The search for a broken mod has ended.'
  if (outcome === 'culprit') {
    // Takes the place of the reminder from the start of the session, which has the same id and
    // would now wrongly say that mods are still off.
    send('event:toast', {
      id: SEARCH,
      kind: 'success',
      title: `Found: ${event.run.culprit?.label ?? 'the broken mod'}`,
      message: note,
      // The player has just closed the game, and may not be looking at this window yet.
      sticky: true,
      actions: [{ id: 'open:mods', label: 'Show mods', instance: { id, name } }],
    })
  } else {
    // Any outcome but 'culprit' ends up here, and only 'error' looks like one. It isn't sticky,
    // since there is no mod to act on.
    send('event:toast', {
      id: SEARCH,
      kind: outcome === 'error' ? 'error' : 'info',
      title: 'The search for a broken mod has ended',
      message: note,
      actions: [{ id: 'open:logs', label: 'Show search' }],
    })
  }
}

/**
 * Reminds the player of a search left open in an earlier session: until it ends, some of their mods are off.
 */
export function remindOfSearch(): void {
  const run = modBisect.status()
  // Covers both no search at all and one that has already ended.
  if (!run?.active) return
  send('event:toast', {
    id: SEARCH,
    kind: 'warn',
    title: 'Some of your mods are switched off',
    message: `You’re still looking for the broken mod in ${instances.get(run.instanceId)?.name ?? 'an instance'}. Your mods come back on at the end.`,
    sticky: true,
    actions: [{ id: 'open:logs', label: 'Keep searching' }],
  })
}

export function celebrate(event: StatsEvent): void {
  // The setting applies to badges alone. With it off, a badge event fails the next check by its
  // type and shows nothing, while streaks still appear.
  if (event.type === 'badge' && settings.all().notifications.badgeUnlocks) {
    const { label: title, blurb: message } = event.badge
    send('event:toast', { kind: 'badge', celebrate: true, title, message })
  } else if (event.type === 'streak' && event.streak.current > 1) {
    // A streak of 1 is left out above, so the smallest title is “2 days in a row”.
    const title = `${event.streak.current} days in a row`
    const message = 'Come back tomorrow to keep it going.'
    send('event:toast', { kind: 'badge', silent: true, title, message })
  }
}

export function showDiscordLink(event: LinkEvent): void {
  if (event.type === 'link' && event.status === 'linked') {
    const message = `${event.user.username} is linked with this launcher.`
    send('event:toast', { kind: 'success', title: 'Discord is linked', message })
  } else if (event.type === 'link' && event.status !== 'started') {
    // 'started' is left out because the player is still busy linking. Of the other statuses, only
    // 'expired' has its own words.
    const message =
      event.status === 'expired' ? 'The link was not confirmed in time. Start again.' : 'Nothing was linked.'
    send('event:toast', { silent: true, title: 'Discord', message })
  } else if (event.type === 'roles' && !event.ok && event.reason === 'not-a-member') {
    // Other reasons for missing roles show no toast, as this is the one that the player can settle
    // by joining.
    const message = event.detail ?? 'Join the Discord server of Pelto SMP to get your roles.'
    send('event:toast', { silent: true, title: 'No roles yet', message })
  }
}

/** What the launcher does without a file, and without some of its values. */
const DAMAGED = new Map([
  [
    'settings.json',
    [
      'Your settings couldn’t be read, so all are as at the first start.',
      'Some of your settings were damaged. They’re as at the first start, and the others as you left them.',
    ],
  ],
  [
    'accounts.json',
    ['Your accounts couldn’t be read. Sign in again.', 'Some details of your accounts were damaged.'],
  ],
  [
    'instances.json',
    [
      'The list of your instances was damaged. They were found again by their folders, so check their names and versions.',
      'Some details of your instances were damaged. Check their versions before you play.',
    ],
  ],
  [
    'servers.json',
    [
      'Your list of servers couldn’t be read, so it begins anew.',
      'Some details of your servers were damaged.',
    ],
  ],
  [
    'stats.json',
    ['Your play time couldn’t be read, so it begins anew.', 'Some of your play time was damaged.'],
  ],
])

/** Some files can't be read after the computer has crashed, for example. */
export function warnOfUnreadable(): void {
  // Gathers one sentence for each damaged file. `flatMap` adds a string as a single item and drops
  // an empty array, so files without a text vanish from the list.
  const effects = unreadable().flatMap(({ path, isPartly }) => {
    // A damaged file may carry a suffix: 'settings.json.corrupt-12' is looked up as
    // 'settings.json'. For a name that isn't in the map, both texts are undefined.
    const [whole, partly] = DAMAGED.get(basename(path).replace(/\.corrupt-\d+$/, '')) ?? []
    return (isPartly ? partly : whole) ?? []
  })
  // Also ends here if files were damaged but none has a text in the map.
  if (effects.length === 0) return
  // One toast covers all files. The texts are joined by spaces, so each entry in the map must be a
  // full sentence.
  send('event:toast', {
    kind: 'warn',
    title: 'Some of your data was damaged',
    message: [...effects, 'The old files are still in the launcher’s folder.'].join(' '),
    isUrgent: true,
    sticky: true,
    actions: [{ id: 'open-folder', label: 'Open folder', path: application.dataFolder() }],
  })
}

/** Otherwise the player could take the worlds for whole. */
export function warnOfHalfDeleted(): void {
  // One toast for each instance, without an id, so that none replaces another.
  for (const id of halfDeleted) {
    send('event:toast', {
      kind: 'warn',
      title: `${instances.get(id)?.name ?? 'An instance'} is back`,
      message:
        'The launcher was closed while it was being deleted, so its worlds may have lost files. Copy what you want to keep, then delete it again.',
      sticky: true,
      actions: [{ id: 'open:instances', label: 'Open instances' }],
    })
  }
}

/** Without this message, the player wouldn't know that changes on the pages will be lost on exit. */
export function warnOfUnsaved(error: Error): void {
  // Saving may fail again and again; the fixed id keeps that to one message. A known disk problem
  // gets its plain wording, anything else the error's own.
  send('event:toast', {
    id: 'unsaved',
    kind: 'error',
    title: 'Your changes can’t be saved',
    message: diskTrouble(error) ?? error.message,
    isAnswer: true,
  })
}

/** For a running game, whose player looks at nothing else. */
export function warnOfDisk(trouble: DiskTrouble): void {
  // Any trouble other than 'full' is told as a missing drive, so a new kind needs its own text
  // here.
  const isFull = trouble === 'full'
  send('event:toast', {
    id: 'disk-trouble',
    kind: 'error',
    title: isFull ? 'The disk is nearly full' : 'The drive with your worlds is gone',
    message: isFull
      ? 'Soon the game can’t save your world any more, and it may not tell you. Free some space before you play on or close the game.'
      : 'The game can’t save your world, and it may not tell you. Connect the drive again before you play on or close the game.',
    isUrgent: true,
    isOfGame: true,
    sticky: true,
  })
  // If the window was closed for the game, this opens a new one and loads the page; otherwise it
  // comes to the front.
  showOrReopen()
}

/** The game starts all the same. */
export function warnOfOldSignIn({ id, name, error }: RenewalRefusedEvent): void {
  // The id holds the account, so two accounts with refused sign-ins each keep a message. `error`
  // stands before another sentence and must be complete in itself.
  send('event:toast', {
    id: `old-sign-in:${id}`,
    kind: 'warn',
    title: `${name}’s sign-in couldn’t be renewed`,
    message: `${error} The game starts all the same, but servers may refuse you.`,
    isAnswer: true,
    sticky: true,
    actions: [{ id: 'open:profile', label: 'Open profile' }],
  })
}

export function warnOfAutostart(reason: string): void {
  send('event:toast', { kind: 'error', title: 'The launcher can’t start with the computer', message: reason })
}

export function warnOfRevert(version: string): void {
  // `version` is the one that failed, not the one now running.
  send('event:toast', {
    kind: 'warn',
    title: `PeltoLauncher ${version} didn’t start`,
    message: 'The previous version is back. To try again, search for “updates” in the bar at the top.',
    sticky: true,
  })
}
