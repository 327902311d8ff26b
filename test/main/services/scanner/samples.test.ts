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
    for (const { name, disguise, jar } of disguisedSamples(folder)) {
      const { risk, verdict, families } = await judged(jar)
      const label = `${name}, ${disguise}: ${risk}`
      assert.ok(risk >= 60, label)
      if (disguise === 'openly') assert.ok(verdict.kind === 'malicious' && families.length > 0, label)
    }
  })

  it('follows what is stolen or started on every detour', async () => {
    for (const { name, jar } of detours(folder)) {
      const { risk, findings } = await judged(jar)
      assert.ok(risk >= 60, `${name}: ${risk}, ${findings.map(({ id }) => id).join(', ')}`)
    }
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
    for (const { name, jar } of honestMods(folder)) {
      const { risk, verdict, families, findings } = await judged(jar)
      const strongest = findings.slice(0, 4).map(({ id, points }) => `${id} ${points}`)
      assert.ok(
        risk < 40 && families.length === 0 && verdict.kind !== 'inconclusive',
        `${name}: ${risk}, ${strongest.join(', ')}`,
      )
    }
  })
})
