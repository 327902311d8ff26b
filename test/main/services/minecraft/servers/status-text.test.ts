import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normaliseStatus, parseChat, toPlainText } from '#app/main/services/minecraft/servers/status-text.js'

const PLAIN = { bold: false, italic: false, underline: false, strike: false, obfuscated: false }

test('codes and components are turned into pieces of text with one style each', () => {
  const cases: [unknown, object[]][] = [
    [null, []],
    [5, [{ text: '5' }]],
    [
      '§6Gold §LBold§r plain §z§',
      [
        { text: 'Gold ', color: '#ffaa00', ...PLAIN },
        { text: 'Bold', color: '#ffaa00', ...PLAIN, bold: true },
        { text: ' plain §z§' },
      ],
    ],
    [
      {
        text: 'A',
        color: 'red',
        bold: true,
        extra: [{ text: 'B', bold: false }, 'C', { text: 'D', color: 'nonsense' }],
      },
      [
        { text: 'A', color: '#ff5555', bold: true },
        { text: 'B', color: '#ff5555', bold: false },
        { text: 'C', color: '#ff5555', bold: true },
        { text: 'D', color: '#ff5555', bold: true },
      ],
    ],
    [{ translate: 'a.key', color: '#ABCDEF' }, [{ text: 'a.key', color: '#ABCDEF' }]],
    [['', { text: 'x', underlined: true }], [{ text: 'x', underline: true }]],
  ]
  for (const [component, segments] of cases) assert.deepEqual(parseChat(component), segments)
  assert.equal(toPlainText([{ text: '  Hi' }, { text: ' \n' }]), '  Hi')
})

test('every value of a status has the right type and size, whatever the server has sent', () => {
  const empty = normaliseStatus({})
  assert.deepEqual(empty.players, { online: 0, max: 0, sample: [] })
  assert.deepEqual(empty.motd.segments, [{ text: empty.motd.text }])
  for (const odd of [
    [],
    'text',
    7,
    { players: 'x', version: [], description: {}, favicon: 4, modinfo: '' },
  ]) {
    assert.deepEqual(normaliseStatus(odd), empty)
  }

  const picture = (width: number, height = width, type = 'png') => {
    const header = Buffer.from('89504e470d0a1a0a0000000d494844520000000000000000', 'hex')
    header.writeUInt32BE(width, 16)
    header.writeUInt32BE(height, 20)
    return `data:image/${type};base64,${header.toString('base64')}`
  }
  const full = normaliseStatus({
    version: { name: 'v'.repeat(100), protocol: '769' },
    players: {
      online: '12',
      max: Number.POSITIVE_INFINITY,
      sample: [
        { name: 5 },
        null,
        ...Array.from({ length: 30 }, (_, id) => ({ name: `§a${'n'.repeat(80)}`, id })),
      ],
    },
    description: Array.from({ length: 50_000 }, () => ({ text: 'long ' })),
    favicon: picture(64),
    enforcesSecureChat: 'true',
    previewsChat: true,
    modinfo: {
      type: 'FML',
      modList: Array.from({ length: 50 }, () => ({ modid: 'm'.repeat(100), version: 1 })),
    },
  })
  assert.deepEqual(full.version, { name: 'v'.repeat(64), protocol: 769 })
  assert.deepEqual([full.players.online, full.players.max, full.players.sample.length], [12, 0, 24])
  assert.deepEqual(full.players.sample[0], { name: 'n'.repeat(64), id: null })
  assert(full.motd.segments.length < 1000 && full.motd.text.length < 5000, 'no page could show more')
  assert.equal(full.favicon, picture(64))
  assert.deepEqual([full.enforcesSecureChat, full.previewsChat], [false, true])
  assert.equal(full.modInfo?.mods.length, 40)
  assert.deepEqual(full.modInfo?.mods[0], { id: 'm'.repeat(64), version: '1' })

  for (const favicon of [
    picture(23_000),
    picture(64, 23_000),
    picture(64, 64, 'svg+xml'),
    `${picture(64)}\n`,
    'data:image/png;base64,AAAA',
    'javascript:alert(1)',
  ]) {
    assert.equal(normaliseStatus({ favicon }).favicon, null)
  }
  for (const senseless of [null, { modinfo: { modList: {} } }, { modinfo: { modList: [null] } }]) {
    assert.throws(() => normaliseStatus(senseless))
  }
})
