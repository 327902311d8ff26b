/*
 * Hands the page's telemetry requests to the service, and shows what a payload would hold without
 * calling report.
 */
import * as telemetry from '../../services/telemetry/index.js'
import { define } from '../registry.js'

define('telemetry:report', ({ kind, data = {} }) => telemetry.report(kind, data))
// A kind counts as enabled when objection returns undefined for it; the payload is built either
// way.
define('telemetry:preview', ({ kind }) => ({
  kind,
  payload: telemetry.buildPayload(kind),
  enabled: telemetry.objection(kind) === undefined,
  baseUrl: telemetry.context().baseUrl,
}))
define('telemetry:announcements', ({ force }) => telemetry.announcements(force))
define('telemetry:versionPolicy', ({ force }) => telemetry.versionPolicy(force))
define('telemetry:health', telemetry.health)
