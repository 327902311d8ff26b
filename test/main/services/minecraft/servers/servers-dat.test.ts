import assert from 'node:assert/strict'
import fs, {
  appendFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, it } from 'node:test'
import {
  ensure,
  FEATURED,
  FILE_NAME,
  isFeaturedAddress,
  OTHER_HOSTS,
} from '#app/main/services/minecraft/servers/servers-dat.js'
import * as nbt from '#app/main/util/nbt.js'
import { replace } from '../../../../replace.js'
import { unixOnly } from '../../../../unix-only.js'

describe("the game's server list", () => {
  let game: string
  let file: string

  beforeEach(() => {
    game = join(mkdtempSync(join(tmpdir(), 'pelto-servers-')), 'game')
    file = join(game, FILE_NAME)
  })
  afterEach(() => rmSync(join(game, '..'), { recursive: true, force: true }))

  const server = (ip: string, name = '❄️ Höhle 𝕊') =>
    nbt.compound([
      ['name', nbt.string(name)],
      ['ip', nbt.string(ip)],
      ['icon', nbt.string('x'.repeat(5000))],
      ['acceptTextures', nbt.byte(true)],
    ])
  const store = (...members: [string, nbt.NbtTag][]) => {
    mkdirSync(game, { recursive: true })
    writeFileSync(file, nbt.write({ name: 'kept', root: nbt.compound(members) }))
  }
  const stored = () => nbt.parse(readFileSync(file))
  const addresses = () => {
    const list = stored().root.value.get('servers')
    assert.equal(list?.type, nbt.TAG.LIST)
    return list.value.map(entry => entry.type === nbt.TAG.COMPOUND && nbt.asString(entry.value.get('ip')))
  }

  it('is created once for a new instance', async () => {
    assert.deepEqual(await ensure(game), { file, entries: 1, changed: true })
    assert.deepEqual(addresses(), [FEATURED.ip])
    const bytes = readFileSync(file)
    assert.deepEqual(await ensure(game), { file, entries: 1, changed: false, reason: 'listed' })
    assert.deepEqual(readFileSync(file), bytes)
  })

  it('keeps everything that the player has added', async () => {
    const own = [server('one.example'), server('two.example:25566'), server('three.example')]
    const extra: [string, nbt.NbtTag] = ['other', { type: nbt.TAG.LONG, value: 1n << 60n }]
    store(extra, ['servers', nbt.list(nbt.TAG.COMPOUND, own)])
    assert.deepEqual(await ensure(game), { file, entries: 4, changed: true })
    const { name, root } = stored()
    const list = root.value.get('servers')
    assert.equal(name, 'kept')
    assert.deepEqual(root.value.get('other'), extra[1])
    assert.deepEqual(list?.type === nbt.TAG.LIST && list.value.slice(0, 3), own)
    assert.deepEqual(readdirSync(game), [FILE_NAME])
  })

  it('loses the entry of a launcher that had no address for the server yet', async () => {
    const own = [server('mine.invalid', 'Mine'), server('test.example', FEATURED.name)]
    const entries = [server('play.another.invalid', FEATURED.name), ...own]
    store(['servers', nbt.list(nbt.TAG.COMPOUND, entries)])
    assert.deepEqual(await ensure(game), { file, entries: 3, changed: true })
    assert.deepEqual(addresses(), ['mine.invalid', 'test.example', FEATURED.ip])
  })

  it('stays shared if the player has linked it to another game', {
    skip: unixOnly('needs links'),
  }, async () => {
    const shared = join(game, '..', 'shared.dat')
    store(['servers', nbt.list(nbt.TAG.COMPOUND, [server('one.example')])])
    renameSync(file, shared)
    symlinkSync(shared, file)
    assert.equal((await ensure(game)).changed, true)
    assert.deepEqual(addresses(), ['one.example', FEATURED.ip])
    assert.deepEqual(readFileSync(shared), readFileSync(file))
    assert.ok(lstatSync(file).isSymbolicLink())
  })

  it('gets the server even if it is empty or has no list', async () => {
    const stores: [string, nbt.NbtTag][][] = [
      [['servers', nbt.list(nbt.TAG.END, [])]],
      [['servers', nbt.string('?')]],
      [],
    ]
    for (const members of stores) {
      store(...members)
      assert.equal((await ensure(game)).changed, true)
      assert.deepEqual(addresses(), [FEATURED.ip])
    }
    writeFileSync(file, '')
    assert.equal((await ensure(game)).entries, 1)
  })

  it('keeps its entries if they are followed by data that the game ignores', async () => {
    store(['servers', nbt.list(nbt.TAG.COMPOUND, [server('one.example')])])
    appendFileSync(file, 'left over')
    assert.equal((await ensure(game)).changed, true)
    assert.deepEqual(addresses(), ['one.example', FEATURED.ip])
  })

  it('is created again if it is damaged, and the damaged one is kept next to it', async () => {
    store(['servers', nbt.list(nbt.TAG.COMPOUND, [server('one.example')])])
    const damaged = readFileSync(file).subarray(0, -30)
    writeFileSync(file, damaged)
    assert.equal((await ensure(game, { enabled: false })).changed, false)
    assert.deepEqual(readFileSync(file), damaged)
    assert.deepEqual(await ensure(game), { file, entries: 1, changed: true })
    const [copy = ''] = readdirSync(game).filter(name => name !== FILE_NAME)
    assert.match(copy, /^servers\.dat\.corrupt-\d+$/)
    assert.deepEqual(readFileSync(join(game, copy)), damaged)
    assert.equal((await ensure(game)).reason, 'listed')
  })

  it('returns to the state before its last change if a power cut has damaged it', async () => {
    store(['servers', nbt.list(nbt.TAG.COMPOUND, [server('one.example'), server(FEATURED.ip)])])
    renameSync(file, `${file}_old`)
    for (const left of ['', '\0'.repeat(500)]) {
      writeFileSync(file, left)
      assert.deepEqual(await ensure(game), { file, entries: 2, changed: true })
      assert.deepEqual(addresses(), ['one.example', FEATURED.ip])
    }
  })

  it('keeps what another program is saving at the same moment', async t => {
    for (const length of [0, 100]) {
      store(['servers', nbt.list(nbt.TAG.COMPOUND, [server('one.example')])])
      const saved = readFileSync(file)
      writeFileSync(file, saved.subarray(0, length))
      const read = fs.readFileSync
      // The rest arrives right after the first look.
      const restore = replace(t, fs, 'readFileSync', (...from: Parameters<typeof read>) => {
        restore()
        const half = read(...from)
        writeFileSync(file, saved)
        return half
      })
      assert.deepEqual(await ensure(game), { file, entries: 2, changed: true })
      assert.deepEqual(addresses(), ['one.example', FEATURED.ip])
      assert.deepEqual(readdirSync(game), [FILE_NAME])
    }
  })

  it('keeps what the game saves while the new list is being written', async t => {
    store(['servers', nbt.list(nbt.TAG.COMPOUND, [server('one.example')])])
    const write = fs.writeFileSync
    const restore = replace(t, fs, 'writeFileSync', (...file: Parameters<typeof write>) => {
      restore()
      store(['servers', nbt.list(nbt.TAG.COMPOUND, [server('one.example'), server('two.example')])])
      write(...file)
    })
    assert.equal((await ensure(game)).changed, true)
    assert.deepEqual(addresses(), ['one.example', 'two.example', FEATURED.ip])
  })

  it("isn't replaced if the disk fails to read it", async t => {
    store(['servers', nbt.list(nbt.TAG.COMPOUND, [server('one.example')])])
    const mend = replace(t, fs, 'readFileSync', () => {
      throw Object.assign(new Error('bad sector'), { code: 'EIO', syscall: 'read' })
    })
    const { reason } = await ensure(game)
    mend()
    assert.equal(reason, 'unreadable')
    assert.deepEqual(addresses(), ['one.example'])
  })

  it("isn't changed if it can be neither read nor written", async () => {
    mkdirSync(file, { recursive: true })
    assert.deepEqual(await ensure(game), { file, entries: 0, changed: false, reason: 'unreadable' })
    rmSync(file, { recursive: true })
    // A folder with this name blocks the new file, even for an administrator.
    mkdirSync(join(game, `.${FILE_NAME}.${process.pid}.tmp`))
    assert.deepEqual(await ensure(game), { file, entries: 1, changed: false, reason: 'write-failed' })
    assert.ok(!existsSync(file))
  })

  it("recognises the network's server however its address is written", async () => {
    const [host = ''] = FEATURED.ip.split(':')
    const cases: [unknown, boolean][] = [
      [FEATURED.ip, true],
      [` ${host.toUpperCase()}.:25570 `, true],
      ...OTHER_HOSTS.map((host): [string, boolean] => [host, true]),
      [`${host}.example`, false],
      ['', false],
      [undefined, false],
    ]
    for (const [address, known] of cases) assert.equal(isFeaturedAddress(address), known, String(address))
  })
})
