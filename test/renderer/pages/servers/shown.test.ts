/*
 * Plays the servers page in four situations: with servers, without any, with a back end that
 * refuses, and with one that never answers. Each test hands a scene to the one stage that they
 * share, which opens the window anew, presses the controls, lives through the stories and compares
 * what it saw with recorded text files. The servers, the directory and the replies below are
 * shared by the scenes, so a change to one of them can change several records.
 */
import { after, before, test } from 'node:test'
import type { DirectoryEntry, OfflinePing, OnlinePing, ServerView } from '#app/shared/records/servers.js'
import { EVENING, LEFT, NOW, REPLIES } from '../../evening.js'
import { late, NEVER, openStage, type Replies, refused, type Stage } from '../../shown.js'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/**
 * The numbers also go into the texts, so that servers can be told apart in the outline: online(1,
 * 20, 130) says “Paper 1.21.130” and “Room for 20”. The ping is one minute old at the start. What
 * is in `more` replaces whole fields, so a new `motd` needs both segments and text.
 */
const online = (
  players: number,
  max: number,
  latencyMs: number,
  more: Partial<OnlinePing> = {},
): OnlinePing => ({
  online: true,
  host: '',
  port: 25565,
  address: '',
  resolvedViaSrv: false,
  latencyMs,
  checkedAt: NOW - MINUTE,
  version: { name: `Paper 1.21.${latencyMs}`, protocol: 774 },
  players: { online: players, max, sample: [] },
  motd: { segments: [{ text: `Room for ${max}` }], text: `Room for ${max}` },
  favicon: null,
  enforcesSecureChat: false,
  previewsChat: false,
  ...more,
})
const OFFLINE: OfflinePing = {
  online: false,
  error: 'It didn’t answer in time.',
  errorCode: 'TimedOut',
  checkedAt: NOW - MINUTE,
  players: { online: 0, max: 0, sample: [] },
}

/**
 * The host follows from the id, so “tori” is at tori.example. Without a `ping` in `more`, the
 * server counts as not pinged yet.
 */
const server = (id: string, name: string, more: Partial<ServerView>): ServerView => ({
  id,
  name,
  host: `${id}.example`,
  port: 25565,
  note: '',
  tags: [],
  favourite: false,
  addedAt: NOW - 20 * DAY,
  lastPlayed: 0,
  ping: null,
  ...more,
})

/**
 * The version has a colour code in it, and the message has tags in its text, so the record shows
 * whether these are read as plain text.
 */
const HALLA = server('halla', 'Halla', {
  port: 25570,
  note: 'Ask Ville for a plot',
  favourite: true,
  lastPlayed: NOW - 2 * DAY,
  ping: online(14, 60, 23, {
    version: { name: '§aFrost 1.21', protocol: 774 },
    modInfo: { type: 'forge', mods: [] },
    motd: {
      segments: [{ text: 'Winter ', color: '#ffaa00', bold: true }, { text: '<b>all year</b>' }],
      text: 'Winter <b>all year</b>',
    },
  }),
})
/**
 * Halla has to stay first, because the reply to a removal drops it with list.slice(1). The others
 * differ in state: Kaamos is offline, Lampi is online without players, and Vaara has no ping. The
 * note of Tori says the same as its message, “Room for 20”.
 */
const SERVERS: ServerView[] = [
  HALLA,
  server('tori', 'Tori', { ping: online(1, 20, 130), tags: ['trade', 'friends'], note: 'Room for 20' }),
  server('suo', 'Suo', { ping: online(3, 9, 250) }),
  server('kaamos', 'Kaamos', { ping: OFFLINE, lastPlayed: NOW - 5 * DAY, note: 'Dark in winter' }),
  server('lampi', 'Lampi', { ping: online(0, 12, 44) }),
  server('vaara', 'Vaara', {}),
]
/**
 * The order matters, as the replies to searches are slices of this. Two entries have the tag
 * Creative, hence the control “Creative 2” in a story. The last one has no number of players and
 * the most tags.
 */
const DIRECTORY: DirectoryEntry[] = [
  {
    name: 'Revontuli',
    host: 'revontuli.example',
    port: 25565,
    tags: ['Survival'],
    players: 12_300,
    featured: true,
  },
  { name: 'Tunturi', host: 'tunturi.example', port: 25580, tags: ['Creative', 'Survival'], players: 5 },
  { name: 'Kivi', host: 'kivi.example', port: 25565, tags: ['Creative', 'Calm', 'Survival', 'Small', 'Old'] },
]
const list = SERVERS
const adHoc = {
  host: 'kettu.example',
  port: 25599,
  key: 'kettu.example:25599',
  ping: online(6, 30, 71),
  exists: false,
}

/** Every request succeeds, and each reply is about another server than the one on screen. */
const ANSWERS: Replies = {
  ...REPLIES,
  'servers:list': { servers: list, directory: DIRECTORY },
  'servers:add': { server: server('new', 'Uusi', { ping: online(2, 8, 15) }), list },
  'servers:update': { server: server('saved', 'Toinen', {}), list },
  'servers:remove': { removed: 'halla', list: list.slice(1) },
  'servers:ping': { server: server('pinged', 'Pingattu', { ping: online(7, 8, 15) }) },
  'servers:search': { source: 'backend', servers: DIRECTORY.slice(1), total: 2 },
}

