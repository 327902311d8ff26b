/*
 * Plays the mods page and its catalogue dialog on one shared stage, with made-up mods, search hits
 * and replies. The small builders fill in complete records, the constants combine them into lists
 * and answers, and each test hands the stage a page, a state, replies and what to press. Stories
 * then swap replies midway, delay them or push events, so that answers and selections cross in a
 * chosen order. The ids, counts and names in the constants have to agree with each other and with
 * the button labels that the stories press.
 */
import { after, before, test } from 'node:test'
import type { CatalogueHit, ModSearchResult } from '#app/shared/records/catalogue.js'
import type { ListedMod, ModStats } from '#app/shared/records/mods.js'
import type { ShellState } from '#app/shared/records/shell.js'
import { EVENING, INSTANCES, LEFT, NOW, REPLIES } from '../../evening.js'
import { late, openStage, type PushedEvent, type Replies, refused, type Stage } from '../../shown.js'

/**
 * Assigned in the before hook, so only hooks and test bodies may use it. All tests of the file
 * share this one stage.
 */
let stage: Stage

const HOUR = 3_600_000

/**
 * The id is also the file name, and several fields follow from it: 'swift.jar.disabled' gives
 * baseName 'swift.jar', modId 'swift' (everything from the first non-word character is cut) and
 * enabled false. Fields in more are spread last, so they win over these as well.
 */
const mod = (id: string, displayName: string, more: Partial<ListedMod>): ListedMod => ({
  id,
  fileName: id,
  baseName: id.replace('.disabled', ''),
  displayName,
  modId: id.replace(/\W.*/, ''),
  version: '1.0',
  authors: [],
  description: '',
  loader: 'fabric',
  mcVersions: ['>=1.21'],
  mixinCount: 3,
  flagged: null,
  blocking: false,
  blocked: false,
  enabled: !id.endsWith('.disabled'),
  size: 1_000_000,
  modified: NOW - 9 * HOUR,
  icon: null,
  error: null,
  ...more,
})
/**
 * Lantern has every ornament, Swift is off, Farsight is flagged but not blocked, Ghost is flagged
 * and blocked, and torn couldn't be read. The order matters: OFF_LIST changes the mod at index 0,
 * and a story keeps the first two to get a list without flagged mods.
 */
const MODS = [
  mod('lantern.jar', 'Lantern', {
    version: '2.4.1',
    authors: ['Ilmari', 'Saara'],
    description: 'Brings lamps.',
    size: 2_300_000,
    modified: NOW - 5 * HOUR,
    addsContent: true,
    icon: '/assets/pelto_smp_icon.png',
  }),
  mod('swift.jar.disabled', 'Swift', { version: '0.9', authors: ['Oona'], description: 'Draws faster.' }),
  mod('farsight.jar', 'Farsight', {
    version: '3.1',
    flagged: { id: 'far', label: 'Farsight', evidence: 'far/sight', kind: 'utility', severity: 'advisory' },
  }),
  mod('ghost.jar.disabled', 'Ghost', {
    version: '6.6',
    blocking: true,
    blocked: true,
    flagged: { id: 'ghost', label: 'Ghost client', evidence: 'gh/ost', kind: 'client', severity: 'block' },
  }),
  mod('torn.jar', 'torn', {
    version: null,
    error: 'The file ends too early.',
    mcVersions: [],
    loader: 'unknown',
    icon: '/assets/gone.png',
  }),
]
/**
 * These totals are written by hand and have to be kept in step with MODS: 2_300_000 for Lantern
 * and 1_000_000 for each of the other four make 6_300_000 bytes, Lantern, Farsight and torn are
 * the three that are on, and Farsight and Ghost are the two flagged ones.
 */
