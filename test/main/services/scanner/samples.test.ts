import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, describe, it } from 'node:test'
import { digest } from '#app/main/services/scanner/jar/digest.js'
import { analyze, type ScanAnalysis } from '#app/main/services/scanner/verdict/analyze.js'
import { remove } from '../../../remove.js'
import { jar } from '../../../world/jar.js'
import { detours, disguisedSamples, honestMods, updater } from './samples.js'

describe('the verdict of the scanner', () => {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-samples-'))
  after(() => remove(folder))

  async function judged(jar: Buffer): Promise<ScanAnalysis> {
    const path = join(folder, 'mod.jar')
    writeFileSync(path, jar)
    return analyze(await digest(path))
  }

  it('warns of every kind of attack, in every disguise', async () => {
    const missed: string[] = []
    for (const { name, disguise, jar } of disguisedSamples(folder)) {
      const { risk, verdict, families } = await judged(jar)
      const isNamed = verdict.kind === 'malicious' && families.length > 0
      if (risk < 60 || (disguise === 'openly' && !isNamed)) missed.push(`${name}, ${disguise}: ${risk}`)
    }
    assert.deepEqual(missed, [])
  })

  it('follows what is stolen or started on every detour', async () => {
    const missed: string[] = []
    for (const { name, jar } of detours(folder)) {
      const { risk, findings } = await judged(jar)
      if (risk < 60) missed.push(`${name}: ${risk}, ${strongest(findings)}`)
    }
    assert.deepEqual(missed, [])
  })

  it('warns of a program that is downloaded and started, but only calls it malware if it hides', async () => {
    for (const { jar } of updater(folder)) {
      const { risk, verdict, families } = await judged(jar)
      assert.ok(risk >= 60 && verdict.kind === 'suspicious' && families.length === 0, `${risk}`)
    }
  })

  it('takes the texts of a class seriously even if it is damaged', async () => {
    const texts = [
      'AppData/Roaming/discord/Local Storage/leveldb',
      'Login Data logins.json',
      'launcher_accounts.json',
    ]
    const { verdict, findings } = await judged(jar({ 'a/Damaged.class': texts.join('\n') }))
    assert.equal(verdict.kind, 'malicious', findings.map(({ id, points }) => `${id} ${points}`).join(', '))
  })

  it("doesn't accuse mods that do similar things for good reasons", async () => {
    const accused: string[] = []
    for (const { name, jar } of honestMods(folder)) {
      const { risk, verdict, families, findings } = await judged(jar)
      if (risk >= 40 || families.length > 0 || verdict.kind === 'inconclusive')
        accused.push(`${name}: ${risk}, ${strongest(findings)}`)
    }
    assert.deepEqual(accused, [])
  })
})

function strongest(findings: ScanAnalysis['findings']): string {
  return findings
    .slice(0, 4)
    .map(({ id, points }) => `${id} ${points}`)
    .join(', ')
}
