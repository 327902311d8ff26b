/*
 * Starts one launcher on a prepared data folder and drives it through its requests, checking the
 * replies, the events pushed to the page, the files on disk and what is handed to the system. All
 * tests share that launcher and its folder, so they have to run in this order: settings changed by
 * one test are still in place for the next, and some assertions rely on that. Events arrive on
 * their own time, which is why many checks poll, or count the events beforehand and look only at
 * later ones.
 */
import assert from 'node:assert/strict'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { after, before, test } from 'node:test'
import { INVOKE, type RequestChannel } from '#app/shared/channels.js'
import { type Launcher, startLauncher } from '../../launcher.js'
import { removeOnceClosed } from '../../remove.js'
import { until } from '../../until.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-core-'))
const opened = join(folder, 'opened')
let launcher: Launcher

// Everything has to be on disk before the launcher starts, because the first tests check how it
// reacts to what it finds then.
before(async () => {
  // Takes the place of the program with which the system opens addresses and folders.
  const bin = join(folder, 'bin')
  mkdirSync(bin)
  // Puts each argument on a line of its own, so a test can tell one whole argument from several
  // pieces.
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$@" >> '${opened}'\n`)
  // A newly written file isn't executable, and the system would pass over it when searching PATH.
  chmodSync(join(bin, 'xdg-open'), 0o755)

  // An earlier start was killed while it deleted the files of one instance, and has damaged a file.
  const dataDir = join(folder, 'data')
  const config = join(folder, 'config')
  for (const path of [join(dataDir, 'instances', 'old.removed-1798700000000'), config])
    mkdirSync(path, { recursive: true })
  // Only the second instance has its own memory limit. The messages about running out of memory
  // depend on that: one leads to the general Java settings, the other to the instance.
  const list = [
    { id: 'own', name: 'Own' },
    { id: 'old', name: 'Old', memory: 4096 },
  ]
  writeFileSync(join(dataDir, 'instances.json'), JSON.stringify({ list, selected: 'own' }))
  // Isn't valid JSON, which brings up the message about the damaged list of servers.
  writeFileSync(join(dataDir, 'servers.json'), 'damaged')
  // A plain file stands where the autostart folder would be, so nothing can be created inside it
  // and switching on the start with the computer has to fail.
  writeFileSync(join(config, 'autostart'), 'no folder')
  launcher = await startLauncher({
    dataDir,
    env: {
      PATH: `${bin}${delimiter}${process.env.PATH}`,
      XDG_CONFIG_HOME: config,
      PELTO_FAILED_VERSION: '9.8.7',
    },
  })
})
after(async () => {
  // The launcher has to end first, or it could still be writing to the folder while that is
  // deleted.
  await launcher.stop()
  await removeOnceClosed(folder)
})

/**
 * Looks up the launcher at the time of the call, since the variable is still unset when this line
 * runs.
 */
const ask: Launcher['ask'] = (channel, ...args) => launcher.ask(channel, ...args)

/**
 * Polls for up to 500 × 20 ms = 10 seconds, because another process writes the file. It searches
 * everything opened so far, so the text must not have occurred in an earlier test. Running out of
 * time gives false, and the caller has to assert the result.
 */
async function openedBySystem(text: string): Promise<boolean> {
  for (let tries = 0; tries < 500; tries++) {
    if (existsSync(opened) && readFileSync(opened, 'utf8').includes(text)) return true
    await new Promise(resolve => setTimeout(resolve, 20))
  }
  return false
}

/**
 * All messages since the start, oldest included, each as one line of title and text for the
 * patterns below.
 */
const toasts = () => launcher.told('event:toast').map(({ title, message }) => `${title}: ${message}`)

test('the first page says what went wrong before it opened', async () => {
  // One pattern for each thing prepared above: the damaged list of servers, the half-deleted
  // instance and the version that failed to start.
  for (const expected of [
    /^Some of your data was damaged: Your list of servers .* The old files are still/,
    /^Old is back: .*delete it again/,
    /^PeltoLauncher 9\.8\.7 didn’t start: The previous version is back/,
  ])
    await until(() => toasts().some(toast => expected.test(toast)))
})

test('the player reads it if the launcher can’t start with the computer', async () => {
  await ask('settings:patch', { general: { launchOnStartup: true } })
  await until(() => toasts().some(toast => /can’t start with the computer: .*autostart/.test(toast)))
  // Switched off again so that later tests don't carry on with a setting that can't take effect.
  await ask('settings:patch', { general: { launchOnStartup: false } })
})

