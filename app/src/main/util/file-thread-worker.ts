/** The worker of `FileThread`. It has nothing else to do, so it works synchronously. */
import { createHash } from 'node:crypto'
import { closeSync, fstatSync, openSync, readSync, writeFileSync } from 'node:fs'
import { parentPort } from 'node:worker_threads'
import { codeOf, messageOf } from './errors.js'
import type { FileJob, FileOutcome, FileState } from './file-thread.js'
import { PARTIAL_SUFFIX, replaceSync } from './files.js'

/**
 * All reads share this buffer; jobs run one after another without awaiting, so no two use it at
 * once.
 */
const buffer = Buffer.allocUnsafeSlow(1024 * 1024)

parentPort?.on('message', (jobs: FileJob[]) => parentPort?.postMessage(jobs.map(outcomeOf)))

/**
 * Catches per job, so one failure doesn't stop the rest of the batch, and each job keeps its place
 * in the answer.
 */
function outcomeOf(job: FileJob): FileOutcome {
  try {
    return { state: job.wanted ? write(job.path, job.wanted) : read(job.path) }
  } catch (error) {
    return { message: messageOf(error), details: { code: codeOf(error), path: job.path } }
  }
}

function write(path: string, { data, sha1 }: NonNullable<FileJob['wanted']>): FileState {
  const partial = path + PARTIAL_SUFFIX
  writeFileSync(partial, new Uint8Array(data))
  const state = read(partial)
  // On a mismatch nothing is thrown: the old file stays, and only the returned hash tells the
  // caller.
  if (!sha1 || sha1 === state.hash) replaceSync(partial, path)
  return state
}

function read(path: string): FileState {
  const file = openSync(path, 'r')
  try {
    const status = fstatSync(file)
    // Folders count as empty files.
    const size = status.isFile() ? status.size : 0
    const digest = createHash('sha1')
    // Starting from the size skips reading for folders and empty files. A file of 1.5 MiB takes
    // three reads: 1 MiB, 0.5 MiB, then 0, which ends the loop.
    for (let length = size; length > 0; ) {
      length = readSync(file, buffer)
      digest.update(buffer.subarray(0, length))
    }
    return { size, hash: digest.digest('hex') }
  } finally {
    closeSync(file)
  }
}
