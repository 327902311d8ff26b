/*
 * Exercises the way from the contents of a mod to a verdict. `analyze` runs rules against a digest
 * and collects findings, errors and matched families, while `groupFindings` and `score` turn
 * findings into points, a verdict and advice. The helpers build small findings, rules and classes,
 * so a test can vary just the property it is about. Rules and kinds of malware are passed in as
 * arguments, except in the test that compares the real lists.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import type { ClassRecord } from '#app/main/services/scanner/bytecode/class-record.js'
import type { JarDigest } from '#app/main/services/scanner/jar/digest.js'
import type { MalwareFamily } from '#app/main/services/scanner/rules/families.js'
import { FAMILIES } from '#app/main/services/scanner/rules/index.js'
import type { ScanRule } from '#app/main/services/scanner/rules/rule.js'
import { ALL_RULES, analyze, makeContext } from '#app/main/services/scanner/verdict/analyze.js'
import { groupFindings, score } from '#app/main/services/scanner/verdict/score.js'
import type { FindingCategory, NamedFamily, RuleFinding, Severity } from '#app/shared/records/scan.js'

/**
 * No `points` are set, so the score has to derive them from the other fields; a test that needs an
 * exact risk adds `points` itself.
 */
function finding(id: string, severity: Severity, category: FindingCategory = 'endpoint'): RuleFinding {
  const base = { id, name: id, label: id, category, severity, why: '', evidence: ['x'] }
  return { ...base, confidence: 'high', kind: 'suspicious', cap: null }
}

function rule(id: string, test: ScanRule['test'], change: Partial<ScanRule> = {}): ScanRule {
  const base = { id, name: id, category: 'theft', severity: 'high', confidence: 'high', why: '' } as const
  // `change` is spread last, so it can override the defaults, such as severity or confidence.
  return { ...base, kind: 'suspicious', test, ...change }
}

const family: NamedFamily = {
  id: 'thief',
  label: 'Thief',
  severity: 'critical',
  blurb: '',
  confidence: 'high',
  confirmed: true,
  because: [],
  labels: [],
  evidence: [],
}

/** A class with one method that makes these calls, each written as `owner.name`. */
function classWith(name: string, ...called: string[]): JarDigest['classes'][number] {
  // Owners are written with slashes, so the one dot separates owner and name:
  // `java/net/URL.openStream` gives `java/net/URL` and `openStream`.
  const calls = called.map(text => {
    const [owner = '', name = ''] = text.split('.')
    return { owner, name, descriptor: '()V', kind: 'virtual' as const }
  })
  // The same calls go into the references of the class and into its method below, so that both
  // agree.
  const refs = { classes: [], methods: calls, fields: [] }
  const record: Partial<ClassRecord> = { ok: true, name, literals: [], refs, uncalled: [] }
  const method = { name: 'run', descriptor: '()V', callsRead: true, hasCode: true, calls }
  return Object.assign(record, { methods: [method], entryName: `${name}.class` }) as never
}

