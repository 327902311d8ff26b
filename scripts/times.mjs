// How long each test file took the last time: one that takes long and begins last would keep everybody waiting.
import { existsSync, readFileSync, writeFileSync } from 'node:fs'

/** A test is named after its source or after what that was compiled to. */
const nameOf = file => file.replace(/^.*?[\\/]test[\\/](dist[\\/])?|\.[jt]s$/g, '')

export class Times {
  #path
  #ms

  constructor(path) {
    this.#path = path
    this.#ms = existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {}
  }

  /** `guess` gives the time of a file that has never run. */
  longestFirst(files, guess = () => 0) {
    const timeOf = file => this.#ms[nameOf(file)] ?? guess(file)
    return files.toSorted().sort((one, other) => timeOf(other) - timeOf(one))
  }

  /** `took` is a map from files to ms. */
  save(took) {
    for (const [file, ms] of took) this.#ms[nameOf(file)] = ms
    writeFileSync(this.#path, JSON.stringify(this.#ms))
  }
}
