/** Follows the log file of an instance's game while somebody looks at it. */
import { statSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { codeOf, messageOf } from '../../util/errors.js'
import { LineDecoder } from '../../util/line-decoder.js'
import { logger } from '../../util/logger.js'

/**
 * Some systems report no change of a file as long as the game holds it open, so the file is looked at instead of
 * watched.
 */
const LOOK_MS = 250
/** Of more than this at once only the end is read; nobody could follow the rest. */
const MAX_BYTES = 1024 * 1024
/** The first line begins with the time of the game's start. */
const HEAD_BYTES = 32

const log = logger.scope('logs')

export class FileTail {
  readonly #path: string
  readonly #tell: (lines: string) => void
  readonly #isHeardDirectly: () => boolean
  #timer: NodeJS.Timeout | undefined
  #stopped = false
  #position = 0
  #head: Buffer | undefined
  #decoder = new LineDecoder()
  #wasHeardDirectly = false
  #failed = false
  #insideLine = false

  /**
   * Tells of whole lines written from now on. While the game's output also arrives directly, the file only
   * repeats it, and its lines are passed over.
   */
  constructor(path: string, tell: (lines: string) => void, isHeardDirectly: () => boolean) {
    this.#path = path
    this.#tell = tell
    this.#isHeardDirectly = isHeardDirectly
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
    const direct = this.#isHeardDirectly()
    // What is new at the first look after the game's end was still written by it.
    const skip = direct || this.#wasHeardDirectly
    this.#wasHeardDirectly = direct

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
      // A file that was emptied while the game went on writing begins with a long run of zero bytes.
      const lines = this.#decoder.write(buffer.subarray(0, bytesRead)).replaceAll('\0', '')
      if (lines === '') return
      this.#tell(this.#insideLine ? lines.slice(lines.indexOf('\n') + 1) : lines)
      this.#insideLine = false
    } finally {
      await file.close()
    }
  }

  /** Finds out whether this is still the file that was read before. */
  #recognise(head: Buffer, size: number): void {
    const known = this.#head
    this.#head = head
    const isSame = known ? head.subarray(0, known.length).equals(known) : size >= this.#position
    if (!isSame) this.#restartAt(0)
    // Somebody has taken something out of it.
    else if (size < this.#position) this.#restartAt(size)
  }

  #restartAt(position: number): void {
    this.#position = position
    this.#insideLine = false
    this.#decoder = new LineDecoder()
  }
}
