/*
 * Writes a finished scan report as lines of text: first the file and its verdict, then the kinds
 * of malware, if there are any, and one line for each finding, in the order the report already
 * has. It takes the score as it is and calculates no risk.
 */
import type { Finding, ScanReport } from '../../../../shared/records/scan.js'

/** The report as plain text, which players can send to someone who knows more. */
export function reportText(report: ScanReport): string {
  const { name, score, verdict, judgedBy, size, sha256, scannedAt, counts, families, findings } = report
  const megabytes = (size / 1024 / 1024).toFixed(2)
  return [
    `${name}: ${score === null ? 'not judged' : `${score} of 100`}`,
    ...(verdict.note ? [`Verdict: ${verdict.label}. ${verdict.note}`] : []),
    `Scanned: ${scannedAt}, with the rules of PeltoLauncher ${judgedBy}`,
    `Size: ${megabytes} MB, ${counts.entries ?? 0} files, ${counts.classesAnalysed ?? 0} classes read`,
    `SHA-256: ${sha256}`,
    '',
    ...(families.length > 0
      ? [
          `Kinds of malware: ${families.map(({ label, confidence }) => `${label} (${confidence})`).join(', ')}`,
        ]
      : []),
    '',
    ...findings.map(lineOf),
    '',
    'Scanned by PeltoLauncher. A scan reads a file without running it, so it can miss things.',
  ].join('\n')
}

/**
 * The brackets around the detail are left out when there is none.
 */
function lineOf({ category, name, detail, severity, evidence }: Finding): string {
  return `[${category}] ${name}${detail ? ` (${detail})` : ''} · ${severity} · ${evidence.join(' | ')}`
}
