import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withoutMarkdown } from '#app/renderer/js/core/markdown.js'
import { workTime } from '../../work-time.js'

test('an answer in Markdown is shown as plain text, and nothing else in it changes', () => {
  const cases: [answer: string, shown: string][] = [
    ['## Try this\n\n1. Open **Mods**\n2. Press `Install`', 'Try this\n\n1. Open Mods\n2. Press Install'],
    ['* one\n  - *two*\n\n---\n\nthree', '• one\n  • two\n\nthree'],
    [
      'See [Fabric](https://fabricmc.net/use) or <b>here</b>.',
      'See Fabric (https://fabricmc.net/use) or <b>here</b>.',
    ],
    ['[fabricmc.net](fabricmc.net) ![](x.png)', 'fabricmc.net (x.png)'],
    ['Set fabric_api_base to 2 * 3 * 4, or **not', 'Set fabric_api_base to 2 * 3 * 4, or not'],
    ['```\nall\n```', 'all'],
  ]
  for (const [answer, shown] of cases) assert.equal(withoutMarkdown(answer), shown)
  const started = workTime()
  for (const sign of ['[', '*', '**a', '`', '_', '[a](', '> ', '\n', ' ']) {
    withoutMarkdown(sign.repeat(20_000 / sign.length))
  }
  assert.ok(workTime() - started < 2000, 'an answer may hold anything')
})