test('messages say what has happened, and their buttons lead to where it can be changed', async () => {
  const flag = { label: 'Wurst' }
  const run = { instanceId: 'old', note: 'It’s Ghosts.', culprit: { label: 'Ghosts' } }
  const mod = { name: 'w.jar', flag }
  const user = { username: 'anna' }
  // A message that may come while nobody looks stays until the player has closed it.
  const cases: [name: string, event: object, said: RegExp, leadsTo?: string][] = [
    [
      'showCrash',
      { instanceId: 'old', captureFile: 'out.log' },
      /^The game has crashed: Old closed unexpectedly/,
      'stays crash:analyse old out.log',
    ],
    ['showFailedStart', { instanceId: 'old', error: 'No room.' }, /^Old didn’t start: No room\./, 'stays'],
    [
      'warnOfFlag',
      ['', { ...mod, blocked: true }],
      /^Wurst stays switched off: w\.jar isn’t allowed/,
      'stays flagged-mod',
    ],
    [
      'warnOfFlag',
      ['', { ...mod, blocked: false }],
      /^Wurst was recognised: .*ask before/,
      'stays flagged-mod',
    ],
    [
      'showReplacedApi',
      { instanceId: 'old', gameVersion: '26.2', old: 'api-1.jar', installed: 'api-2.jar' },
      /api-1\.jar isn’t known to be made for 26\.2, so Old now has api-2\.jar/,
      'stays',
    ],
    ['celebrate', { type: 'streak', streak: { current: 2 } }, /^2 days in a row/],
    ['celebrate', { type: 'badge', badge: { label: 'Rooted', blurb: 'A year.' } }, /^Rooted: A year\./],
    ['showDiscordLink', { type: 'link', status: 'linked', user }, /^Discord is linked: anna is linked/],
    ['showKill', { instanceId: 'own' }, /^Another program closed the game/, 'stays'],
    [
      'showKill',
      { instanceId: 'own', outOfMemory: true },
      /^Your system closed the game: .*ran out of memory.*under Settings › Java/,
      'stays open:settings java',
    ],
    [
      'showKill',
      { instanceId: 'old', outOfMemory: true },
      /maximum of this instance/,
      'stays open:instances old',
    ],
    [
      'showModChange',
      { type: 'flagged', instanceId: 'old', flag, name: 'w.jar.disabled', replaces: 'w.jar' },
      /^Wurst was switched off: w\.jar isn’t allowed .* mods folder of Old, as w\.jar\.disabled/,
      'stays open:mods old',
    ],
    ['showModChange', { type: 'changed', instanceId: 'old', count: 1 }, /^Mods folder changed: 1 mod in Old/],
    [
      'showModChange',
      { type: 'needed', instanceId: 'old', world: '“Home”', missing: 'Boats' },
      /^Don’t open “Home” yet: .* Boats\./,
      'stays',
    ],
    [
      'showModChange',
      { type: 'opened', instanceId: 'old', world: '“Home”', missing: 'Boats' },
      /^Leave “Home” now: .* Boats\. What they have added is lost/,
      'stays',
    ],
    [
      'showServerMods',
      { type: 'switched-off', reason: 'They broke.' },
      /^The server mods are off: They broke/,
      'stays open:settings launcher',
    ],
    ['showReplacedJava', { reason: 'Too old.' }, /Too old/, 'open:settings java'],
    [
      'showSearchResult',
      { type: 'ended', outcome: 'culprit', run },
      /^Found: Ghosts: It’s Ghosts/,
      'stays open:mods old',
    ],
    [
      'showSearchResult',
      { type: 'ended', outcome: 'not-mods', run },
      /^The search .* has ended: It’s Ghosts/,
      'open:logs',
    ],
    ['showDiscordLink', { type: 'link', status: 'expired' }, /not confirmed in time/],
    ['showDiscordLink', { type: 'link', status: 'declined' }, /Nothing was linked/],
    ['showDiscordLink', { type: 'roles', ok: false, reason: 'not-a-member' }, /Join the Discord server/],
    [
      'warnOfOldSignIn',
      { id: 'a', name: 'Anna', error: 'Refused.' },
      /^Anna’s sign-in couldn’t be renewed: Refused\. The game starts all the same/,
      'stays open:profile',
    ],
  ]
  // The import and the call happen inside the launcher, so the name and the event are passed along
  // as arguments.
  const show = (name: string, event: object) =>
    launcher.run(
      async ({ application }, [name, event]) => {
        const toasts = await import(`${application.applicationFolder()}/dist/program/main-page-toasts.js`)
        // Flattening turns a plain object into a single argument and a list into several: for
        // warnOfFlag, the empty text comes first and the mod second.
        toasts[name](...[event].flat())
      },
      [name, event] as const,
    )
  for (const [name, event, said, leadsTo] of cases) {
    // Several rows concern the same instance, so only messages that come after this point may
    // count.
    const before = launcher.told('event:toast').length
    await show(name, event)
    const { actions = [], sticky } = await until(() =>
      launcher
        .told('event:toast')
        .slice(before)
        .find(({ title, message }) => said.test(`${title}: ${message}`)),
    )
    // Copes with a single action, a list of them or none at all. Without any, the empty object
    // lets the names below be undefined instead of throwing.
    const [{ id, instance, payload, file } = Object()] = [actions].flat()
    // Joined with spaces after the missing parts are dropped. A sticky message whose button opens
    // the Java settings becomes "stays open:settings java", and one about a crash ends with the
    // instance and its log file.
    const offered = [sticky && 'stays', id, instance?.id, payload?.section, file]
    assert.equal(offered.filter(Boolean).join(' '), leadsTo ?? '', name)
  }
  // Awaited before the badge is shown, so the setting is already off by then.
  await ask('settings:patch', { notifications: { badgeUnlocks: false } })
  await show('celebrate', { type: 'badge', badge: { label: 'Unwanted' } })
  assert.doesNotMatch(toasts().join(), /Unwanted/)
})

