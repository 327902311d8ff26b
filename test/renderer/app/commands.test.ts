/*
 * Checks that the palette's commands follow the server list as time passes, and fall back on the
 * last known list when it can't be read.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import type { ServerEntry } from '#app/shared/records/servers.js'
import { partly } from '../../partly.js'

// The page's modules need the bridge when they are loaded.
Object.assign(globalThis, { pelto: { on: () => () => {} } })
/**
 * Loaded here and not with a static import, which would run before the bridge above is set.
 */
const { bindApi } = await import('#app/renderer/js/app/state.js')
const { buildCommands } = await import('#app/renderer/js/app/commands.js')

test('a new server can soon be found in the palette, and the known ones even if the back end is busy', async () => {
  mock.timers.enable({ apis: ['Date'], now: 1e12 })
  let names: string[] | null = ['Pelto SMP']
  const list = async () => {
    if (!names) throw new Error('Another program uses the file.')
    return { servers: names.map(name => partly<ServerEntry>({ id: name, name, host: 'play.example' })) }
  }
  bindApi(partly({ servers: { list } }))
  const offered = async () => {
    const commands = await buildCommands(partly({}))
    return commands.flatMap(({ label }) => (label.startsWith('Join ') ? label : []))
  }
  assert.deepEqual(await offered(), ['Join Pelto SMP'])
  names = ['Pelto SMP', 'Saari']
  // After 20 seconds on the fake clock, the list has to be asked for again.
  mock.timers.tick(20_000)
  const both = ['Join Pelto SMP', 'Join Saari']
  assert.deepEqual(await offered(), both)
  // From now on `list` throws, so both names can only come from the earlier answer.
  names = null
  mock.timers.tick(20_000)
  assert.deepEqual(await offered(), both)
  mock.timers.reset()
})
