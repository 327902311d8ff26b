/** The thread of one scan. Nobody waits for it, so it reads without pauses. */
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '../../util/errors.js'
import { ZipError } from '../../util/zip.js'
import { analyze } from './analyze.js'
import { digest } from './digest.js'
import type { ExamineMessage } from './examine.js'

const send = (message: ExamineMessage): void => parentPort?.postMessage(message)

try {
  const read = await digest(String(workerData), { onProgress: progress => send({ progress }) })
  send({ progress: 'judging' })
  const analysis = analyze(read)
  const { name, size, sha256, sha1, counts, manifest, signed, nested, disguised, hashes, meta } = read
  const { incomplete } = meta
  send({
    examined: {
      digest: { name, size, sha256, sha1, counts, manifest, signed, nested, disguised, hashes, incomplete },
      analysis,
    },
  })
} catch (error) {
  // Only the archive reader's own messages are meant for players.
  send(error instanceof ZipError ? { error: error.message } : { failure: messageOf(error) })
}
