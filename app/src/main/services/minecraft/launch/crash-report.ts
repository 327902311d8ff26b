/** Reports a crash to the network's owners, if the player allows it. */
import { readdirSync } from 'node:fs'
import type { InstanceView } from '../../../../shared/records/instances.js'
import { messageOf } from '../../../util/errors.js'
import { logger } from '../../../util/logger.js'
import { analyse } from '../../crash-analyzer/index.js'
import * as instances from '../../instances.js'
import * as settings from '../../settings.js'
import * as telemetry from '../../telemetry/index.js'

export interface CrashedRun {
  instanceId: string
  /** Null if it has been removed meanwhile. */
  instance: InstanceView | null
  outputTail: string
  exitCode: number | null
  durationMs: number
  /** Id of the server mod that probably caused the crash. */
  blamed: string | null
}

const log = logger.scope('launch')

/** Never throws, because a failed report must not disturb what follows a crash. */
export function sendCrashReport(run: CrashedRun): void {
  const { instanceId, instance, outputTail, exitCode, durationMs, blamed } = run
  try {
    const modFiles = listMods(instanceId)
    const { signature, title, cause, confidence, suspects } = analyse(outputTail, [], { hasCrashed: true })
    telemetry.report('crash', {
      exitCode,
      durationMs,
      signature,
      title,
      cause,
      confidence,
      suspects,
      blamedLauncherMod: blamed,
      mcVersion: instance?.version || null,
      loader: instance?.loader?.type ?? null,
      modCount: modFiles?.length ?? null,
      modFiles: settings.all().privacy.shareModList ? (modFiles ?? []) : [],
    })
  } catch (error) {
    log.warn(`The crash could not be reported: ${messageOf(error)}`)
  }
}

function listMods(instanceId: string): string[] | null {
  try {
    return readdirSync(instances.modsPath(instanceId)).filter(name => /\.jar$/i.test(name))
  } catch {
    return null
  }
}