const STATS: ModStats = {
  count: 5,
  files: 'a',
  enabled: 3,
  disabled: 2,
  bytes: 6_300_000,
  flagged: 2,
  blocked: 1,
  unfinished: 0,
  byLoader: { fabric: 4, unknown: 1 },
  managedCount: 2,
}
const LIST = {
  instanceId: 'kotipelto',
  dir: '/games/kotipelto/mods',
  mods: MODS,
  stats: STATS,
  missing: false,
}
/** Lantern is off. */
const OFF_LIST = {
  ...LIST,
  mods: MODS.map((mod, index) =>
    index === 0
      ? { ...mod, id: 'lantern.jar.disabled', fileName: 'lantern.jar.disabled', enabled: false }
      : mod,
  ),
  stats: { ...STATS, files: 'c', enabled: 2, disabled: 3 },
}
/**
 * Takes the id that the mod has after the switch, because switching renames the file:
 * 'lantern.jar' comes back as 'lantern.jar.disabled'. The stats are those of STATS whichever way
 * the switch went.
 */
const switched = (id: string) => ({ id, changed: true, stats: STATS })

/**
 * The id doubles as the slug, and a hit counts as not installed unless more says otherwise.
 */
const hit = (id: string, title: string, more: Partial<CatalogueHit>): CatalogueHit => ({
  id,
  slug: id,
  title,
  description: `About ${title}.`,
  author: 'Ilmari',
  icon: null,
  downloads: 1200,
  follows: 3,
  categories: ['decoration'],
  updated: NOW - 50 * HOUR,
  installed: false,
  ...more,
})
/**
 * Two hits of 31 with a page size of 2 leave 29 to fetch, which gives the stories a list to
 * continue with 'Show more'. Path map is the hit that isn't installed yet, so it is the one they
 * install.
 */
const FOUND: ModSearchResult = {
  hits: [
    hit('lan', 'Lantern', { installed: true }),
    hit('map', 'Path map', { downloads: 7_400_000, author: 'Oona', categories: ['utility', 'world'] }),
  ],
  total: 31,
  offset: 0,
  pageSize: 2,
  cached: false,
  gameVersion: '1.21.11',
  loader: 'fabric',
  loaderIsAssumed: false,
}
/**
 * The project 'map' is the id of the Path map hit in FOUND, which ties this answer to the button
 * that was pressed.
 */
const INSTALLED = {
  installed: [{ name: 'path-map.jar', blocked: false }],
  duplicates: [],
  blocked: 0,
  flagged: [],
  failed: [],
  skipped: [],
  switchedOn: ['Swift'],
  projects: ['map'],
  others: { switchedOff: [], stillOn: [] },
}
const other = (id: string, displayName: string, isMissed: boolean) => ({
  id,
  displayName,
  version: '2.4.1',
  isMissed,
})
/**
 * The installation worked, but another version of a mod is still on. This is the answer that leads
 * to the question whether to switch such mods off.
 */
const UPGRADE = {
  ...INSTALLED,
  switchedOn: [],
  others: { switchedOff: [], stillOn: [other('lantern.jar', 'Lantern', true)] },
}
/**
 * Spread over the common replies, so the same key here wins. The plain 'mods:setEnabled' answers
 * for Lantern; Swift and Farsight have keys with their id appended, since each answer has to carry
 * the new name of its own file. The bulk answer reports two changed mods and Ghost as blocked, as
 * a partial success.
 */
const MOD_REPLIES: Replies = {
  ...REPLIES,
  'mods:refresh': LIST,
  'mods:list': LIST,
  'mods:browse': FOUND,
  'mods:delete': { removed: 'removed.jar', trash: '/data/removed-mods/removed.jar', stats: STATS },
  'mods:installProject': INSTALLED,
  'mods:inspect': {
    mixinCount: 8,
    mcVersions: ['1.21.11'],
    loader: 'fabric',
    authors: ['Ilmari'],
    version: '2.4.1',
  },
  'mods:setEnabled': switched('lantern.jar.disabled'),
  'mods:setEnabled swift.jar.disabled': switched('swift.jar'),
  'mods:setEnabled farsight.jar': switched('farsight.jar.disabled'),
  'mods:setEnabledBulk': { changed: 2, blocked: 1, blockedNames: ['Ghost'], failed: [], stats: STATS },
}
/**
 * The instance, the count and the files value agree with LIST, so the state and the list describe
 * the same folder at the start.
 */