test('the page gets the facts about the launcher and the list of requests', async () => {
  const info = await ask('app:info')
  assert.equal(info.name, 'PeltoLauncher')
  assert.equal(info.dataDir, launcher.dataDir)
  assert.match(info.engineVersion, /^\d+\./)
  const catalog = await ask('app:channels')
  // Compares the order as well, so the catalogue has to list the requests just as INVOKE does.
  assert.deepEqual(catalog.invoke, Object.keys(INVOKE))
  assert.deepEqual(catalog.specs['shell:command'], [
    { name: 'id', type: 'text', optional: false },
    { name: 'payload', type: 'record', optional: true },
  ])
})

/**
 * Other schemes, a script, a network share, something that reads like a command-line option, and
 * text that is no address at all.
 */
const refusedAddresses = [
  'file:///etc/passwd',
  'file://localhost/etc/passwd',
  'javascript:alert(1)',
  'smb://example.org/share',
  'ms-settings:display',
  '--version',
  'not an address',
]

for (const address of refusedAddresses) {
  test(`the address ${address} is not handed to the system`, async () => {
    const answer = await ask('app:openExternal', address)
    // A refusal is an ordinary answer with a reason, not a rejected request.
    assert(!answer.opened && answer.reason)
  })
}

test("a web address opens in the player's browser, written so that it can't be taken for a command", async () => {
  // The scheme and host come back in lower case and the space as %20, while the characters of
  // $(id) are allowed in a query and stay as they are.
  assert.deepEqual(await ask('app:openExternal', 'HTTPS://Example.org/a b?q=$(id)'), {
    opened: true,
    url: 'https://example.org/a%20b?q=$(id)',
  })
  // The line break shows that the address arrived as one argument up to its end, and that no shell
  // replaced $(id).
  assert(await openedBySystem('https://example.org/a%20b?q=$(id)\n'))
  // Links in texts from elsewhere lead there, too.
  for (const [script, address] of [
    [`location.href = 'https://example.org/here'`, 'https://example.org/here'],
    [`void open('https://example.org/new')`, 'https://example.org/new'],
  ] as const) {
    // Following a link in the same window and opening a new one both have to end up in the
    // browser.
    await launcher.evaluate(script)
    assert(await openedBySystem(address), address)
  }
})

test("only the launcher's own folders are opened", async () => {
  const data = launcher.dataDir
  // This folder lies beside the data folder, but its path starts with the same characters.
  // Comparing the beginnings of the paths alone would let it through.
  mkdirSync(`${data}-secret`)
  // Two of these start inside the data folder and climb out again with "..", so paths have to be
  // resolved before they are judged.
  const outside = [
    `${data}-secret`,
    '/',
    '/etc/passwd',
    `${data}/../data-secret`,
    `${data}/logs/../../data-secret`,
    '.',
    '',
  ]
  for (const target of outside) {
    await assert.rejects(ask('app:openPath', target), /belong|no folder/, target)
  }
  // A path inside the data folder that doesn't exist gets a message of its own, different from
  // that for a foreign folder.
  await assert.rejects(ask('app:openPath', join(data, 'nowhere')), /no longer there/)
  const games = join(folder, 'games')
  mkdirSync(games)
  // This folder is outside the data folder and may be opened only because an instance now keeps
  // its game there.
  await ask('instances:update', 'old', { gameDirOverride: games })
  for (const own of [join(data, 'logs'), games]) {
    assert.deepEqual(await ask('app:openPath', own), { opened: own })
    assert(await openedBySystem(own))
  }
})

