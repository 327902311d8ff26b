/*
 * Checks which senders `isTrustedSender` accepts: the host must match as a whole, and the frame
 * must not be inside another one. Whatever can't be determined counts as not trusted.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isTrustedSender } from '#app/main/page/push.js'
import type { SenderFrame } from '#app/platform/types.js'

const frame = (url: string, parent: SenderFrame | null = null): SenderFrame => ({ url, parent })

const senders: [string, SenderFrame | null, boolean][] = [
  ['the page itself', frame('app://launcher/index.html'), true],
  ['the bare origin', frame('app://launcher'), true],
  ['a host whose name begins like ours', frame('app://launcher.example/index.html'), false],
  ['our name as user of another host', frame('app://launcher@evil.example/'), false],
  ['another host of the scheme', frame('app://cache/page.html'), false],
  ['the web', frame('https://example.org/app://launcher/'), false],
  ['a frame inside the page', frame('app://launcher/a.html', frame('app://launcher/index.html')), false],
  ['a frame without an address', frame(''), false],
  ['nobody', null, false],
]

for (const [name, sender, trusted] of senders) {
  test(`a request from ${name} is ${trusted ? 'answered' : 'refused'}`, () => {
    assert.equal(isTrustedSender({ frame: sender, page: null }), trusted)
  })
}

test("a sender that can't be checked any more is refused", () => {
  // Reading the address throws here. The check has to turn that into a refusal instead of passing
  // the error on.
  const gone = {
    get url(): string {
      throw new Error('The frame has gone')
    },
    parent: null,
  }
  assert.equal(isTrustedSender({ frame: gone, page: null }), false)
})
