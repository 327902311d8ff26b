/** Follows the log file of an instance's game while the player looks at it. */
import { statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { codeOf, messageOf } from '../../util/errors.js'
import { LineDecoder } from '../../util/line-decoder.js'
import { logger } from '../../util/logger.js'

/**
 * How often the file is checked. Watching it isn't enough: some systems report no changes while the game has
 * it open.
 */
const LOOK_MS = 250
/**
 * If more than this was added since the last check, only the end is read. It would be too fast to follow
 * anyway.
 */
const MAX_BYTES = 1024 * 1024
/** Enough to recognise a file by its first line, which begins with the time at which the game started. */
const HEAD_BYTES = 32

const log = logger.scope('logs')

export class FileTail {
  readonly #path: string
  readonly #tell: (lines: string) => void
  readonly #isPiped: () => boolean
  #timer: NodeJS.Timeout | undefined
  #stopped = false
  #position = 0
  #head: Buffer | undefined
  #decoder = new LineDecoder()
  #wasPiped = false
  #failed = false
  #insideLine = false

  /**
   * Passes every whole line written from now on to `tell`. Lines are skipped while `isPiped` returns true,
   * because the game's output then arrives through a pipe, too.
   */
  constructor(path: string, tell: (lines: string) => void, isPiped: () => boolean) {
    this.#path = path
    this.#tell = tell
    this.#isPiped = isPiped
    this.#position = statSync(path, { throwIfNoEntry: false })?.size ?? 0
    this.#schedule()
  }

  stop(): void {
    this.#stopped = true
    clearTimeout(this.#timer)
  }

  #schedule(): void {
    this.#timer = setTimeout(() => this.#look(), LOOK_MS).unref()
  }

  async #look(): Promise<void> {
    try {
      await this.#readOn()
      this.#failed = false
    } catch (error) {
      if (!this.#failed && codeOf(error) !== 'ENOENT') {
        log.warn(`The game's log can't be followed: ${messageOf(error)}`)
        this.#failed = true
      }
    }
    if (!this.#stopped) this.#schedule()
  }

  async #readOn(): Promise<void> {
    const isPiped = this.#isPiped()
    // Lines found in the first check after the game's end also came through the pipe.
    const skip = isPiped || this.#wasPiped
    this.#wasPiped = isPiped

    const file = await open(this.#path)
    try {
      const { size } = await file.stat()
      const { buffer: start, bytesRead: startBytes } = await file.read(
        Buffer.alloc(HEAD_BYTES),
        0,
        HEAD_BYTES,
        0,
      )
      this.#recognise(start.subarray(0, startBytes), size)
      if (skip) {
        this.#position = size
        return
      }
      if (size - this.#position > MAX_BYTES) {
        this.#restartAt(size - MAX_BYTES)
        this.#insideLine = true
      }
      const length = size - this.#position
      if (length === 0) return
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, this.#position)
      if (this.#stopped) return
      this.#position += bytesRead
      // If a file is emptied while the game is writing to it, it then begins with many zero bytes.
      const lines = this.#decoder.write(buffer.subarray(0, bytesRead)).replaceAll('\0', '')
      if (lines === '') return
      this.#tell(this.#insideLine ? lines.slice(lines.indexOf('\n') + 1) : lines)
      this.#insideLine = false
    } finally {
      await file.close()
    }
  }

  /** Checks whether this is still the same file. */
  #recognise(head: Buffer, size: number): void {
    const known = this.#head
    this.#head = head
    const isSame = known ? head.subarray(0, known.length).equals(known) : size >= this.#position
    if (!isSame) this.#restartAt(0)
    // Part of the file was removed.
    else if (size < this.#position) this.#restartAt(size)
  }

  #restartAt(position: number): void {
    this.#position = position
    this.#insideLine = false
    this.#decoder = new LineDecoder()
  }
}