test('a changed setting reaches the file of settings, the reply and every page', async () => {
  // The start page stays at this value, and the test about administrators relies on it.
  const { changed } = await ask('settings:patch', { general: { startPage: 'mods' } })
  assert.deepEqual(changed, ['general.startPage'])
  // Read without waiting: the push has to be there by the time the reply arrives.
  const pushed = launcher.events.findLast(({ name }) => name === 'event:state')
  assert.deepEqual(Object(pushed?.detail).settingsChanged, ['general.startPage'])
  const pushes = launcher.events.length
  assert.deepEqual((await ask('settings:patch', { general: { startPage: 'mods' } })).changed, [])
  assert.equal(launcher.events.length, pushes, 'nothing changed, so nobody is told')
})

test('what a request changes in passing reaches every page', async () => {
  // Each row holds a request and the parts of the state that have to be pushed because of it.
  const cases: [request: [RequestChannel, ...unknown[]], ...parts: string[]][] = [
    [['settings:patch', { performance: { lowMemoryMode: true } }], 'profile'],
    [['settings:resetSection', 'performance'], 'profile'],
    [['wallpaper:next'], 'wallpaper'],
    [['entitlements:refresh'], 'entitlements', 'sections'],
    [['telemetry:report', 'session'], 'telemetry'],
    [['updater:check'], 'updater'],
    [['stats:reset'], 'stats', 'badges'],
  ]
  for (const [request, ...parts] of cases) {
    const before = launcher.told('event:state').length
    await ask(...request)
    const told = () => launcher.told('event:state').slice(before)
    // The parts may come in separate pushes, so each is looked for in all of them.
    for (const part of parts) await until(() => told().some(state => part in state))
  }
})

test('only administrators can change their sections, whichever request is used', async () => {
  const advanced = async () => (await ask('settings:getAll')).settings.advanced
  const stored = await advanced()
  // Inverting the stored value makes sure that the protected section would really change. The
  // start page comes along as a change that would be allowed by itself.
  const other = { advanced: { ...stored, verboseIpc: !stored.verboseIpc }, general: { startPage: 'servers' } }

  await assert.rejects(ask('settings:patch', other), /administrator/)
  // The same setting written as a dotted path must not get round the check.
  await assert.rejects(ask('settings:patch', { 'advanced.verboseIpc': true }), /administrator/)
  await assert.rejects(ask('settings:resetSection', 'developer'), /no such section/)
  const { settings } = await ask('settings:getAll')
  assert.equal(settings.general.startPage, 'mods', 'if part of a change is refused, nothing is changed')

  // Unlike a patch, a replacement isn't refused. It goes through and leaves the protected section
  // as it was, and the import below does the same.
  await ask('settings:replace', other)
  assert.deepEqual(await advanced(), stored)
  const file = join(folder, 'settings.json')
  writeFileSync(file, JSON.stringify(other))
  launcher.answerDialogs({ openFile: file })
  assert.equal(Object(await ask('settings:import')).file, file)
  assert.deepEqual(await advanced(), stored)
})

test('a reset affects only what the settings page lists, and brings back neither the setup nor unwanted reports', async () => {
  await ask('app:completeWizard')
  // Three ways to reset, all of which have to keep the same values.
  for (const reset of [
    () => ask('settings:resetSection', 'general'),
    () => ask('settings:resetAll'),
    () => ask('shell:command', 'reset-settings'),
  ]) {
    // Repeated for each way, because the reset before has already put the start page back.
    await ask('settings:patch', { general: { startPage: 'servers' }, privacy: { crashReports: false } })
    await reset()
    const { general, privacy } = (await ask('settings:getAll')).settings
    // The start page returns to its default, while the finished setup and the declined crash
    // reports survive.
    assert.deepEqual(
      [general.startPage, general.wizardCompleted, privacy.crashReports],
      ['last', true, false],
    )
  }
})