describe('the risk of a mod', () => {
  it('counts the strongest finding of a group fully, and the others up to the limit', () => {
    const { risk, breakdown } = groupFindings([
      finding('a', 'critical'),
      finding('b', 'critical'),
      finding('c', 'critical'),
      finding('d', 'medium', 'context'),
      finding('e', 'medium', 'context'),
    ])
    // The three critical endpoints give 30 + 22.5 + 22.5 = 75 and the two context findings stop at
    // 8, which makes 83.
    assert.equal(risk, 83)
    assert.deepEqual(
      breakdown.map(({ group, applied, capped }) => [group, applied, capped]),
      [
        ['endpoint', 75, true],
        ['context', 8, true],
      ],
    )
    assert.deepEqual(
      breakdown[0]?.items.map(({ contribution, weightFull }) => [contribution, weightFull]),
      [
        [30, true],
        [22.5, false],
        [22.5, false],
      ],
    )
  })

  it('reaches 100 only for a known kind with serious findings of three sorts', () => {
    const many = ['a', 'b', 'c', 'd'].map(id => finding(id, 'critical'))
    const spread = [...many, finding('t', 'critical', 'theft'), finding('s', 'high', 'structure')]
    // Neither condition is enough alone: `spread` covers endpoint, theft and structure but has no
    // family, and `many` has families but a single category. Both stay at 99.
    assert.equal(score({ findings: spread }).risk, 99)
    assert.equal(score({ findings: many, families: [family, family] }).risk, 99)
    assert.equal(score({ findings: spread, families: [family] }).risk, 100)
  })

  it('decides the verdict, which is never harmless for a partly read file', () => {
    // `points` sets the risk to exactly the number passed in, and 0 means that there is no finding
    // at all.
    const of = (risk: number, meta = {}, families: NamedFamily[] = []) =>
      score({ findings: risk ? [{ ...finding('a', 'high'), points: risk }] : [], families, meta }).verdict
        .kind
    // A bound belongs to the higher verdict: 39.9 is caution and 40 suspicious, 79.9 is suspicious
    // and 80 malicious. Even half a point rules out clean.
    assert.deepEqual(
      [0, 0.5, 39.9, 40, 79.9, 80].map(risk => of(risk)),
      ['clean', 'caution', 'caution', 'suspicious', 'suspicious', 'malicious'],
    )
    // The same 40 points without a family were merely suspicious.
    assert.equal(of(40, {}, [family]), 'malicious')
    assert.equal(of(0, { unresolvedClasses: 1 }), 'inconclusive')
    // At 59.9 the unread part keeps the verdict open; at 60 what was found is enough for a verdict
    // of its own.
    assert.equal(of(59.9, { incomplete: 'half of it' }), 'inconclusive')
    assert.equal(of(60, { incomplete: 'half of it' }), 'suspicious')
    assert.equal(score({ meta: { unresolvedClasses: 1 } }).band.tone, 'warn')
  })
})

describe('the advice on a mod', () => {
  it('follows from the verdict, and names what to change if the mod has taken it', () => {
    const theft: RuleFinding = { ...finding('a', 'critical', 'theft'), kind: 'confirmed', takes: 'your cat' }
    const adviceOn = (findings: RuleFinding[], families: NamedFamily[] = []) => {
      const { verdict, advice } = score({ findings, families })
      assert.equal(verdict.note, advice)
      return [verdict.kind, verdict.label, advice.includes('Delete'), advice.includes('your cat')]
    }
    assert.deepEqual(adviceOn([theft, finding('b', 'high')], [family]), ['malicious', 'Danger', true, true])
    // One confirmed theft doesn't get beyond caution, yet its label is Harmful and the advice is
    // still to delete. Label and advice therefore don't follow from the kind of verdict alone.
    assert.deepEqual(adviceOn([theft]), ['caution', 'Harmful', true, true])
    assert.deepEqual(adviceOn([finding('b', 'low')]), ['caution', 'Low risk', false, false])
    const infection: RuleFinding = { ...theft, cure: 'wash your hands' }
    assert.match(score({ findings: [infection] }).advice, /, wash your hands and use .* your cat\.$/)
  })
})