const STATE: ShellState = {
  ...EVENING,
  mods: { instanceId: 'kotipelto', count: 5, bytes: 1, files: 'a', stats: STATS },
}
const OTHER_STATS: ModStats = { ...STATS, files: 'r', count: 1, bytes: 5000, flagged: 0, managedCount: 0 }
/**
 * The instanceId is the one that MOVES selects, so this list belongs to the new instance, while
 * LIST and the late answers still concern the old one.
 */
const OTHER_LIST = {
  ...LIST,
  instanceId: 'redstone',
  mods: [mod('repeater.jar', 'Repeater', {})],
  stats: OTHER_STATS,
}
/** The player selects another instance, for example with a shortcut. */
const MOVES: PushedEvent = [
  'event:state',
  { instances: { selectedId: 'redstone' }, mods: { instanceId: 'redstone', ...OTHER_STATS } },
]

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

// In a story, a string names what is pressed, 'field ← text' types, an object replaces replies
// from there on, a pair is a pushed event, and a number lets time pass so that late answers
// arrive. Order is the point of most steps: in the story of the list read before a switch, LIST is
// requested first but arrives last, still showing Lantern as on. Where a mod is there twice,
// lantern.jar and lantern.jar.disabled share the baseName 'lantern.jar'. The second progress event
// has a total of 0, from which no percentage can be worked out.
test('the mods page shows and does the right things with mods of all kinds', () =>
  stage.plays('pages/mods/evening', {
    page: 'mods',
    state: STATE,
    replies: MOD_REPLIES,
    press:
      '.page-head, .mods__toolbar, .mod-card:is(:nth-child(1), :nth-child(4)), .mod-card :is(.switch, .btn--quiet)',
    typed: { 'Search mods…': ' OONA' },
    stories: {
      'The page is left': LEFT,
      'Another instance is selected while a mod is being switched': [
        { 'mods:setEnabled': late(switched('lantern.jar.disabled')), 'mods:refresh': OTHER_LIST },
        'Lantern',
        MOVES,
        5000,
      ],
      'Another instance is selected while a mod is being removed': [
        'More for Lantern',
        'Remove…',
        { 'mods:delete': late({ removed: 'lantern.jar', trash: '/data/lantern.jar', stats: STATS }) },
        'Remove',
        { 'mods:refresh': OTHER_LIST },
        MOVES,
        5000,
      ],
      'The player changes their mind while a mod is being switched': [
        { 'mods:setEnabled': late(switched('lantern.jar.disabled')) },
        'Lantern',
        'Lantern',
        { 'mods:setEnabled': switched('lantern.jar') },
        5000,
      ],
      'A list that was read before a switch arrives after it': [
        { 'mods:refresh': late(LIST) },
        'Refresh',
        { 'mods:refresh': OFF_LIST },
        'Lantern',
        5000,
      ],
      'A mod is removed while it is being switched': [
        { 'mods:setEnabled': late(switched('lantern.jar.disabled')), 'mods:refresh': OFF_LIST },
        'Lantern',
        'More for Lantern',
        'Remove…',
        5000,
        'Remove',
      ],
      'A mod is there twice': [
        {
          'mods:refresh': {
            ...LIST,
            mods: [...MODS.slice(0, 1), mod('lantern.jar.disabled', 'Lantern', { version: '2.3' })],
            stats: { ...STATS, files: 'b', count: 2 },
          },
        },
        'Refresh',
        'Lantern',
      ],
      'Nothing is found, and then everything again': ['Off', 'Search mods… ← xyz…', 'Show all mods'],
      'A flagged mod is switched on again': [
        'Farsight',
        { 'mods:setEnabled': switched('farsight.jar') },
        'Farsight',
        'Keep it off',
        'Farsight',
        'Switch on anyway',
      ],
      'Somebody adds a mod to the folder': [
        {
          'mods:refresh': {
            ...LIST,
            mods: [...MODS, mod('new.jar', 'New', {})],
            stats: { ...STATS, files: 'b', count: 6 },
          },
        },
        ['event:state', { mods: { files: 'b', count: 6 } }],
      ],
      'The last flagged mod goes while only those are shown': [
        'Flagged',
        { 'mods:refresh': { ...LIST, mods: MODS.slice(0, 2), stats: { ...STATS, files: 'b', flagged: 0 } } },
        'Refresh',
      ],
      'Mods are being installed while the game runs': [
        ['event:modProgress', { phase: 'copy', name: 'Lamp', written: 2_000_000, total: 8_000_000 }],
        ['event:modProgress', { phase: 'copy', name: 'Lamp', written: 3_000_000, total: 0 }],
        ['event:modProgress', { phase: 'done' }],
        1000,
        { 'brand:status': { mods: { disabled: true } } },
        ['event:gameState', { state: 'running', instanceId: 'kotipelto' }],
        'Lantern',
      ],
      'The list is left and opened again': [
        'List',
        'Search mods… ← lan',
        ['event:nav', { page: 'home' }],
        { 'mods:refresh': late(OTHER_LIST) },
        ['event:nav', { page: 'mods' }],
        5000,
      ],
    },
  }))

