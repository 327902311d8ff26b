/** What the player is told: one verdict, and the advice that follows from it. */

import type {
  Confidence,
  NamedFamily,
  RuleFinding,
  ScanBand,
  ScanVerdict,
} from '../../../../shared/records/scan.js'
import { amount } from '../../../util/amount.js'
import { SEVERITY } from './levels.js'

interface Band extends Required<ScanBand> {
  advice: string
}

/** From the highest risk to the lowest. */
const BANDS: readonly [...Band[], Band] = [
  {
    id: 'danger',
    min: 80,
    label: 'Danger',
    tone: 'bad',
    advice: 'Don’t play with this mod. Delete the file.',
  },
  {
    id: 'high',
    min: 60,
    label: 'High risk',
    tone: 'bad',
    advice: 'Don’t use this mod, unless its author can explain what is listed here.',
  },
  {
    id: 'raised',
    min: 40,
    label: 'Raised risk',
    tone: 'warn',
    advice: 'Only use this mod if you got it from its official page. Look at the reasons first.',
  },
  {
    id: 'some',
    min: 20,
    label: 'Some risk',
    tone: 'warn',
    advice: 'Many honest mods do these things too. Make sure that the file comes from its official page.',
  },
  {
    id: 'low',
    min: 1,
    label: 'Low risk',
    tone: 'ok',
    advice: 'Honest mods do what was found here, too.',
  },
  {
    id: 'none',
    min: 0,
    label: 'Nothing found',
    tone: 'ok',
    advice: 'Nothing suspicious was found. Still, only take mods from pages that you trust.',
  },
]

const MALWARE = { label: 'Danger', advice: 'Don’t play with this mod. Delete the file.' }
/** A single harmful thing adds little risk, but the usual words for that would sound too harmless. */
const HARMFUL = { label: 'Harmful', advice: 'It does something that no honest mod does. Delete the file.' }

const LIST = new Intl.ListFormat('en-GB')

/** How much of the file could be read. */
export interface ScoreMeta {
  /**
   * The reason in words, shown as it is in the note of the verdict.
   */
  unreadable: string | null
  incomplete: string | null
  unresolvedClasses: number
  verified: { name: string; description?: string; source?: string } | null
}

interface Judged {
  risk: number
  findings: readonly RuleFinding[]
  families: readonly NamedFamily[]
  meta: Partial<ScoreMeta>
  confidence: Confidence
}

/**
 * The band follows from the risk, serious harm can replace its advice, and a verdict from
 * openVerdict goes before the one derived from the findings. Even then, the advice about harm is
 * kept.
 */
export function judge(judged: Judged): { verdict: ScanVerdict; band: ScanBand; advice: string } {
  const { risk, findings, families, meta, confidence } = judged
  // Takes the first band whose minimum is reached, which is why BANDS must run from high to low. A
  // risk of 59.9 falls into 'raised'.
  const { advice: usual, ...band } =
    BANDS.find(({ min }) => min <= risk) ?? BANDS[BANDS.length - 1] ?? BANDS[0]
  const isKnown = families.some(({ severity, confirmed }) => severity === 'critical' && confirmed)
  // With a confirmed critical kind, 55 is enough. Such a file is called 'Danger' although its risk
  // lies in the 'raised' band, so the tone is set to 'bad' further down.
  const isMalware = risk >= 80 || (isKnown && risk >= 55)
  // Example: one confirmed finding of high severity, worth 16 points, lies in the band 'low',
  // whose advice says that honest mods do this, too. HARMFUL replaces that advice.
  const harm = isMalware ? MALWARE : findings.some(isCertainHarm) ? HARMFUL : undefined
  const advice = harm ? `${harm.advice} ${afterwards(findings)}` : usual
  const open = openVerdict(risk, meta)
  // If a file was only partly read, the result must not look as if all were well.
  const isDoubtful = open?.kind === 'inconclusive' && band.tone === 'ok'
  if (open) return { verdict: open, band: isDoubtful ? { ...band, tone: 'warn' } : band, advice }
  const kind = isMalware ? 'malicious' : risk >= 40 ? 'suspicious' : 'caution'
  if (harm)
    return { verdict: { kind, label: harm.label, note: advice }, band: { ...band, tone: 'bad' }, advice }
  // This goes into the note, not into the advice. Harmful files have returned above, so they
  // aren't called a false alarm.
  const doubt =
    confidence === 'low' && risk >= 20 ? ' The signs are weak, so this may well be a false alarm.' : ''
  return { verdict: { kind, label: band.label, note: advice + doubt }, band, advice }
}

/** Verdicts that don't depend on what was found. */
function openVerdict(risk: number, meta: Partial<ScoreMeta>): ScanVerdict | undefined {
  // The order decides: a verified file goes first, then one that can't be read, both whatever the
  // risk.
  const { verified, unreadable } = meta
  if (verified) {
    const source = verified.source ? ` (${verified.source})` : ''
    const note = `${verified.description ?? 'It’s exactly the file that its author published'}${source}.`
    return { kind: 'verified', label: verified.name, note }
  }
  if (unreadable) return { kind: 'inconclusive', label: 'Can’t be read', note: unreadable }
  const reasons = reasonsFor(meta)
  // From a risk of 60 on, missing parts no longer hold the verdict back, and the findings decide.
  if (reasons.length > 0 && risk < 60) {
    const rest = risk >= 20 ? ' But what could be read is reason enough to be careful.' : ''
    return {
      kind: 'inconclusive',
      label: 'Not fully read',
      note: `We can’t tell yet whether this file is safe: ${reasons.join('; ')}.${rest}`,
    }
  }
  // A risk of 0 gets here only if reasonsFor named nothing, since the branch above has caught the
  // other case.
  return risk > 0
    ? undefined
    : {
        kind: 'clean',
        label: 'Nothing suspicious',
        note: 'All of it was read, and nothing in it stands out.',
      }
}

/** Why the file wasn't read completely. */
export function reasonsFor({ incomplete, unresolvedClasses = 0 }: Partial<ScoreMeta>): string[] {
  // `incomplete` can already hold several reasons joined by semicolons, which is also how the note
  // joins this list.
  const reasons = incomplete ? [incomplete] : []
  if (unresolvedClasses > 0) {
    reasons.push(`${amount(unresolvedClasses, 'part')} of its code could not be understood`)
  }
  return reasons
}

function isCertainHarm({ kind, severity }: RuleFinding): boolean {
  return kind === 'confirmed' && SEVERITY[severity].rank >= SEVERITY.high.rank
}

/** What helps if the mod has already run, depending on what it has done. */
function afterwards(findings: readonly RuleFinding[]): string {
  // Findings that are merely suspicious are left out, so they don't lead to claims about what was
  // taken.
  const certain = findings.filter(({ kind }) => kind === 'confirmed')
  const taken = new Set(certain.flatMap(({ takes }) => takes ?? []))
  const help = new Set(certain.flatMap(({ cure }) => cure ?? []))
  // A set drops repeats and keeps the order of adding, so the cures come first and changing what
  // was taken comes last.
  if (taken.size > 0) help.add(`use another device to change ${LIST.format(taken)}`)
  // Keeps the sentence from ending without any help when no confirmed finding names a cure or
  // something taken.
  if (help.size === 0) help.add('check your computer with a virus scanner')
  return `If you have already started the game with it, ${LIST.format(help)}.`
}
