/** What the launcher's dialogs show and do. */
import { after, before, test } from 'node:test'
import type { DiscordStatusReply } from '#app/shared/records/discord.js'
import type { InstanceView } from '#app/shared/records/instances.js'
import type { LogAnalysis } from '#app/shared/records/logs.js'
import type { Partly } from '../../../../partly.js'
import { ACCOUNTS, EVENING, INSTANCES, NOW, REPLIES } from '../../../evening.js'
import {
  late,
  openStage,
  type PushedEvent,
  type Replies,
  refused,
  type Scene,
  type Stage,
} from '../../../shown.js'

/**
 * One stage serves all scenes of this file and is closed after the last of them.
 */
let stage: Stage

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

/**
 * Times below are written as NOW plus or minus a number of minutes, which ties them to the clock
 * of the evening rather than to the computer's.
 */
const MINUTE = 60_000
/** Opens the menu of the selected instance, in the narrow sidebar. */
const INSTANCE = 'Kotipelto'
/**
 * The whole label of the control, name and state together. Scenes use it as their first step, so
 * it has to follow the account in EVENING.
 */
const ACCOUNT = 'Aino_P, your account: Signed in'

/** The dialog of this name, which the first controls open. */
const dialog = (
  name: string,
  first: readonly string[],
  replies: Replies = {},
  change: Partial<Scene> = {},
): Scene => ({
  page: 'home',
  state: EVENING,
  within: `[data-dialog="${name}"]`,
  first,
  ...change,
  replies: { ...REPLIES, ...replies },
})

/** From another launcher, with everything that an instance can have. */
const IMPORTED: Partial<InstanceView> = {
  icon: 'app://cache/own.webp',
  iconColor: '#f0a0c0',
  memory: null,
  customJvmArgs: '-Xss4M',
  resolution: { width: 1600 },
  autoConnect: '',
  sharesWith: ['redstone'],
}
/**
 * The first instance is the one that scenes change. Destructuring can give undefined as far as the
 * types know, which is why the uses below check it and fall back to an empty list.
 */
const [kotipelto, ...others] = INSTANCES
/**
 * Only the first instance is replaced, by a copy in which the imported fields win. The others keep
 * their place and content, and EVENING itself isn't changed, so other scenes still see the plain
 * instance.
 */
const WITH_IMPORTED = {
  ...EVENING,
  instances: { ...EVENING.instances, list: kotipelto ? [{ ...kotipelto, ...IMPORTED }, ...others] : [] },
}
/**
 * The first account gets the skins. The first of the rest, family[0], is the account that the
 * sign-in scenes get back when a login or a pasted session succeeds.
 */
const [aino, ...family] = ACCOUNTS
/**
 * One skin is worn and one isn't, and each has another variant, so the skin dialog has both states
 * and both shapes to show.
 */
const SKINS = [
  { id: '1', state: 'ACTIVE', url: 'https://skins.example/new.png', variant: 'CLASSIC' },
  { id: '2', state: 'INACTIVE', url: 'https://skins.example/old.png', variant: 'SLIM' },
]
/**
 * The worn skin appears twice, in the list and as activeSkin. Both come from the first entry of
 * SKINS, which is the one marked ACTIVE, so they have to be changed together.
 */
const dressed = aino && { ...aino, skins: SKINS, activeSkin: SKINS[0] ?? null }
/**
 * The dressed account is in the list and is also the active one. Both places need the same object,
 * or the dialog and the profile page could be given different skins for one account.
 */
const WITH_SKINS = {
  ...EVENING,
  accounts: { accounts: dressed ? [dressed, ...family] : [], activeId: 'aino', active: dressed ?? null },
}

/**
 * The roles were synced 190 minutes before NOW, which is 3 hours and 10 minutes, so the age isn't
 * a whole number of hours.
 */
const LINKED: Partly<DiscordStatusReply> = {
  configured: true,
  linked: {
    id: '9',
    username: 'aino.p',
    mc: { uuid: '', name: 'Aino_P' },
    roles: ['Miner', 'Baker'],
    rolesSyncedAt: NOW - 190 * MINUTE,
  },
  pending: null,
}
/**
 * A link that has been started but not confirmed. It runs out 8.5 minutes after NOW, which is
 * 510,000 ms, so the remaining time isn't a whole number of minutes. The isOpen flag is what tells
 * the two waiting scenes apart.
 */