// Reading still works, since 'mods:refresh' and 'mods:list' keep their answers; the page needs its
// cards before a change can be refused. Only the plain 'mods:setEnabled' is replaced, while the
// keys with the ids of Swift and Farsight keep the replies from MOD_REPLIES. Each instance also
// gets a sharesWith entry.
test('the mods page says what is wrong if nothing can be changed', () =>
  stage.plays('pages/mods/refused', {
    page: 'mods',
    state: {
      ...STATE,
      instances: {
        ...EVENING.instances,
        list: INSTANCES.map(instance => ({ ...instance, sharesWith: ['redstone'] })),
      },
    },
    replies: {
      ...MOD_REPLIES,
      'brand:status': { mods: { disabled: true } },
      'mods:delete': refused('The game is using this file.'),
      'mods:setEnabled': refused('The game is using this file.'),
      'mods:setEnabledBulk': refused('The folder is write-protected.'),
      'mods:browse': refused('The catalogue is closed today.'),
      'mods:revealFolder': refused('There is no file manager.'),
      clipboard: refused('It’s locked.'),
    },
    press: '.mods__toolbar .btn, .mod-card:first-child',
  }))

test('without mods, or without their folder, the mods page says how to go on', async () => {
  const none = { ...LIST, mods: [], stats: { ...STATS, count: 0, bytes: 0, flagged: 0, managedCount: 0 } }
  // The const assertion keeps page as the literal 'mods'; in an object built apart from the call
  // it would widen to string.
  const scene = { page: 'mods', state: STATE, press: '.mods__list' } as const
  // Only 'mods:refresh' changes, and 'mods:list' still answers with LIST. The plays are awaited
  // one after the other because they use the same stage.
  await stage.plays('pages/mods/none', { ...scene, replies: { ...MOD_REPLIES, 'mods:refresh': none } })
  // The same empty list again, so the missing flag is the one difference between a folder without
  // mods and no folder at all.
  const missing = { ...none, missing: true }
  await stage.plays('pages/mods/missing', { ...scene, replies: { ...MOD_REPLIES, 'mods:refresh': missing } })
})

