// Puts the temporary files of a command, and of everything that it starts, into one folder, which is deleted at
// the end.
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const PREFIX = 'pelto-run-'
/** A browser notices only a moment later that its launcher has ended, and may write until then. */
const BROWSER_END_MS = 500

export function useOwnFolder() {
  clearLeftovers()
  const folder = join(tmpdir(), `${PREFIX}${process.pid}`)
  mkdirSync(folder)
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = folder
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit(1))
  process.once('exit', () => {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, BROWSER_END_MS)
    rmSync(folder, { recursive: true, force: true, maxRetries: 30, retryDelay: 100 })
  })
}

/** Deletes what a killed run has left. */
function clearLeftovers() {
  for (const name of readdirSync(tmpdir())) {
    if (!name.startsWith(PREFIX) || isRunning(Number(name.slice(PREFIX.length)))) continue
    try {
      rmSync(join(tmpdir(), name), { recursive: true, force: true })
    } catch {
      // It belongs to another user.
    }
  }
}

function isRunning(pid) {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return error.code === 'EPERM'
  }
}
