/**
 * Handles what a running game prints: saves it to a file, shows it in the live log, and keeps the end to
 * judge a crash by.
 */
import { once } from 'node:events'
import { createWriteStream, type WriteStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageOf } from '../../../util/errors.js'
import { sizeOf, writeWhole } from '../../../util/files.js'
import { LineDecoder } from '../../../util/line-decoder.js'
import { logger } from '../../../util/logger.js'
import { maskTokens } from '../../../util/mask-tokens.js'
import { CRASH_BANNER, startsReport } from '../../crash-analyzer/index.js'
import * as logs from '../../logs/index.js'
import { XmlLog } from './xml-log.js'

const TAIL_LENGTH = 64_000
const ERROR_TAIL_LENGTH = 8_000
/** Limit for a game that prints errors without end, so that it doesn't fill the disk. */
const MAX_FILE_LENGTH = 64 * 1024 * 1024
/**
 * How often lines are passed to the live log. If the game prints too many in that time, only the latest are
 * shown.
 */
const PORTION_MS = 250
const PORTION_LINES = 1000
const HIDDEN = '[hidden]'

const log = logger.scope('launch')

export class GameOutput {
  /** The latest output of both streams, and of the error stream alone. */
  tail = ''
  errorTail = ''
  /** Whether the game has printed a crash report. */
  crashReport = false
  readonly #secret: string
  readonly #file: WriteStream
  #fileLength = 0
  #fileFailed = false
  #waiting: string[] = []
  #leftOut = 0
  #timer: NodeJS.Timeout | undefined

  /** `secret` is the token that the game was started with; it is hidden in the output. */
  constructor(path: string, secret: string) {
    this.#secret = secret
    this.#file = createWriteStream(path, { flags: 'a', mode: 0o600 })
    this.#file.on('error', error => {
      if (!this.#fileFailed) log.warn(`The game's output can't be saved: ${messageOf(error)}`)
      this.#fileFailed = true
    })
  }

  /** Resolves when the stream has ended, even if it broke off. */
  async follow(stream: Readable, isErrorStream: boolean): Promise<void> {
    const decoder = new LineDecoder()
    const log4j = new XmlLog()
    try {
      for await (const chunk of stream) {
        await this.#take(log4j.toText(decoder.write(chunk)), isErrorStream)
        // Gives other work a turn after every chunk. A game that prints faster has to wait.
        await nextTurn()
      }
    } catch (error) {
      log.debug(`The game's output broke off: ${messageOf(error)}`)
    }
    await this.#take(log4j.toText(decoder.end()), isErrorStream)
  }

  /** Resolves when the file is complete or has failed. */
  async close(): Promise<void> {
    this.#tellLines()
    clearTimeout(this.#timer)
    this.#fileFailed = true
    this.#file.end()
    await finished(this.#file).catch(() => {})
  }

  async #take(raw: string, isErrorStream: boolean): Promise<void> {
    if (raw === '') return
    const text = maskTokens(hideSecret(raw, this.#secret))
    this.tail = (this.tail + text).slice(-TAIL_LENGTH)
    if (isErrorStream) this.errorTail = (this.errorTail + text).slice(-ERROR_TAIL_LENGTH)
    this.crashReport ||= text.includes(CRASH_BANNER) && text.split('\n').some(startsReport)
    this.#queueLines(text)
    await this.#write(text)
  }

  async #write(text: string): Promise<void> {
    if (this.#fileFailed || this.#fileLength > MAX_FILE_LENGTH) return
    this.#fileLength += text.length
    const isFull = this.#fileLength > MAX_FILE_LENGTH
    if (isFull) log.warn('The game writes more than the launcher saves. Its own log file has the rest.')
    const note = isFull ? '\n[The launcher doesn’t save the rest of this output.]\n' : ''
    const hasRoom = this.#file.write(text + note)
    if (!hasRoom) await once(this.#file, 'drain').catch(() => {})
  }

  #queueLines(text: string): void {
    const lines = text.split('\n')
    if (lines.at(-1) === '') lines.pop()
    const all = [...this.#waiting, ...lines]
    this.#waiting = all.slice(-PORTION_LINES)
    this.#leftOut += all.length - this.#waiting.length
    if (!this.#timer) this.#tellLines()
  }

  #tellLines(): void {
    this.#timer = undefined
    if (this.#waiting.length === 0) return
    const lines = this.#waiting
    this.#waiting = []
    if (this.#leftOut > 0) {
      logs.pushGameLine(`… ${this.#leftOut} lines left out: the game writes very fast`, 'launcher')
      this.#leftOut = 0
    }
    logs.pushLines(`${lines.join('\n')}\n`)
    this.#timer = setTimeout(() => this.#tellLines(), PORTION_MS).unref()
  }
}

/**
 * Hides a token in a log file that the game or Java has written. Without `secret`, hides everything that looks
 * like one.
 */
export async function hideSecretInFile(file: string, secret?: string): Promise<void> {
  const size = await sizeOf(file)
  if (!size || size > MAX_FILE_LENGTH) return
  try {
    // Read with one character for each byte, so that the rest stays the same in any encoding.
    const text = await readFile(file, 'latin1')
    const hidden = secret === undefined ? maskTokens(text) : hideSecret(text, secret)
    if (hidden !== text) await writeWhole(file, Buffer.from(hidden, 'latin1'))
  } catch (error) {
    log.warn(`A log of the game may hold a sign-in token: ${messageOf(error)}`, { file })
  }
}

function hideSecret(text: string, secret: string): string {
  return secret ? text.replaceAll(secret, HIDDEN) : text
}
