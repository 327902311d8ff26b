/*
 * Checks what is taken out of log lines before they can be shown to others. The first test needs
 * nothing but patterns, such as those of addresses and ids. The second first stores an account,
 * two servers and an instance, because those names can be recognised only by looking them up. The
 * last one guards the time the patterns take on very long lines.
 */
import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import * as accounts from '#app/main/services/accounts/index.js'
import { profileFields } from '#app/main/services/accounts/profile.js'
import { upsertAccount } from '#app/main/services/accounts/store.js'
import * as instances from '#app/main/services/instances.js'
import { withoutPersonalData, withoutSecrets } from '#app/main/services/personal-data.js'
import * as servers from '#app/main/services/servers/index.js'
import * as settings from '#app/main/services/settings.js'
import { removeOnceClosed } from '../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-personal-'))
// Comes first: this call gets the folder, and the three services after it are given none of their
// own.
settings.init(folder)
accounts.init()
instances.init()
servers.init()
after(() => removeOnceClosed(folder))

test('addresses and other people’s folders are removed, wherever they are in a line', () => {
  // Each key is a line and its value is what must be left of it. Lookalikes matter as much as
  // addresses: a time such as 12:30:45, nine pairs joined by colons (an IPv6 address has at most
  // eight groups), `Glow.java:12` and version numbers must stay, or the log loses its use.
  const cases = {
    'Write to ann@example.org': 'Write to [address]',
    'Connecting to...home.example.org:25565': 'Connecting [address]',
    'refused: smp.example.org/203.0.113.7:25565': 'refused: [address]',
    'ben[/2001:db8:85a3:0:0:8a2e:370:7334]': 'ben[/[address]]',
    'to fe80::1ff:fe23, not at 12:30:45 or a1:d4:5e:04:4f:d3:d6:e0:11':
      'to [address], not at 12:30:45 or a1:d4:5e:04:4f:d3:d6:e0:11',
    '--xuid, 2535428190123456, --version, 26.2': '--xuid, [id], --version, 26.2',
    'USERNAME=Ann Lind': 'USERNAME=someone',
    'at dev.lantern.Glow.on(Glow.java:12)': 'at dev.lantern.Glow.on(Glow.java:12)',
    'Fabric Loader 0.16.10': 'Fabric Loader 0.16.10',
    'C:\\Users\\Ann\\mods\\lantern.jar is damaged': 'lantern.jar is damaged',
  }
  for (const [text, left] of Object.entries(cases)) assert.equal(withoutPersonalData(text), left)
})

test('the player, their servers and worlds are removed, also where nothing else shows what they are', () => {
  // The name is stored as `AnnLind` but appears below as `annlind`, so upper and lower case must
  // not matter.
  const profile = { id: 'a'.repeat(32), name: 'AnnLind', skins: [], activeSkin: null, cape: null }
  const tokens = { accessToken: 'x', refreshToken: null, tokenExpiresAt: null, msTokenExpiresAt: null }
  const rest = { xuid: null, uhs: null, avatar: null, lastLogin: 0, source: 'microsoft' } as const
  upsertAccount({ ...profileFields(profile), ...tokens, ...rest })
  // One address is the end of the other. If the shorter were replaced first, `smp.ann.example`
  // would leave `smp.[address]` behind.
  for (const address of ['ann.example', 'smp.ann.example']) servers.add({ address, name: 'Ours' })
  // This address isn't in the list of servers, so it can be known only from the instance.
  instances.update(instances.list()[0]?.id ?? '', { autoConnect: 'ben.example' })
  // The name of the world contains spaces, yet it must go as a whole, up to the next slash.
  const cases = {
    'annlind has made the advancement': '[player] has made the advancement',
    [`player ${profile.id}`]: 'player [player]',
    'joining smp.ann.example now': 'joining [address] now',
    'joining ben.example now': 'joining [address] now',
    'Loading saves/Ann and Ben/level.dat': 'Loading saves/world/level.dat',
  }
  for (const [text, left] of Object.entries(cases)) assert.equal(withoutPersonalData(text), left)
  assert.equal(withoutSecrets(join(homedir(), 'mods')), join('~', 'mods'))
})

test('a line of endless words holds up nothing', () => {
  const start = performance.now()
  // Each word is repeated to about 200,000 characters, so `a` comes 200,000 times and `a-` 100,000
  // times. The words are beginnings of things the patterns look for, such as addresses and paths,
  // that never come to an end.
  for (const word of ['a', 'a-', 'a.', '1.', '/', '\\', '-', 'a/', '~/', 'x@', "['"]) {
    withoutPersonalData(word.repeat(200_000 / word.length))
  }
  // Here 100,000 brackets are opened and none is closed, in a line of 1,200,000 characters.
  withoutPersonalData('ServerLevel['.repeat(100_000))
  // It takes a fraction of a second; minutes if a pattern begins again at every character.
  assert.ok(performance.now() - start < 20_000)
})