describe('the rules of the scanner', () => {
  it('continue if one of them fails, which leaves the verdict open', () => {
    const rules = [
      rule('broken', () => {
        throw new Error('no such thing')
      }),
      rule('quiet', () => []),
      rule('loud', () => Array.from({ length: 9 }, () => 'x'.repeat(300)), { severity: 'low' }),
    ]
    const { checks, errors, findings, verdict } = analyze({}, rules, [])
    // `ran` includes the rule that threw, while `fired` leaves out both that one and the one
    // without evidence.
    assert.deepEqual(checks, { rules: 3, ran: 3, fired: 1 })
    assert.deepEqual(errors, [{ id: 'broken', error: 'no such thing' }])
    // Nine pieces of evidence are cut to 6, and the first from 300 characters to 240. The failure
    // becomes a finding of 0 points, whose 21 characters are as many as `broken: no such thing`
    // has; it adds no risk but makes the verdict inconclusive.
    assert.deepEqual(
      findings.map(({ id, points, evidence }) => [id, points, evidence.length, evidence[0]?.length]),
      [
        ['loud', 3, 6, 240],
        ['failed-rules', 0, 1, 21],
      ],
    )
    assert.equal(verdict.kind, 'inconclusive')
  })

  it('also find calls in the packages of well-known libraries, but for fewer points', () => {
    const starts = rule('starts', ({ calls }) =>
      calls({ ownerRe: /^java\/lang\/Runtime$/ }).map(({ name }) => name),
    )
    // The two classes differ in nothing but their name, so 16 points against 8 show that a
    // library's package halves them.
    const firedIn = (name: string) =>
      analyze({ classes: [classWith(name, 'java/lang/Runtime.exec')] }, [starts], []).findings[0]
    assert.equal(firedIn('mod/Main')?.points, 16)
    assert.equal(firedIn('io/netty/Updater')?.points, 8)
    assert.match(firedIn('io/netty/Updater')?.detail ?? '', /library/)
  })

  it('name a kind of malware if all of its requirements are met', () => {
    // The outer list holds requirements that must all be met, and an inner list the ids of the
    // rules for one of them.
    const kind = (requires: string[][], confidenceFloor?: 'high'): MalwareFamily => ({
      ...{ id: 'k', label: 'K', severity: 'high', blurb: '', requires },
      ...(confidenceFloor ? { confidenceFloor } : {}),
    })
    const rules = ['a', 'b'].map(id => rule(id, () => [id], { confidence: 'low' }))
    const named = (...kinds: MalwareFamily[]) => analyze({}, rules, kinds).families
    // No rule `c` fired, so the second requirement fails although the first is met.
    assert.deepEqual(named(kind([['a'], ['c']])), [])
    // Both rules have low confidence, which is below the floor.
    assert.deepEqual(named(kind([['a']], 'high')), [])
    const [found] = named(kind([['a', 'b'], ['b']]))
    // `b` serves both requirements but is listed once.
    assert.deepEqual([found?.because, found?.confidence, found?.evidence], [['a', 'b'], 'low', ['a', 'b']])
  })

  it('exist for every requirement of the kinds of malware', () => {
    const ids = ALL_RULES.map(({ id }) => id)
    assert.equal(new Set(ids).size, ids.length)
    // An id that no rule has can't fire, so a misspelled one would quietly weaken a kind of
    // malware without any error.
    const asked = FAMILIES.flatMap(({ requires }) => requires.flat())
    assert.deepEqual(
      asked.filter(id => !ids.includes(id)),
      [],
    )
  })

  it('search texts, names and calls', () => {
    const { strings, entries, sameMethod, calls } = makeContext({
      literals: [' abc ', 'ab', 'key=1 key=2', `${'y'.repeat(300)}`],
      strings: ['abc', 'key=1'],
      entries: [{ name: 'a/b.png', size: 1, method: 0, directory: false }],
      classes: [classWith('mod/A', 'java/net/URL.openStream', 'java/lang/Runtime.exec'), classWith('mod/B')],
    })
    assert.deepEqual(strings('abc'), ['abc'])
    // `key=1` is in two texts but listed once, and a single text yields both `key=1` and `key=2`
    // although the expression has no `g` flag.
    assert.deepEqual(strings([/key=\d/, 'abc']), ['abc', 'key=1', 'key=2'])
    assert.deepEqual(strings(/key=\d/, 1), ['key=1'])
    // The text has 300 characters, but the hit is cut to 200.
    assert.equal(strings(/y{9,}/)?.[0]?.length, 200)
    // The literal `ab` would match, but a text this short isn't searched.
    assert.equal(strings(/^ab$/), null)
    // The hit is the matched part, not the whole name of the entry.
    assert.deepEqual(entries(/\.png$/), ['.png'])
    assert.equal(calls({ nameRe: /exec/ }).length, 1)
    assert.equal(sameMethod({ nameRe: /open/ }, { nameRe: /exec/ })[0]?.className, 'mod/A')
    assert.deepEqual(sameMethod({ nameRe: /open/ }, { nameRe: /start/ }), [])
  })
})
