/** What the parts of the window around the pages show and do. */
import { after, before, test } from 'node:test'
import type { ShellState } from '#app/shared/records/shell.js'
import { ACCOUNTS, EVENING, INSTANCES, NOW, REPLIES } from '../../evening.js'
import { late, openStage, refused, type Scene, type Stage } from '../../shown.js'

let stage: Stage

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

/**
 * Builds a scene on the home page from the shared evening state. A change replaces whole
 * properties, so a new state has to spread EVENING itself. Replies are the exception: they are
 * merged channel by channel after the spread, or the few replies of one scene would push out all
 * others. Later entries win. In titlebar-offline, for example, the refusal of telemetry:health
 * takes the place of the reachable reply with 34 ms, and the other channels still answer from
 * REPLIES.
 */
const scene = (within: string, change: Partial<Scene> = {}): Scene => ({
  page: 'home',
  state: EVENING,
  within,
  ...change,
  replies: { ...REPLIES, 'telemetry:health': { reachable: true, latencyMs: 34 }, ...change.replies },
})
const { settings } = EVENING
/**
 * The evening with sidebarCompact switched off. Each level is copied because EVENING is shared
 * with other scenes and a spread only goes one level deep: changing appearance in place would
 * alter them too, and leaving out a spread would drop the neighbouring settings.
 */
const WIDE: ShellState = {
  ...EVENING,
  settings: { ...settings, appearance: { ...settings.appearance, sidebarCompact: false } },
}
/**
 * Only the second instance is needed; the notification and the crash message carry it in their
 * actions.
 */
const [, redstone] = INSTANCES
/**
 * Takes the first and the third account and passes over the second. The null covers a shorter
 * list, since a missing entry would be undefined while the state uses null for nobody, as
 * sidebar-empty does with active.
 */
const [aino = null, , sisko = null] = ACCOUNTS
/** Everything below the names of the pages. */
const CARDS = '.sidebar__label, .sidebar__section:not(:has([aria-label^="Home"]))'
/**
 * One server is online and one isn't, so a single reply covers both cases. The second name
 * contains an HTML tag, which would show up as formatting if a name were ever inserted as HTML.
 */
const SERVERS = {
  servers: [
    { id: 's1', name: 'Pelto SMP', host: 'play.pelto.example', port: 25565, ping: { online: true } },
    { id: 's2', name: 'Saari <b>', host: 'saari.example', port: 25570, ping: { online: false } },
  ],
}

/**
 * One entry per scene, with its differences from the defaults in scene(). Steps in stories take
 * several shapes: a pair of channel and payload for an event, an object for a changed reply, a
 * label for a control, an arrow between a field and its text, and angle brackets around a key. A
 * changed reply has to stand before the step that asks for it. In the palette, mods:refresh is
 * refused first and then 'Read the mods folder again' is chosen; the other way round, the command
 * would get the three mods from the scene's own replies.
 */
