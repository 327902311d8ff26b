/**
 * Services that take part in a launch. Each joins with its module, once, at the start of the launcher:
 * `launch.join({ stats })`. A launch leaves out the steps of those that haven't joined.
 */
import type { AccountRecord } from '../../../../shared/records/accounts.js'
import type { CrashTelemetryData } from '../../../../shared/records/crash.js'
import type { PlaySession, SessionEndReason } from '../../../../shared/records/stats.js'

export interface LaunchPartners {
  /** Without it nobody is signed in, and only the demo can be played. */
  accounts: {
    active(): AccountRecord | null
    /** The tokens of accounts are empty before it. */
    unlock(): Promise<void>
    /** The account that plays, with a token that the game services accept. */
    accessTokenFor(): Promise<{ account: AccountRecord; token: string }>
  }
  /** The mods of the server network. */
  serverMods: {
    status(): { disabled: boolean }
    /** Brings the instance's mods folder up to date. */
    sync(instanceId: string): Promise<unknown>
    resetInbox(instanceId: string): unknown
    publishBadges(instanceId: string): unknown
    /** Between these two, badges reach the running game. */
    startLive(instanceId: string): void
    stopLive(): void
    /** Id of the server mod that a crashed game's output points at. */
    blameFor(output: string): string | null
    disable(reason: string): unknown
  }
  stats: {
    startSession(instanceId: string): unknown
    endSession(reason: SessionEndReason): PlaySession | null
    /** For a game that an earlier launcher has started and that still runs. */
    continueSession(): void
  }
  telemetry: {
    report(kind: 'crash', data: CrashTelemetryData): unknown
  }
}

export const partners: Partial<LaunchPartners> = {}

export function join(more: Partial<LaunchPartners>): void {
  Object.assign(partners, more)
}

/** Read afresh wherever it matters: a crash can switch them off. */
export function serverModsAreOn(): boolean {
  return partners.serverMods?.status().disabled === false
}
