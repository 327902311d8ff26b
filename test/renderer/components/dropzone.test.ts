/*
 * Drops files on the launcher's page and checks the messages, dialogs and requests that follow.
 * drop() prepares the reply to the install request, opens the files through a newly mounted
 * dropzone, and collects the toasts before it clears them. Dialogs stay open when it returns, so a
 * test can read them and click their buttons. The page and the log of requests come from
 * dialog-page.js and are shared by all tests here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ModInstallReply } from '#app/shared/records/mods.js'
import type { Partly } from '../../partly.js'
import { answer, INSTANCE, page, sent, sleep, texts } from '../app/ui/dialog-page.js'

/**
 * A reply in which nothing happened. The cases spread it and fill in just the lists they are
 * about.
 */
const NOTHING: Partly<ModInstallReply> = {
  instanceId: 'own',
  installed: [],
  failed: [],
  flagged: [],
  mods: [],
  blocked: 0,
  others: { switchedOff: [], stillOn: [] },
}

/** Drops files of these names, and returns the messages that follow. */
async function drop(names: readonly string[], reply: Partly<ModInstallReply> | string): Promise<string[]> {
  // A text in place of a reply stands for a failed request: “The disk is full.” ends up in the
  // message as the reason.
  await answer({ 'mods:install': reply })
  await page.run(async names => {
    const { mount } = await import('#app/renderer/js/components/dropzone.js')
    const { context } = await import('#app/renderer/js/app/ui/current.js')
    const { store } = await import('#app/renderer/js/app/state.js')
    // A File made by a script has no place on the disk, so its path is made up from its name:
    // a.jar becomes /downloads/a.jar.
    const getPathForFile = ({ name }: File) => `/downloads/${name}`
    const { openFiles, destroy } = mount({ ...context(), store, getPathForFile })
    // This isn't awaited, so drop() can go on to read the messages while a dialog is still waiting
    // for the player. The dropzone is removed once openFiles() has settled, even if it failed.
    void openFiles(names.map(name => new File([], name))).finally(destroy)
  }, names)
  await sleep(250)
  const messages = await texts('.toast__body')
  // They may cover buttons.
  await page.run(async () => (await import('#app/renderer/js/core/toast.js')).clear())
  // The next drop would otherwise find these messages among its own.
  await page.until('#toasts:empty')
  return messages
}

test('the player learns which of the dropped files are mods now, and why the others aren’t', async () => {
  const failed = [{ source: 'b <b>.zip', reason: 'It’s empty.' }]
  // In the last case notes.txt is the one ignored file, and the count of 2 comes from the length
  // of the installed list, whose entries may be empty. The name with <b> has to appear as it is,
  // not as bold text.
  const cases: [string[], Partly<ModInstallReply> | string, string][] = [
    [['notes.txt'], NOTHING, 'These aren’t modsDrop .jar files, or a .zip full of them.'],
    [['a.jar'], NOTHING, 'Nothing newThis instance has these mods already.'],
    [['b.zip'], { ...NOTHING, failed }, 'Nothing was installedb <b>.zip: It’s empty.'],
    [['a.jar'], 'The disk is full.', 'Nothing was installedThe disk is full.'],
    [['a.jar'], { ...NOTHING, installed: [{}] }, '1 mod installedReady for the next game.Show mods'],
    [
      ['a.jar', 'b.zip', 'c.jar.disabled', 'notes.txt'],
      { ...NOTHING, installed: [{}, {}], failed, blocked: 1 },
      '2 mods installed1 other file ignored · b <b>.zip: It’s empty. · 1 kept switched offShow mods',
    ],
  ]
  for (const [names, reply, message] of cases) assert.deepEqual(await drop(names, reply), [message])
  // The last drop had four names, but the text file is left out before the request is sent. A mod
  // that is switched off, with .disabled at its end, still counts as a mod.
  assert.deepEqual((await sent('mods:install')).at(-1), [
    { paths: ['/downloads/a.jar', '/downloads/b.zip', '/downloads/c.jar.disabled'] },
  ])
})

test('a cheat that was dropped is named, and can be removed from all instances that have it', async () => {
  await page.run(
    async list => {
      const { store } = await import('#app/renderer/js/app/state.js')
      const { partly } = await import('../../partly.js')
      store.patch(partly({ instances: { list } }))
    },
    [
      { ...INSTANCE, sharesWith: ['second'] },
      { ...INSTANCE, id: 'second', name: 'Second' },
    ],
  )
  // The dialog shows the label and the signal below, but not this evidence.
  const flag = { label: 'Wurst', evidence: 'wurst' }
  const name = 'wurst <b>.jar'
  const reply = {
    ...NOTHING,
    installed: [{ name }],
    flagged: [{ instanceId: 'own', name, flag, signal: 'net/wurst', blocked: true }],
  }
  await drop([name], reply)
  assert.deepEqual(await texts('.modal h2'), ['This mod was flagged'])
  assert.deepEqual(await texts('.setting'), [`${name}Wurst · found by “net/wurst”Switched offRemove…`])
  // The visible text is just “Remove…”, so the button is found by a name that includes the file.
  await page.clickButton(`Remove ${name}`)
  await sleep(60)
  assert.match((await texts('.modal__body')).at(-1) ?? '', /^It’s removed from “Kotipelto”, “Second”\./)
  // The confirmation is a second dialog on top of the first, hence the last child.
  await page.clickButton('Remove', '.modal:last-child')
  await sleep(250)
  // One request for the instance that got the file is enough, although the confirmation names both
  // instances that share it.
  assert.deepEqual(await sent('mods:delete'), [[name, 'own']])
  // “Open mods” needs a page to go to, so an empty one is registered under that name.
  await page.run(async () => {
    const { register } = await import('#app/renderer/js/app/router.js')
    const { partly } = await import('../../partly.js')
    register(partly({ id: 'mods', mount: () => ({}) }))
  })
  // Closes the first dialog without a change of pages, which is checked after the next drop has
  // opened another one.
  await page.clickButton('Done')
  await drop([name], reply)
  const openPages = () =>
    page.run(() =>
      Array.from(
        document.querySelectorAll<HTMLElement>('.page:not([data-state="exiting"])'),
        ({ dataset }) => dataset.page,
      ),
    )
  assert.deepEqual(await openPages(), ['home'], '“Done” leaves the player where they are')
  await page.clickButton('Open mods')
  await page.until('.page[data-page="mods"]')
})

test('the player learns which other versions of dropped mods are off, and decides about the rest', async () => {
  const moss = { id: 'moss-3.jar', displayName: 'Moss <b>', version: '3', isMissed: true }
  const lamps = { id: 'lamps-1.jar.disabled', displayName: 'Lamps', version: '1', isMissed: false }
  const reply = {
    ...NOTHING,
    installed: [{ name: 'moss-4.jar' }, { name: 'lamps-2.jar' }],
    others: { switchedOff: [lamps], stillOn: [moss] },
  }
  // “Keep both” must send nothing, while the other choice switches off the old file in the
  // instance that got the new one.
  for (const [choice, switched] of [
    ['Keep both', []],
    ['Switch off Moss <b> 3', [['moss-3.jar', false, 'own']]],
  ] as const) {
    const [message] = await drop(['moss-4.jar', 'lamps-2.jar'], reply)
    assert.match(message ?? '', /Lamps 1 can’t run/)
    // There is one dialog, so the text of the list is the text of its body.
    assert.match(String(await texts('.modal__body')), /^Moss <b> 3 is still on.*your worlds lose/)
    await page.clickButton(choice)
    await sleep(250)
    assert.deepEqual(await sent('mods:setEnabled'), switched)
  }
})
