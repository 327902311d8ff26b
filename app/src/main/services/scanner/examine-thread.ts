/**
 * The thread that scans files, one after the other. It has nothing else to do, so it reads without pauses.
 */
import { parentPort } from 'node:worker_threads'
import { messageOf } from '../../util/errors.js'
import { ZipError } from '../../util/zip.js'
import type { ExamineMessage } from './examine.js'
import { digest } from './jar/digest.js'
import { analyze } from './verdict/analyze.js'

const send = (message: ExamineMessage): void => parentPort?.postMessage(message)

parentPort?.on('message', async (path: string) => {
  try {
    const read = await digest(path, { onProgress: progress => send({ progress }) })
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
    // Only messages from the archive reader are written for players.
    send(error instanceof ZipError ? { error: error.message } : { failure: messageOf(error) })
  }
})