const waiting = (isOpen: boolean): Partly<DiscordStatusReply> => ({
  configured: true,
  linked: null,
  pending: { url: 'https://discord.example/link', expiresAt: NOW + 8.5 * MINUTE, isOpen },
})
/**
 * Every one of these scenes starts from the same control, even the linked ones, because the label
 * comes from EVENING and the status only from the reply. Further replies are spread after the
 * status, so they could replace it. The scene where the status request itself fails uses dialog
 * directly.
 */
const discord = (
  status: Partly<DiscordStatusReply>,
  replies: Replies = {},
  stories: Scene['stories'] = {},
): Scene => dialog('discord', ['Discord, Not linked'], { 'discord:status': status, ...replies }, { stories })
/**
 * An event that says a game has started at NOW. The version scenes send it once for the instance
 * being changed and once for another, since the same button is then pressed in both situations.
 */
const runs = (instanceId: string): PushedEvent => [
  'event:gameState',
  { type: 'status', state: 'running', instanceId, startedAt: NOW },
]

/**
 * The file is in the folder of the redstone instance, which is also the one that the crash below
 * is about. The check of its files reports this as the single corrupt file.
 */
const DAMAGE = { name: 'sounds.jar', file: '/games/redstone/sounds.jar', reason: 'It is too short.' }
/**
 * A crash of the redstone instance, whereas the sidebar's menu belongs to Kotipelto, so actions
 * have to use the id in meta rather than the selection. The suspects have scores of 21, 5 and 0,
 * and the last is a server mod. Nine fixes each have a different action, three of them with a
 * setting or a search text to pass on, and the tenth has no action at all.
 */
const CRASH: Partly<LogAnalysis> = {
  title: 'A mod is broken',
  cause: 'Lanterns stopped the game while it opened a world.',
  file: '/games/redstone/crash.txt',
  evidence: [{ label: 'Error', value: 'java.lang.NullPointerException' }],
  suspects: [
    { name: 'Lanterns', fileName: 'lanterns-3.jar', score: 21, why: 'It is in the error.' },
    { name: 'Moss', fileName: 'moss-4.jar', score: 5, why: 'It changes the same thing.' },
    { name: 'Pelto Quests', fileName: 'quests.jar', score: 0, why: 'It is new.', isServerMod: true },
  ],
  fixes: [
    { label: 'Find the broken mod', detail: 'Takes four games.', action: 'find-mod' },
    { label: 'Update the mod loader', detail: 'It is old.', action: 'update-loader' },
    { label: 'Check the files', detail: 'One may be damaged.', action: 'check-files' },
    { label: 'Give the game more memory', detail: 'It had 1 GB.', action: 'edit-instance' },
    { label: 'Use another Java', detail: 'It was Java 8.', action: 'java-settings', setting: 'Java' },
    { label: 'Make the window smaller', detail: 'It was huge.', action: 'game-settings', setting: 'Window' },
    { label: 'Switch off the server’s mods', detail: 'For one game.', action: 'server-mods' },
    { label: 'Look through your mods', detail: 'Two are alike.', action: 'mods' },
    { label: 'Get Moss Library', detail: 'Moss needs it.', action: 'catalogue', search: 'Moss Library' },
    { label: 'Restart the computer', detail: 'It sometimes helps.' },
  ],
  meta: { instanceId: 'redstone', instanceName: 'Redstone bench', loader: 'Fabric 0.17.2', canSearch: true },
}
/**
 * The analysis travels inside the action of the message. Its label, What to try, is the control
 * that the crash scenes press first, so both texts must stay the same.
 */
const CRASHED: PushedEvent = [
  'event:toast',
  {
    title: 'The game has crashed',
    life: 0,
    actions: [{ id: 'crash:analyse', label: 'What to try', analysis: CRASH }],
  },
]