// Every play first presses 'Find mods' to open the dialog. When the rest of the list comes at the
// second attempt, it repeats Path map: Lantern and Path map, then Path map and Oak, are four hits
// but three projects, which is the total of 3. In the story of the single question, Oak leaves
// Lantern on and Elm leaves Farsight on, while Ash is still being installed after 'Done' and after
// the move to another instance; 'Switch them off' is pressed only once that last answer is in.
// Where installations end differently, projects is empty, and 'Install Path map' is pressed after
// each new reply.
test('the catalogue offers what fits, and installs what was pressed', () =>
  stage.plays('pages/mods/catalogue', {
    page: 'mods',
    state: STATE,
    replies: MOD_REPLIES,
    first: ['Find mods'],
    within: '#modalLayer',
    typed: { 'Search the catalogue…': 'map' },
    stories: {
      'An answer comes after that of a later search': [
        { 'mods:browse': late({ ...FOUND, hits: [hit('old', 'Old lamp', {})] }) },
        'Search the catalogue… ← lamp',
        { 'mods:browse': FOUND },
        'Search the catalogue… ← map',
        5000,
      ],
      'The rest of the list fails once the player looks for something else': [
        { 'mods:browse': late(refused('The catalogue is closed today.')) },
        'Show more',
        { 'mods:browse': { ...FOUND, hits: [hit('oak', 'Oak', {})], total: 2 } },
        'Search the catalogue… ← oak',
        5000,
        { 'mods:browse': { ...FOUND, hits: [hit('elm', 'Elm', {})], total: 2 } },
        'Show more',
      ],
      'The rest of the list comes at the second attempt': [
        { 'mods:browse': refused('The catalogue is closed today.') },
        'Show more',
        { 'mods:browse': { ...FOUND, hits: [hit('map', 'Path map', {}), hit('oak', 'Oak', {})], total: 3 } },
        'Show more',
        { 'mods:browse': refused('The catalogue is closed today.') },
        'Search the catalogue… ← map',
        { 'mods:browse': { ...FOUND, hits: [], total: 0 } },
        'Try again',
      ],
      'Another instance is selected while a mod is being installed': [
        { 'mods:installProject': late(INSTALLED) },
        'Install Path map',
        'Done',
        MOVES,
        'Find mods',
        'Install Path map',
        'Done',
        5000,
      ],
      'The dialog is opened again while a mod is being installed': [
        { 'mods:installProject': late(INSTALLED) },
        'Install Path map',
        'Done',
        'Find mods',
        5000,
      ],
      'One question comes at the end about all mods that are on in two versions': [
        {
          'mods:browse': { ...FOUND, hits: ['Oak', 'Elm', 'Ash'].map(name => hit(name, name, {})) },
          'mods:installProject': UPGRADE,
        },
        'Search the catalogue… ← wood',
        'Install Oak',
        {
          'mods:installProject': {
            ...UPGRADE,
            others: {
              switchedOff: [other('elm.jar', 'Elm', false)],
              stillOn: [other('farsight.jar', 'Farsight', false)],
            },
          },
        },
        'Install Elm',
        { 'mods:installProject': late(INSTALLED) },
        'Install Ash',
        'Done',
        MOVES,
        5000,
        'Switch them off',
      ],
      'Installations end differently': [
        {
          'mods:installProject': {
            ...INSTALLED,
            projects: [],
            switchedOn: [],
            installed: [],
            duplicates: [{ name: 'map.jar' }],
          },
        },
        'Install Path map',
        {
          'mods:installProject': {
            ...INSTALLED,
            projects: [],
            switchedOn: [],
            installed: ['map.jar', 'rope.jar', 'ink.jar'].map(name => ({ name, blocked: false })),
          },
        },
        'Install Path map',
        {
          'mods:installProject': {
            ...INSTALLED,
            projects: [],
            flagged: [
              {
                display: 'Path map',
                name: 'map.jar',
                instanceId: 'kotipelto',
                flag: {
                  id: 'far',
                  label: 'Farsight',
                  evidence: 'far/sight',
                  kind: 'utility',
                  severity: 'advisory',
                },
                signal: 'far/sight',
                blocked: false,
              },
            ],
          },
        },
        'Install Path map',
        'Done',
        { 'mods:installProject': refused('No version of it fits.') },
        'Install Path map',
      ],
    },
  }))

// The 'mods:inspect' answer deliberately disagrees with the listed Farsight: version 2.4.1 against
// 3.1, 8 mixins against 3, and an author where the list has none. Each value in the dialog
// therefore reveals which of the two it was taken from.
test('the details of a mod are its own', () =>
  stage.plays('pages/mods/details', {
    page: 'mods',
    state: STATE,
    replies: MOD_REPLIES,
    first: ['Details of Farsight'],
    within: '#modalLayer',
  }))