test('settings can be moved in a file, and other files are refused', async () => {
  const file = join(folder, 'saved.json')
  await ask('settings:patch', { general: { startPage: 'instances' } })
  launcher.answerDialogs({ saveFile: file, openFile: file })
  assert.deepEqual(await ask('settings:export'), { saved: file })
  // Choosing a folder as the file to save has to fail with a clear message.
  launcher.answerDialogs({ saveFile: folder })
  await assert.rejects(ask('settings:export'), /is a folder/)
  launcher.answerDialogs({ openFile: file })
  // Puts the start page back to its default, so the import has something to restore.
  await ask('settings:resetAll')
  assert.deepEqual(await ask('settings:import'), { imported: 1, file, javaOptions: {}, wantsMore: false })

  // No JSON, a list instead of an object, an object without a known section, and a single value of
  // 524288 characters, which is 512 KiB before the rest of the file is counted.
  for (const content of [
    'no json',
    '[]',
    '{"other": 1}',
    `{"general": {"language": "${'x'.repeat(524288)}"}}`,
  ]) {
    writeFileSync(file, content)
    await assert.rejects(ask('settings:import'), { code: 'E_INTERNAL' }, content.slice(0, 20))
  }
  // No file is chosen, as if the player had closed the dialog. That is a normal answer and not an
  // error.
  launcher.answerDialogs({})
  assert.deepEqual(await ask('settings:import'), { cancelled: true })
  // The value from the good import is still there, so none of the refused files has changed it.
  assert.equal((await ask('settings:getAll')).settings.general.startPage, 'instances')
})

test('after importing settings from another computer, an existing instance is selected', async () => {
  const file = join(folder, 'elsewhere.json')
  // Names an instance that doesn't exist here. The list of instances and the list of mods must
  // still agree on the one selected.
  writeFileSync(file, '{"minecraft": {"instanceId": "elsewhere"}}')
  launcher.answerDialogs({ openFile: file })
  await ask('settings:import')
  const { selectedId } = await ask('instances:list')
  assert.equal((await ask('mods:list')).instanceId, selectedId)
})

test('clearing the cache frees its space and nothing else', async () => {
  const kept = ['assets', 'backups', 'branding', 'instances', 'libraries', 'runtimes', 'versions'].map(name =>
    join(launcher.dataDir, name, 'file'),
  )
  for (const file of kept) {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, 'x')
  }
  // Exactly 1000 bytes, the number that both the measured size and the cleared size have to
  // report.
  writeFileSync(join(launcher.dataDir, 'cache', 'picture.png'), 'x'.repeat(1000))
  assert.equal((await ask('diag:cacheSize')).cache, 1000)
  assert.deepEqual(await ask('shell:command', 'clear-cache'), { cleared: 1000, errors: [] })
  // The folder itself has to outlive its contents.
  assert.ok(existsSync(join(launcher.dataDir, 'cache')))
  // Comparing the missing files with an empty list makes a failure name them.
  assert.deepEqual(
    kept.filter(file => !existsSync(file)),
    [],
  )
})

test('the diagnostics report names what is missing and holds the latest log lines', async () => {
  await ask('diag:logWrite', 'warn', 'a-scope-of-more-than-thirty-two-characters', 'the page says hello')
  const { file, bytes } = await ask('diag:report')
  const text = readFileSync(file, 'utf8')
  // The length in characters matches the size in bytes only as long as the report is plain ASCII.
  assert.equal(text.length, bytes)
  // The \1 repeats the first number, so every question has to have been answered, however many
  // there are.
  assert.match(text, /^Answered: (\d+) of \1$/m)
  assert(!text.includes(launcher.dataDir), 'players post it, and their folders have their names')
  // The scope is cut to 32 characters with its prefix: "page:" takes 5 and leaves 27 for the name.
  assert.match(text, /\[page:a-scope-of-more-than-thirty\] the page says hello$/m)
})

test('the other buttons of the settings do what they say', async () => {
  const { launcherId } = await ask('app:info')
  await ask('shell:command', 'new-launcher-id')
  assert.notEqual((await ask('app:info')).launcherId, launcherId)
  await ask('shell:command', 'open-folder')
  // The line break tells the data folder itself from a folder inside it, such as the logs opened
  // earlier.
  assert(await openedBySystem(`${launcher.dataDir}\n`))
  // Off comes first, so both switches are on again when the test ends.
  for (const isOn of [false, true]) {
    assert.equal((await ask('brand:setEnabled', isOn)).mods.disabled, !isOn)
    assert.deepEqual(await ask('window:setAlwaysOnTop', isOn), { alwaysOnTop: isOn })
  }
})

test('an unknown command is refused with its name', async () => {
  // Commands are matched by exact case, and "constructor" is a name that plain objects inherit, so
  // a careless lookup would find something there.
  for (const id of ['Clear-Cache', 'constructor']) {
    await assert.rejects(ask('shell:command', id), ({ message }) => message.endsWith(`"${id}".`))
  }
})
