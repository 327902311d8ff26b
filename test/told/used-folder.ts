/**
 * The data folder of somebody who has played for weeks. No two things in it are alike, and no setting is as at the first
 * start, so that a mix-up shows. Everything is written by the launcher's own services.
 */
import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { mock } from 'node:test'
import {
  init as openAccounts,
  type SignedInAccount,
  updateAccount,
  upsertAccount,
} from '#app/main/services/accounts/store.js'
import { noteLastGame } from '#app/main/services/instance-recovery.js'
import * as instances from '#app/main/services/instances.js'
import { noteCrash, noteInnocent } from '#app/main/services/logs/crash-notes.js'
import { runsFolder } from '#app/main/services/logs/files.js'
import { noteRun } from '#app/main/services/logs/owners.js'
import * as launch from '#app/main/services/minecraft/launch/launch-notes.js'
import { noteMods } from '#app/main/services/minecraft/worlds/mod-list.js'
import { answerTo, partOf } from '#app/main/services/minecraft/worlds/risks/agreed.js'
import * as modBisect from '#app/main/services/mod-bisect.js'
import * as mods from '#app/main/services/mods/index.js'
import { paths } from '#app/main/services/paths.js'
import { SecureStore } from '#app/main/services/secure-store/index.js'
import * as saved from '#app/main/services/servers/saved.js'
import * as settings from '#app/main/services/settings.js'
import * as stats from '#app/main/services/stats/index.js'
import { saveAll } from '#app/main/services/store-file.js'
import * as uiState from '#app/main/services/ui-state.js'
import { bornAt } from '#app/main/util/file-times.js'
import type { SettingsDocument } from '#app/shared/records/settings.js'
import { fabricMod } from '../main/services/mods/mods-folder.js'

/** A few depend on the computer, or would lead to another service: these stay as they are. */
const SETTINGS: SettingsDocument = {
  general: {
    language: 'en',
    startPage: 'home',
    launchOnStartup: false,
    minimizeToTray: true,
    closeToTray: true,
    discordRichPresence: false,
    checkUpdatesOnStartup: false,
    wizardCompleted: true,
  },
  appearance: {
    theme: 'aurora',
    accentMode: 'custom',
    accent: '#aa3311',
    glassOpacity: 0.7,
    blur: 10,
    radius: 20,
    grain: 0.05,
    gradient: { enabled: false, from: '#112233', to: '#445566', angle: 90, speed: 30 },
    animatedBackground: false,
    parallax: 0.2,
    rotateBackground: false,
    rotateMinutes: 25,
    paletteFromWallpaper: false,
    vignette: 0.3,
    displayFont: 'pixel',
    cursor: 'system',
    cursorTrail: false,
    motion: 'reduced',
    numberStyle: 'full',
    zoom: 1.2,
    sidebarCompact: false,
  },
  minecraft: {
    instanceId: 'castles',
    version: '1.20.4',
    lastVersion: '1.20.4',
    width: 1600,
    height: 900,
    fullscreen: true,
    closeLauncherOnLaunch: false,
    showGameLog: false,
    gameDir: '',
    useInstanceGameDir: true,
    jvmPreset: 'performance',
    customJvmArgs: '-Dall=games',
    autoConnect: 'all.example.com',
    demo: true,
  },
  java: {
    autoDetect: false,
    javaPath: '',
    preferBundledRuntime: true,
    minMemoryMb: 768,
    maxMemoryMb: 3072,
    garbageCollector: 'serial',
    customArgs: '-Dall=java',
  },
  performance: {
    lowMemoryMode: false,
    hardwareAcceleration: true,
    frameRateCap: 60,
    cacheAssets: true,
    watchFilesystem: false,
    animationQuality: 'medium',
    maxConcurrentDownloads: 5,
  },
  downloads: {
    verifyChecksums: false,
    retries: 1,
    keepInstallers: true,
    mirror: 'official',
    pauseOnMetered: false,
  },
  notifications: {
    toasts: true,
    sounds: true,
    updaterAlerts: false,
    badgeUnlocks: false,
    downloadComplete: false,
    doNotDisturb: true,
  },
  advanced: {
    apiBaseUrl: '',
    microsoftClientId: '',
    microsoftRedirectUri: '',
    discordClientId: '77',
    logLevel: 'warn',
    verboseIpc: false,
    keepLauncherOpen: false,
    experimental: true,
    gameLogBuffer: 1000,
  },
  privacy: {
    telemetry: 'on',
    crashReports: false,
    shareModList: true,
    anonymiseHostName: true,
    shareLauncherLogs: true,
    identifyAccount: false,
  },
  ai: { enabled: true, model: 'any/small:free', sendScanReports: false },
  developer: {
    enabled: true,
    devToolsOnStart: false,
    mockApi: false,
    allowPrereleaseUpdater: true,
    showFpsMeter: true,
  },
}

