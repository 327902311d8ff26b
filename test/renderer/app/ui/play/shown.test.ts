/** What Play and the ways onto a server ask and answer. */
import { after, before, test } from 'node:test'
import type { LaunchState } from '#app/shared/records/launch.js'
import type { ShellState } from '#app/shared/records/shell.js'
import { EVENING, NOW, REPLIES } from '../../../evening.js'
import { openStage, type Replies, refused, type Scene, type Stage } from '../../../shown.js'

/**
 * Stays undefined until the before hook has run, so it may be read in hooks and test bodies, but
 * not while the tests are being registered.
 */
let stage: Stage

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

const { instances } = EVENING
/**
 * The list, the active id and the active account change together, so that the state doesn't point
 * to an account it no longer lists.
 */
const NOBODY: ShellState = { ...EVENING, accounts: { accounts: [], activeId: null, active: null } }
const NO_VERSION: ShellState = { ...EVENING, instances: { ...instances, selectedId: 'empty' } }
const SEARCH = refused('A search for a broken mod has switched off 6 mods.', 'E_SEARCH')
/**
 * Names the instance whose mods are being searched. Two scenes get the same refusal from Play and
 * differ in this id alone.
 */
const searchOf = (instanceId: string): Replies => ({ 'mods:bisect': { run: { instanceId } } })

/**
 * Returns nothing but events, so it can be passed as a whole change or spread next to other
 * fields. The game began 7 * 60,000 = 420,000 ms before the fixed NOW.
 */
const game = (state: LaunchState, instanceId: string): Partial<Scene> => ({
  events: [['event:gameState', { type: 'status', state, instanceId, startedAt: NOW - 7 * 60_000, at: NOW }]],
})
/**
 * A change replaces the page, the state or the part shown, as with "close", which looks at the
 * dialog layer. Replies are merged last and one by one; otherwise a change with a single reply
 * would drop all the others.
 */
const play = (reply: Replies['play:launch'], change: Partial<Scene> = {}): Scene => ({
  page: 'home',
  state: EVENING,
  within: '.play',
  ...change,
  replies: { ...REPLIES, 'play:launch': reply, ...change.replies },
})
const SAARI = { id: 's2', name: 'Saari <b>', host: 'saari.example', port: 25565, favourite: true, tags: [] }
/**
 * Takes state, events and stories from the change, but sets page and part after it, so a change
 * can't move them. The replies are built anew, which leaves out the empty launch reply given to
 * play.
 */
const join = (change: Partial<Scene> = {}): Scene => ({
  ...play({}, change),
  page: 'servers',
  within: '[aria-label="Favourite and recent servers"]',
  replies: { ...REPLIES, 'servers:list': { servers: [SAARI] }, ...change.replies },
})

const scenes: Readonly<Record<string, Scene>> = {
  'play without mods': play({ demoIgnored: true, withoutMods: 'Fabric <b> can’t be reached.' }),
  'play without an account': play({}, { state: NOBODY }),
  'play without an instance': play({}, { state: { ...EVENING, instances: { ...instances, list: [] } } }),
  'play without a version': play({}, { state: NO_VERSION }),
  'play during a search': play(SEARCH, { replies: searchOf('kotipelto') }),
  'play during the search of another instance': play(SEARCH, { replies: searchOf('redstone') }),
  'play with worlds at risk': play(refused('Newer versions have saved “Pelto <b>”.', 'E_WORLDS')),
  'play without the worlds': play(refused('They’re in D:\\<b>.', 'E_AWAY')),
  'play a version that is gone': play(refused('1.21.11 <b> is gone.', 'E_VERSION')),
  'play after the sign-in has expired': play(refused('Aino_P <b> isn’t signed in.', 'E_ACCOUNT')),
  'play on a full disk': play(refused('There’s no space for the game.'), {
    stories: {
      'The player looks for the reason later': ['Play', 60_000, 'Play', 10_000, '2 unread notifications'],
    },
  }),
  'play while another game starts': play({}, game('preparing', 'redstone')),
  stop: play(
    {},
    {
      ...game('running', 'kotipelto'),
      stories: {
        'The game takes long to save': [
          'Stop the game',
          'Stop the game',
          6000,
          ['event:gameState', { state: 'stopped', instanceId: 'kotipelto' }],
        ],
      },
    },
  ),
  close: play({}, { events: [['event:closing', {}]], within: '#modalLayer' }),
  'join without an account': join({ state: NOBODY }),
  'join without a version': join({ state: NO_VERSION }),
  'join while playing': join(game('running', 'kotipelto')),
  'join while another game starts': join(game('preparing', 'redstone')),
  'join a server that is gone': join({
    replies: { 'servers:quickConnect': refused('It’s no longer saved.') },
  }),
}

// The name is both the title and the path: "play without mods" becomes
// app/ui/play/play-without-mods. Renaming a scene therefore changes the path, and two names may
// not differ just in a space and a hyphen.
for (const [name, scene] of Object.entries(scenes)) {
  test(`the launcher asks before it does what nobody wants: ${name}`, () =>
    stage.plays(`app/ui/play/${name.replaceAll(' ', '-')}`, scene))
}
