import { after, before, test } from 'node:test'
import { EVENING, INSTANCES, LEFT, NOW, RENAMED, REPLIES } from '../../evening.js'
import { openStage, refused, type Stage } from '../../shown.js'

let stage: Stage

/** Each way to sort them has another result. */
const SORTABLE = INSTANCES.map(instance => ({
  ...instance,
  ...(instance.id === 'redstone' && { name: 'A redstone bench' }),
  ...(instance.id === 'empty' && { modCount: 40, playtimeMs: 99 * 3_600_000 }),
}))

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

test('everything on an instance’s card is for this instance', () =>
  stage.plays('pages/instances/evening', {
    page: 'instances',
    state: { ...EVENING, instances: { ...EVENING.instances, list: SORTABLE } },
    replies: REPLIES,
    press: '.page-head, .inst-card:nth-child(-n+2)',
    typed: { 'Search instances…': ' BENCH 1.20' },
    stories: {
      'The page is left': LEFT,
      'Instances get other names, and share their mods': [RENAMED, 'Edit Redstone bench II'],
      'A game starts and ends': [
        ['event:gameState', { state: 'preparing', instanceId: 'kotipelto' }],
        ['event:gameState', { state: 'running', instanceId: 'kotipelto', instanceName: 'Kotipelto' }],
        ['event:gameState', { state: 'stopped', instanceId: 'kotipelto' }],
      ],
      'Nothing is found, and then everything again': ['Search instances… ← xyz…', 'Clear search'],
      'Instances change while their page is open': [
        'Sort by: recently played',
        'Name',
        [
          'event:state',
          {
            instances: {
              list: [...SORTABLE.slice(1), { ...SORTABLE[0], id: 'new', name: 'Uusi', loader: null }],
              selectedId: 'new',
            },
          },
        ],
        ['event:settings', { java: { maxMemoryMb: 8192 } }],
      ],
    },
  }))

test('while a game runs, it can be stopped, and no other starts', () =>
  stage.plays('pages/instances/playing', {
    page: 'instances',
    state: {
      ...EVENING,
      play: {
        running: true,
        instanceId: 'redstone',
        instanceName: 'Redstone bench',
        startedAt: NOW - 95_000,
        runningMs: 95_000,
        pid: 4242,
        versionId: '1.20.4',
        captureFile: '/games/redstone/log.txt',
      },
    },
    replies: { ...REPLIES, 'play:kill': { killed: true, pid: 4242 } },
    press: '.inst-card__actions > .btn--danger',
  }))

test('a player without instances is shown how to make one', () =>
  stage.plays('pages/instances/none', {
    page: 'instances',
    state: { ...EVENING, instances: { list: [], selectedId: null, lastPlayedId: null } },
    replies: REPLIES,
  }))

test('what can’t be done to an instance says why', () =>
  stage.plays('pages/instances/refused', {
    page: 'instances',
    state: { ...EVENING, instances: { ...EVENING.instances, list: INSTANCES.slice(0, 1) } },
    replies: {
      ...REPLIES,
      'app:openPath': refused('The folder is gone.'),
      'instances:files': refused('The drive is asleep.'),
      'instances:remove': refused('The game is still running.'),
      'instances:select': refused('The list can’t be saved.'),
      'instances:update': refused('The list can’t be saved.'),
      'versions:pick': refused('The list can’t be saved.'),
      'play:launch': refused('The disk is full.'),
    },
    press: '.inst-card__actions',
  }))