/** The servers differ in what they show, but their buttons are the same. */
const PRESSED =
  '.page-head, .quick, .server-tools, [data-group=favourites], [data-group="tag:trade"], .directory'

let stage: Stage
before(async () => {
  stage = await openStage()
})
// Wrapped in a function, because the stage is only there once `before` has run.
after(() => stage.close())

// A reply counts for requests made after it is set, so a late one still reaches the earlier
// request. It takes 4 seconds and each press about 1, so the second answer comes first, and the
// 5000 ms let the late one in. Pings that are a minute old are past 7 minutes after the 6 that a
// story waits. “Remove from favourites: Halla” is pressed twice by that name, so the button has to
// keep it while the first request is under way, or the story throws.
test('the servers page shows who is on, and every button does what it says', () =>
  stage.plays('pages/servers/evening', {
    page: 'servers',
    state: EVENING,
    replies: ANSWERS,
    events: [['event:serverPing', { type: 'server', serverId: 'vaara', server: { ping: online(0, 7, 8) } }]],
    press: PRESSED,
    typed: { 'Filter your servers…': ' DARK' },
    stories: {
      'The page is left': LEFT,
      'An earlier search answers last': [
        { 'servers:search': late({ source: 'backend', servers: DIRECTORY.slice(2), total: 1 }) },
        'Name or tag… ← ki…',
        { 'servers:search': { source: 'backend', servers: DIRECTORY.slice(0, 2), total: 2 } },
        'Name or tag… ← tu…',
        5000,
      ],
      'The chosen tag isn’t among what is found next': [
        'Creative 2',
        { 'servers:search': { source: 'backend', servers: DIRECTORY.slice(0, 1), total: 1 } },
        'Name or tag… ← re…',
        { 'servers:search': { source: 'backend', servers: [], total: 0 } },
        'Name or tag… ← xyz…',
      ],
      'Two addresses are pinged, and the first one answers last': [
        { 'servers:ping': late({ adHoc }) },
        'Server address ← kettu.example',
        { 'servers:ping': { adHoc: { ...adHoc, host: 'susi.example', ping: OFFLINE, exists: true } } },
        'Server address ← susi.example',
        5000,
      ],
      'Servers answer, and the answers grow old': [
        [
          'event:serverPing',
          {
            type: 'all',
            servers: [
              { id: 'halla', ping: OFFLINE },
              { id: 'suo', ping: online(0, 9, 250) },
              { id: 'vaara', ping: online(5, 7, 8) },
            ],
          },
        ],
        6 * MINUTE,
      ],
      'Only the servers of a tag are shown, until the last one is removed': [
        '#trade',
        { 'servers:remove': { removed: 'tori', list: list.filter(({ id }) => id !== 'tori') } },
        'More for Tori',
        'Remove…',
        'Remove',
      ],
      'A server moves to another address': [
        { 'servers:update': { server: server('halla', 'Halla', { host: 'uusi.example' }), list } },
        'Edit Halla',
        'Address ← not an address',
        'Address ← uusi.example',
      ],
      'The player changes their mind while a favourite is being saved': [
        { 'servers:update': late({ server: HALLA, list }) },
        'Remove from favourites: Halla',
        'Remove from favourites: Halla',
        { 'servers:update': { server: HALLA, list } },
        5000,
      ],
      'Another instance is selected': [['event:state', { instances: { selectedId: 'redstone' } }]],
    },
  }))

// The whole page is pressed here, since the scene doesn't limit it. In the story, a refusal stays
// in force until another reply replaces it, so the second “Save” needs the usual answer to be set
// again.
test('without servers, the page says how to get some', () =>
  stage.plays('pages/servers/empty', {
    page: 'servers',
    state: EVENING,
    replies: {
      ...ANSWERS,
      'servers:list': { servers: [], directory: DIRECTORY },
      'servers:ping': { adHoc },
    },
    stories: {
      'An address that answers is saved at the second attempt': [
        'Server address ← kettu.example',
        { 'servers:add': refused('The disk is full.') },
        'Save',
        { 'servers:add': ANSWERS['servers:add'] },
        'Save',
      ],
    },
  }))

test('what the back end refuses is said on the servers page, with its reason', () => {
  // The list itself isn't refused, so there are still servers whose buttons can be pressed.
  // `clipboard` is no request: any refusal there makes copying fail, and its text isn't used.
  const refusal = refused('The disk is full.')
  return stage.plays('pages/servers/refused', {
    page: 'servers',
    state: EVENING,
    replies: {
      ...ANSWERS,
      'servers:add': refusal,
      'servers:update': refusal,
      'servers:remove': refusal,
      'servers:ping': refusal,
      'servers:pingAll': refusal,
      'servers:search': refusal,
      clipboard: refusal,
    },
    press: '.page-head, .quick, [data-group=favourites], .directory-card--featured',
  })
})

// NEVER becomes a promise that doesn't settle. The test still ends, because the stage lets a set
// time pass after each press instead of waiting for the answer.
test('while the back end works on something for the servers page, that can be seen', () =>
  stage.plays('pages/servers/waiting', {
    page: 'servers',
    state: EVENING,
    replies: {
      ...ANSWERS,
      'servers:add': NEVER,
      'servers:update': NEVER,
      'servers:ping': NEVER,
      'servers:pingAll': NEVER,
      'servers:quickConnect': NEVER,
    },
    press: '.page-head, .quick, [data-group=favourites] .server-card__actions, .directory-card--featured',
  }))
