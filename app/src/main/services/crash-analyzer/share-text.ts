import type { CrashAnalysis } from '../../../shared/records/crash.js'
import type { AnalysisMeta } from '../../../shared/records/logs.js'

/** A report that players can give to anyone who helps them. Leaves out anything the analysis didn't find. */
export function toShareText(analysis: Partial<CrashAnalysis>, meta: Partial<AnalysisMeta> = {}): string {
  const { evidence = [], suspects = [], fixes = [], stats } = analysis
  const lines = [
    'PeltoLauncher crash report',
    '',
    `Launcher: ${known(meta.launcherVersion)}`,
    `Instance: ${known(meta.instanceName)}`,
    `Game version: ${known(meta.version)}`,
    `Mod loader: ${known(meta.loader)}`,
    `Enabled mods: ${known(meta.modCount)}`,
    `Kind: ${known(analysis.signature)}`,
    `Analysed: ${timeText(stats?.generatedAt)}`,
    '',
    `Verdict: ${analysis.title ?? ''}`,
    analysis.cause ?? '',
    '',
  ]
  if (evidence.length > 0) {
    lines.push('Evidence', ...evidence.map(({ label, value }) => `- ${label}: ${value}`), '')
  }
  if (suspects.length > 0) {
    lines.push(
      'Suspects',
      ...suspects.map(({ name, fileName, why }) => `- ${name} (${fileName}): ${why}`),
      '',
    )
  }
  if (fixes.length > 0) {
    lines.push('What to try', ...fixes.map(({ label, detail }) => `- ${label}: ${detail}`))
  }
  return lines.join('\n')
}

function known(value: string | number | null | undefined): string {
  return String(value ?? 'unknown')
}

/** The analysis comes back from the page, so its time may be any value. */
function timeText(time: number | undefined): string {
  const date = new Date(time ?? Date.now())
  return Number.isNaN(date.getTime()) ? 'unknown' : date.toISOString()
}
