/**
 * Handles what a running game prints: saves it to a file, shows it in the live log, and keeps the end to
 * judge a crash by.
 */
import { once } from 'node:events'
import { createWriteStream, type WriteStream } from 'node:fs'
import type { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageOf } from '../../../util/errors.js'
import { LineDecoder } from '../../../util/line-decoder.js'
import { logger } from '../../../util/logger.js'
import { CRASH_BANNER, startsReport } from '../../crash-analyzer/index.js'
import * as logs from '../../logs/index.js'
import { withoutTokens } from './log-cleaning.js'
import { XmlLog } from './xml-log.js'

const TAIL_LENGTH = 64_000
const ERROR_TAIL_LENGTH = 8_000
/**
 * Limit for a game that prints errors without end, so that it doesn't fill the disk. The end of its output is
 * saved all the same, because it tells why the game ended.
 */
const MAX_FILE_LENGTH = 64 * 1024 * 1024
const END_LENGTH = 1024 * 1024
/**
 * How often lines are passed to the live log. If the game prints too many in that time, only the latest are
 * shown.
 */
const PORTION_MS = 250
const PORTION_LINES = 1000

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
  /** The latest output, once the file has reached its limit. */
  #end: string[] = []
  #endLength = 0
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
    if (this.#end.length > 0 && !this.#fileFailed) {
      this.#file.write(`\n[The launcher left out a part of this output.]\n${this.#end.join('')}`)
    }
    this.#fileFailed = true
    this.#file.end()
    await finished(this.#file).catch(() => {})
  }

  async #take(raw: string, isErrorStream: boolean): Promise<void> {
    if (raw === '') return
    const text = withoutTokens(raw, this.#secret)
    this.tail = (this.tail + text).slice(-TAIL_LENGTH)
    if (isErrorStream) this.errorTail = (this.errorTail + text).slice(-ERROR_TAIL_LENGTH)
    this.crashReport ||= text.includes(CRASH_BANNER) && text.split('\n').some(startsReport)
    this.#queueLines(text)
    await this.#write(text)
  }

  async #write(text: string): Promise<void> {
    if (this.#fileFailed) return
    if (this.#fileLength > MAX_FILE_LENGTH) {
      this.#keepEnd(text)
      return
    }
    this.#fileLength += text.length
    if (this.#fileLength > MAX_FILE_LENGTH) {
      log.warn('The game writes more than the launcher saves. Its own log file has everything.')
    }
    const hasRoom = this.#file.write(text)
    if (!hasRoom) await once(this.#file, 'drain').catch(() => {})
  }

  #keepEnd(text: string): void {
    this.#end.push(text)
    this.#endLength += text.length
    while (this.#endLength - (this.#end[0]?.length ?? 0) > END_LENGTH) {
      this.#endLength -= this.#end.shift()?.length ?? 0
    }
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
