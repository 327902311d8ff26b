/** Removes sign-in tokens from what the game has written. */
import { createReadStream, createWriteStream, statSync } from 'node:fs'
import { rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { PassThrough, pipeline as pass } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { constants, createGunzip, createGzip } from 'node:zlib'
import { codeOf, messageOf } from '../../../util/errors.js'
import { listFolder, replace } from '../../../util/files.js'
import { logger } from '../../../util/logger.js'
import { maskTokens } from '../../../util/mask-tokens.js'

/** Logs are searched for tokens in whole lines. A longer line is searched in pieces of this length. */
const MAX_LINE_LENGTH = 4 * 1024 * 1024
const HIDDEN = '[hidden]'

const log = logger.scope('launch')

/** Hides this token, and everything else that looks like one. */
export function withoutTokens(text: string, token: string): string {
  return maskTokens(token ? text.replaceAll(token, HIDDEN) : text)
}

/**
 * Cleans the logs in a game folder: Java's crash report contains the whole command line, and old games log it, too.
 * `startedAt` is when the last game began.
 */
export async function cleanLogs(folder: string, startedAt: number, token = ''): Promise<void> {
  // Java writes its report next to the logs of the oldest games.
  for (const place of [folder, join(folder, 'logs')]) {
    for (const file of logsSince(startedAt, place)) await cleanFile(file, token)
  }
}

/** The game packs its log at midnight, and loaders write more detailed ones of their own. */
function logsSince(time: number, folder: string): string[] {
  const isOld = (file: string) =>
    isPacked(file) && (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0) < time
  return listFolder(folder)
    .filter(name => /\.log(?:\.gz)?$/.test(name))
    .map(name => join(folder, name))
    .filter(file => !isOld(file))
}

/** An earlier game may have left a token, too. */
async function cleanFile(file: string, token: string): Promise<void> {
  const copy = `${file}.clean`
  try {
    if (!(await hasToken(file, token))) return
    const { atime, mtime, ino } = await stat(file)
    await pipeline(
      wholeLines(file),
      async function* (texts: AsyncIterable<string>) {
        for await (const text of texts) yield Buffer.from(withoutTokens(text, token), 'latin1')
      },
      isPacked(file) ? createGzip() : new PassThrough(),
      createWriteStream(copy, { mode: 0o600 }),
    )
    // The time shows to which game a log belongs.
    await utimes(copy, atime, mtime)
    // If the next game has begun its own log meanwhile, the old one is packed, and cleaned after that game.
    if ((await stat(file)).ino === ino) await replace(copy, file)
    else await rm(copy)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return
    await rm(copy, { force: true }).catch(() => {})
    log.warn(`A log of the game may hold a sign-in token: ${messageOf(error)}`, { file })
  }
}

async function hasToken(file: string, token: string): Promise<boolean> {
  for await (const text of wholeLines(file)) if (withoutTokens(text, token) !== text) return true
  return false
}

/** Read with one character for each byte, so that the rest stays the same in any encoding. */
async function* wholeLines(file: string): AsyncGenerator<string> {
  let rest = ''
  const source = createReadStream(file, { highWaterMark: 2 ** 20 })
  // A game that was killed leaves a packed log without its end. Errors arrive below, from the last stream.
  const content = isPacked(file)
    ? pass(source, createGunzip({ finishFlush: constants.Z_SYNC_FLUSH, chunkSize: 2 ** 20 }), () => {})
    : source
  for await (const chunk of content.setEncoding('latin1')) {
    const text = rest + chunk
    const end = text.length > MAX_LINE_LENGTH ? text.length : text.lastIndexOf('\n') + 1
    rest = text.slice(end)
    if (end > 0) yield text.slice(0, end)
  }
  if (rest !== '') yield rest
}

function isPacked(file: string): boolean {
  return file.endsWith('.gz')
}
