import type { ScanReport } from '../../../../shared/records/scan.js'
import type { PageContext } from '../../app/context.js'
import { attempt } from '../../app/state.js'

/** What a player can do with a report, wherever it is shown. */
export interface ReportActions {
  showInFolder(id: string): Promise<void>
  copy(id: string): Promise<void>
  scanAgain(scan: Pick<ScanReport, 'path'>): void
  /** Asks the assistant for an explanation. */
  explain(id: string): Promise<string>
  /** Whether the player's settings keep reports away from the assistant. */
  keepsReports(): boolean
}

export function reportActions({ api, toast, settings }: PageContext): Omit<ReportActions, 'scanAgain'> {
  return {
    async showInFolder(id) {
      await attempt(api.scan.reveal({ id }), { title: 'Couldn’t show the file' })
    },
    async copy(id) {
      const copied = await attempt(api.scan.copyReport({ id }), { title: 'Couldn’t copy the report' })
      if (copied.ok) toast.success('Report copied', 'Paste it wherever you ask for help.')
    },
    async explain(id) {
      const { result } = await api.ai.explainScan({ id })
      return result.text
    },
    keepsReports: () => !settings('ai.sendScanReports'),
  }
}
