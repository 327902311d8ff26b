export const REPORT_KINDS = ['install', 'session', 'login', 'discord', 'badge', 'crash'] as const

export type ReportKind = (typeof REPORT_KINDS)[number]

/** Members of every report. Each kind adds its own. */
export interface ReportPayload {
  type: ReportKind
  launcherId: string
  version: string
  /** ISO time. */
  timestamp: string
  hostName: string
  [member: string]: unknown
}

export type ReportResult =
  { queued: true; payload: ReportPayload } | { sent: false; reason: string; payload: ReportPayload }

export interface TelemetryPreview {
  kind: ReportKind
  payload: ReportPayload
  enabled: boolean
  baseUrl: string
}

export interface ServiceHealth {
  ok: boolean
  /** The same value as `ok`. */
  reachable: boolean
  /** Milliseconds since the epoch. */
  at: number
  latencyMs: number | null
  error: string | null
}

export interface TelemetryContext {
  installCount: number | null
  country: string | null
  lastHealth: ServiceHealth | null
  launcherId: string
  baseUrl: string
  enabled: boolean
  /** Reports waiting to be sent. */
  pending: number
}

export interface Announcement {
  id: string
  /** Milliseconds since the epoch. */
  at: number
  title: string
  message: string
  link?: string | null
  /** `warn` and `success` have their own colour. All others look neutral. */
  kind?: string | null
}

export interface AnnouncementsReply {
  announcements: Announcement[]
  /** 0 if nothing was ever downloaded. */
  fetchedAt: number
  cached?: boolean
  /** The service didn't answer, so this is an older copy. */
  stale?: boolean
  error?: string
  /** The service didn't answer and there is no older copy. */
  offline?: boolean
}

export interface VersionPolicy {
  latest: string
  minimum: string
  force: boolean
  message: string | null
  /** Why the service gave no answer. Then the rest is older, or only assumed. */
  error?: string
}