const scenes: Readonly<Record<string, Scene>> = {
  sidebar: scene('#sidebar', { press: '.sidebar__label' }),
  'sidebar-wide': scene('#sidebar', {
    state: { ...WIDE, accounts: { accounts: ACCOUNTS, activeId: 'sisko', active: sisko } },
    press: CARDS,
    stories: {
      'Somebody else plays': [['event:state', { accounts: { activeId: 'aino', active: aino } }]],
      'Mods and servers are added': [
        ['event:state', { mods: { count: 99 } }],
        ['event:state', { servers: { count: 7 } }],
      ],
      'The keyboard opens a list, not the card around it': ['Switch instance', '<Escape>', '<Enter>'],
    },
  }),
  'sidebar-while-playing': scene('#sidebar', {
    state: WIDE,
    events: [
      [
        'event:gameState',
        { type: 'status', state: 'running', instanceId: 'kotipelto', startedAt: NOW - 420_000 },
      ],
      ['event:scanProgress', { phase: 'start' }],
      ['event:discord', { type: 'link', status: 'linked' }],
    ],
    replies: { 'discord:status': { configured: true, linked: { username: 'aino.p' } } },
    press: '.nobody',
  }),
  'sidebar-empty': scene('#sidebar', {
    state: {
      ...WIDE,
      instances: { list: [], selectedId: null, lastPlayedId: null },
      accounts: { accounts: [], activeId: null, active: null },
    },
    press: CARDS,
  }),
  titlebar: scene('#titlebar', {
    replies: { 'servers:list': SERVERS },
    stories: {
      'The tray is closed again': ['Notifications', '<Escape>'],
      'Reports are switched off': [['event:settings', { privacy: { telemetry: 'off' } }]],
    },
  }),
  'titlebar-offline': scene('#titlebar', {
    state: { ...EVENING, shell: { ...EVENING.shell, maximized: true } },
    replies: { 'telemetry:health': refused('No answer') },
    press: '.titlebar__lead',
  }),
  palette: scene('.palette', {
    first: ['Open the command palette'],
    // The palette shows no more than sixty commands.
    state: { ...EVENING, sections: [] },
    replies: {
      'diag:report': { file: '/data/report <b>.txt' },
      'mods:refresh': { mods: [{}, {}, {}] },
      'mods:setEnabledBulk': { changed: 5, blocked: 1, blockedNames: ['Wurst <b>'], failed: [] },
      'servers:list': SERVERS,
      'servers:pingAll': SERVERS,
      'updater:check': { status: 'current' },
    },
    stories: {
      'With the keyboard': [
        'Search commands ← all mods…',
        '<ArrowDown>',
        'Search commands ← log…',
        '<ArrowDown>',
        '<Tab>',
        '<ArrowUp>',
        '<Enter>',
      ],
      'Something fails': [{ 'mods:refresh': refused('The folder is gone.') }, 'Read the mods folder again'],
    },
  }),
  notifications: scene('#menuLayer', {
    first: ['3 unread notifications'],
    events: [
      [
        'event:toast',
        {
          kind: 'error',
          title: 'A mod is gone',
          message: 'Moss <b>',
          actions: [{ id: 'open:mods', label: 'Show mods', instance: redstone }],
        },
      ],
      ['event:toast', { kind: 'badge', title: 'First steps', message: 'You started the game.' }],
      ['event:toast', { kind: 'info', title: 'Nothing to keep' }],
      ['event:toast', { kind: 'info', title: 'Worth keeping', sticky: true }],
    ],
  }),
  messages: scene('#toasts', {
    state: { ...EVENING, updater: { ...EVENING.updater, packaged: true } },
    events: [
      [
        'event:toast',
        {
          title: 'Signed in',
          life: 0,
          actions: [{ id: 'play-as', label: 'Play as Veikko77', payload: { id: 'veikko' } }],
        },
      ],
      [
        'event:toast',
        {
          title: 'The game has crashed',
          life: 0,
          actions: [{ id: 'crash:analyse', label: 'Find the cause', instance: redstone, file: '/crash.txt' }],
        },
      ],
      [
        'event:toast',
        { title: 'Exported', life: 0, actions: [{ id: 'reveal', label: 'Show it', path: '/data/a.txt' }] },
      ],
      ['event:updater', { status: 'available', update: { version: '1.5.0', notes: 'Faster <b>.' } }],
    ],
    stories: {
      'The player wants to hear everything, and later nothing': [
        ['event:settings', { notifications: { sounds: true } }],
        ['event:toast', { title: 'A friend is online' }],
        ['event:settings', { notifications: { doNotDisturb: true } }],
        ['event:toast', { title: 'A mod is gone', kind: 'warn' }],
        ['event:toast', { title: 'The file is saved', isAnswer: true }],
        ['event:toast', { title: 'The disk is full', isUrgent: true, isOfGame: true }],
        ['event:gameState', { state: 'stopped' }],
        ['event:gameState', { state: 'starting', reminder: 'If you open “Home <b>” now, it loses much.' }],
        ['event:settings', { notifications: { doNotDisturb: false } }],
        ['event:toast', { title: 'A mod is back' }],
      ],
      'The instance is gone': [{ 'instances:select': refused('It was deleted.') }, 'Find the cause'],
      'Another program asks for a page': [['event:nav', { page: 'settings', params: { section: 'java' } }]],
    },
  }),
  // The player started the download, so they hear of its end, whatever the settings say.
  'update-is-ready': scene('#toasts', {
    state: {
      ...EVENING,
      settings: { ...settings, notifications: { ...settings.notifications, updaterAlerts: false } },
    },
    events: [
      ['event:updater', { status: 'downloading' }],
      ['event:updater', { status: 'downloaded' }],
      ['event:discord', { type: 'roles', ok: true, granted: ['Miner', 'Baker'] }],
    ],
  }),
  'assistant-offline': scene('.assistant', {
    first: ['Ask the assistant'],
    replies: { 'net:status': { online: false } },
    press: '.nobody',
  }),
  assistant: scene('.assistant', {
    first: ['Ask the assistant'],
    press: '.assistant__head, .assistant__composer',
    replies: { 'ai:chat': { result: { text: 'Give it **more** memory.' } } },
    stories: {
      'Two questions': ['Question ← Why is it slow?', 'Question ← How?'],
      'An answer that nobody waits for': [
        { 'ai:chat': late({ result: { text: 'Too late.' } }) },
        'Question ← Why is it slow?',
        'Question ← Hello?',
        'Start over',
        5000,
      ],
      'The assistant is switched off': [['event:settings', { ai: { enabled: false } }]],
      'The shortcut opens nothing behind a dialog': [
        '<Escape>',
        'Change version',
        '<Ctrl+i>',
        '<Escape>',
        '<Ctrl+i>',
      ],
    },
  }),
}
// The tests are registered while the module loads, before the hook has opened the stage, so stage
// may only be read inside the callback. Within the loop, scene is an entry of the table and hides
// the function of that name.
for (const [name, scene] of Object.entries(scenes)) {
  // The title shows the key with spaces, while the path handed to the stage keeps the dashes:
  // sidebar-while-playing becomes 'sidebar while playing' in the title only. Renaming a key
  // therefore changes the path as well. Returning the promise makes the runner wait for the whole
  // scene.
  test(`everything around the pages shows and does the right things: ${name.replaceAll('-', ' ')}`, () =>
    stage.plays(`components/window/${name}`, scene))
}