/**
 * The world Harbour gets a note that it was played with this mod, while no jar for it is put into
 * a folder here. Its id has to stay the word that ends the agreement text below, "without
 * lanterns".
 */
const LANTERNS = { id: 'lanterns', name: 'Lanterns', version: '2.0', file: 'lanterns.jar' }

export interface UsedFolder {
  /** Where Castles and Old days play together. */
  together: string
  /** The first one plays. */
  accounts: readonly SignedInAccount[]
  /** One of them has to sign in again. */
  signedOut: string
  /** The ports of two servers. */
  ports: readonly [number, number]
}

/**
 * Goes through a month in the order of its dates: accounts, instances, a world, servers, games, a
 * crash, then the settings. Later steps use ids and folders from earlier ones, so moving a step
 * can break those after it.
 */
export async function writeUsedFolder(
  dataDir: string,
  { together, accounts, signedOut, ports }: UsedFolder,
): Promise<void> {
  // Only `Date` is replaced, so promises and timers go on as usual. The date stands still between
  // two calls of `on`, which makes every timestamp below predictable.
  mock.timers.enable({ apis: ['Date'] })
  // The offset is fixed, so the time zone of the computer doesn't matter: `on('05-18')` is 17:00
  // UTC. Day and time need two digits each, or the text is no longer a valid ISO date.
  const on = (day: string, time = '20:00') => mock.timers.setTime(Date.parse(`2026-${day}T${time}+03:00`))
  on('05-18')
  // This must neither need nor change the system's own storage.
  SecureStore.register('os-protected', {
    available: () => false,
    encrypt: text => text,
    decrypt: text => text,
  })
  settings.init(dataDir)
  uiState.init().patch({ lastPage: 'servers', sidebarSections: { play: false } })
  instances.init()
  stats.init()
  mods.init()
  modBisect.init()

  openAccounts()
  // Each account gets a day of its own, the first one 19 May, the second 20 May. More than three
  // would run past 22 May, where the story goes on.
  for (const [index, account] of accounts.entries()) {
    on(`05-${19 + index}`)
    upsertAccount(account)
  }
  updateAccount({ id: signedOut, needsSignIn: true })

  on('05-22')
  instances.update('pelto-smp', { name: 'Home', version: '26.2', note: 'With everybody' })
  // The folders must be there before the mods are written, because `writeFileSync` doesn't create
  // them.
  instances.ensureDirectories('pelto-smp')
  // The index becomes the version, so that the mods differ in that as well: boats 1.0, sails 1.1,
  // wind 1.2.
  for (const [index, id] of ['boats', 'sails', 'wind'].entries()) {
    writeFileSync(
      join(instances.modsPath('pelto-smp'), `${id}.jar`),
      fabricMod(id, { version: `1.${index}` }),
    )
  }
  // From here on the instance is addressed as `castles`, and "Old days" as `old-days`. `SETTINGS`
  // names `castles` too, so another name here has to be changed there.
  instances.create({ name: 'Castles', version: '26.2', memory: 2048, color: '#aa3311' })
  on('05-23')
  instances.create({ name: 'Old days', version: '1.21.11', memory: 1536, color: '#1133aa' })
  for (const id of ['castles', 'old-days']) instances.update(id, { gameDirOverride: together })
  // One instance sets only the width and the other only the height, so each leaves the other half
  // open. The numbers differ from the 1600 × 900 in `SETTINGS`.
  instances.update('castles', { resolution: { width: 1111 }, autoConnect: `127.0.0.1:${ports[0]}` })
  instances.update('old-days', { resolution: { height: 555 }, customJvmArgs: '-Dold=days' })
  on('05-24')
  instances.create({ name: 'Ruins', version: '1.20.4' })

  mkdirSync(join(together, 'saves', 'Harbour'), { recursive: true })
  writeFileSync(join(together, 'saves', 'Harbour', 'level.dat'), 'a world')
  noteMods(join(together, 'saves', 'Harbour'), { gameVersion: '26.2', mods: [LANTERNS], savedAt: 0 })

  on('05-26')
  saved.init()
  const [first, second] = ports.map(port => saved.add({ address: `127.0.0.1:${port}`, name: `Port ${port}` }))
  if (first && second) {
    // Favourite and tags go to one server, note and recent use to the other, so a mix-up of the
    // two is visible.
    saved.update(first.id, { name: 'Lighthouse', favourite: true, tags: ['calm'] })
    saved.update(second.id, { name: 'Mill', note: 'Ask for the key' })
    saved.touchRecent(second.id)
  }

  // The one who played last has agreed to play without the mod that is gone.
  const harbour = bornAt(join(together, 'saves', 'Harbour'))
  // Three parts: the missing mod, and one for each game version that shares this folder. The time
  // of birth comes from the file system, not from the mocked date, and ties the answer to this
  // very folder rather than to any world called Harbour.
  const stake = [
    partOf('mods', `Harbour ${harbour} without lanterns`),
    ...['1.21.11', '26.2'].map(version => partOf('game', version)),
  ]
  // Sorted by day, so that `castles` is the last one played. By 18 June the first `until` has
  // passed, the second is zero, and the third is later than any date can be.
  const played = [
    { id: 'old-days', day: '06-12', hours: 2, until: Date.parse('2026-06-13') },
    { id: 'pelto-smp', day: '06-16', hours: 1, until: 0 },
    { id: 'castles', day: '06-18', hours: 3, until: Number.MAX_SAFE_INTEGER },
  ]
  for (const { id, day, hours, until } of played) {
    on(day, '18:00')
    const instance = instances.requireInstance(id)
    noteRun(runsFolder(id), id)
    // Each account gets an answer for each part of the stake, all with the same `until`: two
    // accounts make six entries.
    noteLastGame({
      instance,
      sharedFolder: null,
      gameFolder: instance.gameDir,
      worldsNoted: true,
      risks: Object.fromEntries(
        accounts.flatMap(account => stake.map(part => [answerTo(part, account.id), until])),
      ),
    })
    // Has to be read before the clock moves on. For `castles` that is 18:00, the session ends at
    // 21:00, and `ms` is 10,800,000, so start, end and duration agree.
    const startedAt = Date.now()
    const ms = hours * 3_600_000
    on(day, `${18 + hours}:00`)
    instances.recordLaunch(id, ms)
    // Read anew in each round, because the totals add up: the three games bring 3 launches and 2 +
    // 1 + 3 = 6 hours.
    const { launches, totalPlaytimeMs, sessions } = stats.init().data
    stats.init().patch({
      launches: launches + 1,
      lastLaunchAt: startedAt,
      totalPlaytimeMs: totalPlaytimeMs + ms,
      days: { [`2026-${day}`]: ms },
      instances: { [id]: { playtimeMs: ms, launches: 1, lastPlayed: startedAt } },
      sessions: [...sessions, { instanceId: id, startedAt, endedAt: Date.now(), ms, reason: 'exited' }],
    })
  }
  // Nobody has told the player why this game ended.
  const captureFile = join(runsFolder('old-days'), 'run-2026-06-12T15-00-00-000Z.log')
  // The time in the file's name is 15:00 UTC, which is 18:00 at +03:00, when the game of
  // `old-days` began on 12 June.
  writeFileSync(captureFile, 'java.lang.OutOfMemoryError: Java heap space\n')
  noteCrash(captureFile)
  launch.noteCrash({ instanceId: 'old-days', captureFile })
  noteInnocent('castles', ['boats.jar'])

  on('06-18', '22:00')
  instances.select('pelto-smp')
  await modBisect.start('pelto-smp')
  // Comes after the instances and the search for a faulty mod were set up, so these values replace
  // what the settings held until then.
  settings.replace(SETTINGS)
  instances.select('castles')
  stats.evaluate()
  // Takes the unlocks of the first evaluation, so that only those of the second one, with the
  // counts of instances and servers, are still waiting.
  stats.takeUnlocks()
  // Nobody has seen the badges for these yet.
  stats.setSources(() => ({ instances: instances.count(), servers: saved.entries().length }))
  stats.evaluate()
  // Everything is saved before the folder of Ruins is renamed directly on the disk, so the
  // services don't take part in its removal.
  saveAll()
  // The launcher was killed while it deleted this one.
  renameSync(paths.instance('ruins'), `${paths.instance('ruins')}.removed-${Date.now()}`)
  // Only now, because the name of the removed folder still needs the mocked time, 22:00 on 18
  // June.
  mock.timers.reset()
}
