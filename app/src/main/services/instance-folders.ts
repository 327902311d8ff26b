/**
 * Caches what is in the instances' folders. A player may have hundreds, so the list shows the last scan
 * while the next one runs in the background. A folder is read again only if it has changed.
 */
import { existsSync, readdirSync, statSync } from 'node:fs'
import { access, readdir, realpath, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { mapLimit } from '../util/pool.js'
import { isModFile } from './mods/names.js'
import { paths } from './paths.js'
import { isManaged } from './server-mod-names.js'

export interface Folders {
  /** The instance's own folder. */
  home: string
  /** Inside the game folder. */
  mods: string
}

export interface Contents {
  exists: boolean
  /** Those that the page of the mods lists: switched off or on, but not the server network's own. */
  modCount: number
}

interface Look extends Contents {
  /** When the mods folder was last changed, in ms since the epoch. */
  changedAt: number
}

const PAUSE = 2000 // ms between two looks at all of them
const FOLDERS_AT_ONCE = 8
/**
 * Some disks store times in steps of 2 s, which can hide a second change. A folder changed less than this
 * many ms ago is read again.
 */
const SETTLED = 2500

const looks = new Map<string, Look>()
/** What is behind the links in the paths of the game folders. */
const places = new Map<string, string>()
let timer: NodeJS.Timeout | undefined
let looking = false
let lookedAt = 0

/** Looks into the folders synchronously, so use it for a single instance only. */
export function lookInto(folders: Folders): Contents {
  const exists = existsSync(folders.home)
  try {
    const changedAt = statSync(folders.mods).mtimeMs
    return keep(folders, exists, changedAt, () => readdirSync(folders.mods))
  } catch {
    return keep(folders, exists, 0, () => [])
  }
}

/** The result of the last look. */
export function lastSeen(folders: Folders): Contents {
  const { exists, modCount } = looks.get(keyOf(folders)) ?? { exists: true, modCount: 0 }
  return { exists, modCount }
}

/** The same for all names of one game folder. */
export function placeOf(game: string): string {
  const place = places.get(game) ?? paths.real(game)
  places.set(game, place)
  return place
}

/** Looks into all folders soon, and calls `onNews` if anything has changed since the list was made. */
export function lookSoon(all: () => readonly Folders[], onNews: () => void): void {
  if (timer || looking) return
  // Whoever needs a single instance looks into its folder, too, but tells no page.
  const shown = new Map(all().map(folders => [keyOf(folders), lastSeen(folders).modCount]))
  timer = setTimeout(
    async () => {
      timer = undefined
      looking = true
      let news = false
      await mapLimit(all(), FOLDERS_AT_ONCE, async folders => {
        const before = lastSeen(folders)
        const countBefore = shown.get(keyOf(folders)) ?? before.modCount
        const now = await scanFolder(folders)
        const hasMoved = await findPlace(dirname(folders.mods))
        news ||= hasMoved || before.exists !== now.exists || countBefore !== now.modCount
      })
      looking = false
      lookedAt = Date.now()
      if (news) onNews()
    },
    Math.min(PAUSE, Math.max(0, lookedAt + PAUSE - Date.now())),
  ).unref()
}

/** Returns whether the links have changed. */
async function findPlace(game: string): Promise<boolean> {
  const before = places.get(game)
  const now = await realpath(game).catch(() => before)
  if (now !== undefined) places.set(game, now)
  return before !== undefined && before !== now
}

async function scanFolder(folders: Folders): Promise<Contents> {
  const changedAt = await stat(folders.mods).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  )
  const exists = await access(folders.home).then(
    () => true,
    () => false,
  )
  const known = looks.get(keyOf(folders))
  const names = known?.changedAt === changedAt ? [] : await readdir(folders.mods).catch(() => [])
  return keep(folders, exists, changedAt, () => names)
}

function keep(folders: Folders, exists: boolean, changedAt: number, names: () => string[]): Contents {
  const known = looks.get(keyOf(folders))
  const modCount =
    known?.changedAt === changedAt
      ? known.modCount
      : names().filter(name => isModFile(name) && !isManaged(join(folders.mods, name))).length
  const isSettled = Math.abs(Date.now() - changedAt) > SETTLED
  looks.set(keyOf(folders), { exists, modCount, changedAt: isSettled ? changedAt : -1 })
  return { exists, modCount }
}

function keyOf({ home, mods }: Folders): string {
  return `${home}\n${mods}`
}