/**
 * Each key names a test and its saved result. The dialog helper applies the changes of a scene
 * before its replies, so replies belong in the third argument: they would be overwritten in the
 * fourth. A story is a list of steps: a string works a control, with ← before text to enter, an
 * array is a pushed event, and an object sets new replies for what follows. Order matters where a
 * late reply is set first and a quick one next, because the slow answer then belongs to the older
 * request. Some reply keys add an argument to the channel, such as mods:setEnabled moss-4.jar.
 */
const scenes: Readonly<Record<string, Scene>> = {
  'edit instance': dialog(
    'instance',
    [INSTANCE, 'Edit this instance…'],
    { 'instances:pickIcon': { url: 'app://cache/new.webp' } },
    {
      stories: {
        'A version is installed meanwhile': [
          ['event:download', { jobId: 'i', instanceId: 'redstone', phase: 'download' }],
          ['event:download', { jobId: 'j', instanceId: 'kotipelto', phase: 'natives' }],
          ['event:state', { instances: { list: kotipelto ? [{ ...kotipelto, version: '26.2' }] : [] } }],
          ['event:download', { jobId: 'j', instanceId: 'kotipelto', phase: 'done' }],
        ],
      },
    },
  ),
  'edit imported instance': dialog(
    'instance',
    [INSTANCE, 'Edit this instance…'],
    { 'instances:files': { ...REPLIES['instances:files'], elsewhere: { folder: '/shared', worlds: 4 } } },
    {
      state: WITH_IMPORTED,
      events: [['event:download', { jobId: 'install_1', instanceId: 'kotipelto', phase: 'natives' }]],
      press: '.manager__look .row, .manager__note, .manager > .row',
    },
  ),
  'new instance': dialog(
    'new-instance',
    [INSTANCE, 'New instance…'],
    { 'instances:leftover': { folder: '/games/kettu-7', worlds: 2, version: '1.20.4' } },
    {
      stories: {
        'Everything is filled in': ['Name ← Talvi…', 'Note ← For guests…', 'Create'],
        'What the first name takes over is only known after the second one': [
          { 'instances:leftover': late({ folder: '/games/talvi', worlds: 9, version: '26.2' }) },
          'Name ← Talvi…',
          { 'instances:leftover': { folder: '/games/kesa', worlds: 1, version: '1.20.4' } },
          'Name ← Kesä…',
          5000,
        ],
      },
    },
  ),
  'new instance without a list': dialog('new-instance', [INSTANCE, 'New instance…'], {
    'versions:manifest': refused('No connection'),
  }),
  'game version': dialog(
    'versions',
    ['Change version'],
    {
      'versions:installed': { games: ['1.20.4'], ready: false },
      'versions:install': { summary: { files: 918, failed: [] } },
    },
    {
      stories: {
        'This instance plays': [runs('kotipelto'), 'Use this version'],
        'Another instance plays': [runs('redstone'), 'Use this version'],
        'The player cancels too late': [{ 'versions:pick': late({}) }, 'Use this version', 'Cancel', 5000],
        'The first list comes after a newer one': [
          '<Escape>',
          { 'versions:manifest': late({ versions: [], latest: {}, fetchedAt: NOW - MINUTE }) },
          'Change version',
          { 'versions:manifest': REPLIES['versions:manifest'] },
          'Refresh the list',
          5000,
        ],
      },
    },
  ),
  'switch account': dialog('accounts', [ACCOUNT, 'Manage accounts…']),
  'sign in': dialog(
    'sign-in',
    [ACCOUNT, 'Manage accounts…', 'Add an account…'],
    {
      'accounts:beginLogin': refused('Microsoft can’t be reached.'),
      'accounts:addSession': { account: family[0] },
    },
    { stories: { 'Somebody else wants to play': ['Or paste a game session ← eyJ', 'Play as Veikko77'] } },
  ),
  'sign in with a code': dialog(
    'sign-in',
    [ACCOUNT, 'Manage accounts…', 'Add an account…', 'Sign in with Microsoft'],
    {
      'accounts:beginLogin': {
        configured: true,
        flowId: 'f',
        mode: 'device',
        userCode: 'AB12',
        expiresAt: NOW + 15 * MINUTE,
      },
      'accounts:addSession': refused('This session ran out 3 hours ago.'),
    },
    {
      stories: {
        'It fails, and then works': [
          ['event:loginFlow', { flowId: 'f', status: 'exchanging' }],
          ['event:loginFlow', { flowId: 'f', status: 'error', error: 'The account has no game.' }],
          'Sign in with Microsoft',
          ['event:loginFlow', { flowId: 'f', status: 'done', account: family[0] }],
        ],
        'The player closes the dialog and finishes on the phone': [
          '<Escape>',
          ['event:loginFlow', { flowId: 'f', status: 'done', account: family[0] }],
        ],
      },
    },
  ),
  'sign in in a window': dialog(
    'sign-in',
    [ACCOUNT, 'Manage accounts…', 'Add an account…', 'Sign in with Microsoft'],
    { 'accounts:beginLogin': { configured: true, flowId: 'w', mode: 'window' } },
    { press: '.signin > .row' },
  ),
  'sign in without a set-up': dialog('sign-in', [ACCOUNT, 'Manage accounts…', 'Add an account…'], {
    'accounts:beginLogin': { configured: false, flowId: 'f', mode: 'window' },
  }),
  skin: dialog('skin', ['Change skin…'], {}, { page: 'profile', state: WITH_SKINS }),
  'discord without a link': discord(
    { configured: true, linked: null, pending: null },
    { 'discord:link': refused('The page doesn’t open.') },
  ),
  'discord without an answer': dialog('discord', ['Discord, Not linked'], {
    'discord:status': refused('No answer'),
  }),
  'discord not set up': discord({ configured: false, linked: null, pending: null }),
  'discord waits': discord(
    waiting(true),
    {},
    {
      'The player says yes': [
        { 'discord:status': late(waiting(true)) },
        ['event:discord', { type: 'link', status: 'started' }],
        { 'discord:status': LINKED },
        ['event:discord', { type: 'link', status: 'linked' }],
        5000,
      ],
    },
  ),
  'discord waits for another device': discord(waiting(false)),
  'discord linked': discord(
    LINKED,
    { 'discord:refresh': { ok: true, granted: ['Miner'], status: waiting(true) } },
    {
      'Discord refuses': [
        {
          'discord:refresh': { ok: false, detail: 'You’ve left the server.' },
          'discord:unlink': refused('Discord is busy.'),
        },
        'Sync roles',
        'Unlink',
      ],
    },
  ),
  about: dialog('about', ['Go to Home', 'About PeltoLauncher'], {
    'updater:check': { status: 'current' },
    'diag:report': { file: '/data/report.txt' },
  }),
  'crash report': dialog(
    'crash-report',
    ['What to try'],
    {
      'mods:setEnabled': { changed: true },
      'mods:setEnabled moss-4.jar': { changed: false },
      'loader:install': { result: { loaderVersion: '0.18.4' } },
      'versions:verify redstone': {
        version: '1.20.4',
        checked: 917,
        healthy: false,
        profile: true,
        corrupt: { count: 1, sample: { items: [DAMAGE] } },
        missing: { count: 0, sample: { items: [] } },
        natives: { missing: 0, items: [] },
      },
      'versions:install': { summary: { failed: [{ error: 'The server is down.' }] } },
    },
    { events: [CRASHED] },
  ),
  // There can only be one search for a broken mod.
  'crash report during a search': dialog(
    'crash-report',
    ['What to try'],
    {},
    {
      events: [CRASHED, ['event:modBisect', { run: { instanceId: 'kotipelto', active: true } }]],
      press: '.nobody',
    },
  ),
}

// Every scene becomes a test of its own, so one that fails doesn't keep the others from running.
// The tests share the stage.
for (const [name, scene] of Object.entries(scenes)) {
  // Spaces become hyphens: the scene called edit imported instance is played as
  // app/ui/dialogs/edit-imported-instance. Renaming a scene therefore changes this path too, and
  // two names that differ only in a space and a hyphen would share one.
  test(`a dialog shows and does the right things: ${name}`, () =>
    stage.plays(`app/ui/dialogs/${name.replaceAll(' ', '-')}`, scene))
}
