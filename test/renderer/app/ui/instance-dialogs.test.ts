/*
 * Drives the instance, version, play and file dialogs the way a player does, and checks both what
 * is on the screen and which requests leave the page. A test first decides the replies with
 * answer, then opens a dialog, clicks and types, and finally compares texts and sent. Where timing
 * matters, replies are held back and released by number, in the order in which the requests
 * arrived. The page is shared, but the hook in dialog-page.js resets the dialogs, the instances
 * and the record of requests before each test.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { InstanceView } from '#app/shared/records/instances.js'
import type { Partly } from '../../../partly.js'
import { answer, INSTANCE, open, page, release, sent, sleep, texts, type } from './dialog-page.js'

/**
 * A reply for versions:manifest in which the first argument counts as the latest release:
 * listing('26.2', '1.21.4') offers two versions, with 26.2 as the newest. The order given is the
 * order in the list.
 */
function listing(...releases: string[]) {
  const versions = releases.map(id => ({ id, type: 'release' }))
  return { versions, latest: { release: releases[0] }, cached: false, stale: false, fetchedAt: Date.now() }
}

test('a half-filled form isn’t lost after Escape in a list or a refused request', async () => {
  // The second reply is a plain string, so creating fails with that text as its message.
  await answer({ 'versions:manifest': listing('26.2', '1.21.4'), 'instances:create': 'The disk is full.' })
  await open('instanceCreator')
  await type('.modal input', 'Winter <b>world</b>')
  await page.point('.modal .select--trigger', 'click')
  assert.deepEqual(await texts('.menu__item'), ['26.2', '1.21.4'])
  // Escape has to close the menu alone. The form underneath must still be there with the typed
  // name, which the next two checks show.
  await page.press('Escape')
  assert.deepEqual(await texts('.menu'), [])
  assert.deepEqual(await texts('.modal input'), ['Winter <b>world</b>', ''])

  // The focus goes back to the name field, so that Enter sends the form instead of working the
  // control for the version.
  await page.run(() => document.querySelector<HTMLElement>('.modal input')?.focus())
  await page.press('Enter')
  await sleep(60)
  assert.deepEqual(await texts('.modal__error'), ['The disk is full.'])
  assert.deepEqual(await texts('.modal input'), ['Winter <b>world</b>', ''])

  await page.point('.modal .select--trigger', 'click')
  await page.clickButton('1.21.4')
  const instance = { ...INSTANCE, id: 'winter', name: 'Winter <b>world</b>' }
  // This replaces only the reply for creating. The list of versions stays as it was set at the
  // start.
  await answer({ 'instances:create': { instance, list: [INSTANCE, instance] } })
  await page.clickButton('Create')
  await sleep(100)
  assert.deepEqual(await texts('.modal'), [])
  assert.deepEqual(await texts('.toast__message'), ['Winter <b>world</b> was created.'])
  // The last request is compared because the refused attempt was recorded as well. It carries the
  // version chosen in the menu, not the newest one.
  assert.deepEqual((await sent('instances:create')).at(-1), [
    { name: 'Winter <b>world</b>', version: '1.21.4', note: '' },
  ])
  // The store and the router live in the page, so they are read there. The new instance must be
  // selected and the page with the instances shown.
  const after = await page.run(async () => {
    const { store } = await import('#app/renderer/js/app/state.js')
    const { currentId } = await import('#app/renderer/js/app/router.js')
    return [store.state.instances.selectedId, currentId()]
  })
  assert.deepEqual(after, ['winter', 'instances'])
})

test('a new instance can be named while the list of versions is still loading', async () => {
  await answer({ 'versions:manifest': listing('26.2') }, ['versions:manifest'])
  await open('instanceCreator')
  // Opening again while the list is still loading must not put a second dialog on top of the
  // first.
  await open('instanceCreator')
  await sleep(600)
  assert.equal((await texts('.modal')).length, 1)
  await type('.modal input', 'Lumi')
  // Measured before and after the list arrives: the dialog must not change its height under the
  // player's hands.
  const height = () => page.run(() => document.querySelector<HTMLElement>('.modal')?.offsetHeight)
  const before = await height()
  // The list arrives after the name was typed. It may fill in the version but must leave the name
  // alone.
  await release(0)
  assert.deepEqual(await texts('.select__value'), ['26.2'])
  assert.deepEqual(await texts('.modal input'), ['Lumi', ''])
  assert.equal(await height(), before)
})

test('nobody takes over old worlds before reading that they are there', async () => {
  const old = { folder: '/launcher/instances/lumi', worlds: 2, version: '1.21.4' }
  await answer({ 'versions:manifest': listing('26.2', '1.21.4'), 'instances:leftover': old })
  await open('instanceCreator')
  // From here on, lookups of old worlds wait. The list of versions was answered when the dialog
  // opened.
  await answer({}, ['instances:leftover'])
  await type('.modal input', 'Lumi')
  // Enter comes while it isn't known yet whether the name has old worlds. The form has to wait for
  // that and then show the message instead of creating anything.
  await page.press('Enter')
  await release(0)
  await release(1)
  assert.match(String(await texts('.modal__error')), /removed instance of this name/)
  assert.deepEqual(await sent('instances:create'), [])
  // Now the message has been on the screen, so the second Enter counts as consent. Lookups are
  // still held, so this works only if the form doesn't wait for another one. The version is
  // 1.21.4, taken from the old worlds, although 26.2 is the newest.
  await page.press('Enter')
  await sleep(60)
  assert.deepEqual(await sent('instances:create'), [[{ name: 'Lumi', version: '1.21.4', note: '' }]])
})

test('a new instance gets the version of the worlds that it takes over, unless the player has chosen another', async () => {
  const found = (version: string) => ({ 'instances:leftover': { folder: '/old', worlds: 1, version } })
  // The list of versions is held, so the first name is looked up before the dialog knows any
  // version.
  await answer({ 'versions:manifest': listing('26.2', '1.21.4', '1.20') }, ['versions:manifest'])
  await open('instanceCreator')
  await sleep(600)
  // Sets what the lookup finds, types the name, gives the dialog time to react and returns the
  // version that it then shows. The call of answer also ends the holding of new requests, but the
  // list that is already waiting stays held until it is released.
  const versionFor = async (name: string, played: string) => {
    await answer(found(played))
    await type('.modal input', name)
    await sleep(60)
    return (await texts('.modal .select__value')).join()
  }
  assert.equal(await versionFor('Lumi', '1.20'), '1.20')
  // The late list must not put its newest version, 26.2, in place of the 1.20 that came from the
  // worlds.
  await release(0)
  assert.deepEqual(await texts('.modal .select__value'), ['1.20'], 'the list of versions came later')
  // The 1.20 came from the worlds of the first name and wasn't chosen by the player, so another
  // name brings the field back to the newest version, 26.2.
  assert.equal(await versionFor('Lumi 2', ''), '26.2')
  await versionFor('Lumi', '1.20')
  await page.point('.modal .select--trigger', 'click')
  // From now on the version is the player's own choice, made while the field showed 1.20.
  await page.clickButton('1.21.4')
  // The same kind of name that led back to 26.2 above now leaves 1.21.4 in place.
  assert.equal(await versionFor('Talvi', ''), '1.21.4')
})

test('a new instance gets the version of the worlds that it shares, and the player reads that there is no way back', async () => {
  // Two instances without folders of their own: the one played last has 1.21.4, and the one played
  // before it has 26.2.
  await page.run(
    async list => {
      const { store } = await import('#app/renderer/js/app/state.js')
      const { partly } = await import('../../../partly.js')
      store.patch(partly({ instances: { list }, settings: { minecraft: { useInstanceGameDir: false } } }))
    },
    [
      { ...INSTANCE, version: '26.2', lastPlayed: 1 },
      { ...INSTANCE, id: 'second', version: '1.21.4', lastPlayed: 2 },
    ],
  )
  await answer({ 'versions:manifest': listing('26.2', '1.21.4') })
  await open('instanceCreator')
  const chosen = () => texts('.modal .select__value')
  // The version follows the instance with the higher lastPlayed, 2 against 1, even though 26.2 is
  // newer and comes first in both lists.
  assert.deepEqual(await chosen(), ['1.21.4'])
  assert.match(String(await texts('.modal__body')), /newer version can’t go back/)
  await page.point('.modal .select--trigger', 'click')
  await page.clickButton('26.2')
  // Typing a name looks for old worlds, and that must not undo the choice of 26.2.
  await type('.modal input', 'New things')
  await sleep(60)
  assert.deepEqual(await chosen(), ['26.2'])
})

test('a late reply never replaces a newer list of versions, or disturbs the player', async () => {
  await answer({ 'versions:manifest': listing('1.21.4', '1.20') }, ['versions:manifest'])
  await open('versionPicker')
  // The request made on opening keeps the older list, since its reply was picked when it arrived.
  // The refresh below gets this one and waits as number 1.
  await answer({ 'versions:manifest': listing('26.2', '1.21.4', '1.20') }, ['versions:manifest'])
  await page.clickButton('Refresh the list')
  // The newer request is answered first, which leaves the older one to arrive late.
  await release(1)
  assert.deepEqual(await texts('.version-row > :first-child'), ['26.2', '1.21.4', '1.20'])

  // Leaves 1.21.4 and 1.20, because 26.2 doesn't contain this text. The second row is therefore
  // 1.20.
  await type('.modal input', '1.')
  await page.run(() => document.querySelectorAll<HTMLElement>('.version-row')[1]?.click())
  // The row is looked up again, so this also works if the click has drawn the list anew.
  await page.run(() => document.querySelectorAll<HTMLElement>('.version-row')[1]?.focus())
  // The outdated list arrives now. The search, the choice and the focus must all survive it.
  await release(0)
  assert.deepEqual(await texts('.version-row > :first-child'), ['1.21.4', '1.20'])
  assert.deepEqual(await texts('.version-row[aria-pressed="true"] > :first-child'), ['1.20'])
  assert.match(await page.run(() => document.activeElement?.textContent ?? ''), /^1\.20/)
})

test('only a click on a version chooses it, whatever was searched for', async () => {
  await answer({ 'versions:manifest': listing('1.21.4', '1.16.5', '1.16.4') })
  await open('versionPicker')
  // The search hides 1.21.4, the version that the instance has, so nothing that the player can see
  // is chosen.
  await type('.modal input', '1.16')
  await page.clickButton('Use this version')
  await sleep(60)
  // The button must not fall back to the hidden version or to the first match.
  assert.deepEqual(await texts('.modal__error'), ['Choose a version from the list first.'])
  assert.deepEqual(await sent('versions:pick'), [])
  const chosen = () => texts('.version-row[aria-pressed="true"] > :first-child')
  // This text fits one version exactly. After the search is emptied, the choice is 1.21.4 again,
  // which shows that an exact match isn't a choice either.
  await type('.modal input', '1.16.5')
  await type('.modal input', '')
  assert.deepEqual(await texts('.modal input'), [''])
  assert.deepEqual(await chosen(), ['1.21.4'], 'the version of the instance')
  await type('.modal input', '1.16')
  // The first Enter in the search field chooses nothing. Only the next one chooses 1.16.5, the
  // first of the two rows that are left.
  await page.press('Enter')
  assert.deepEqual(await chosen(), [])
  await page.press('Enter')
  assert.deepEqual(await chosen(), ['1.16.5'])
  await page.clickButton('Use this version')
  await sleep(60)
  assert.deepEqual(await sent('versions:pick'), [['1.16.5', INSTANCE.id]])
})

test('a snapshot that the instance uses is preselected and can be installed without a search', async () => {
  // The snapshot is put in front of the list while latest still names the release, so the dialog
  // can't find it by taking the newest release.
  const { versions, ...rest } = listing('1.21.4')
  const snapshot = { id: '25w02a', type: 'snapshot' }
  await answer({ 'versions:manifest': { ...rest, versions: [snapshot, ...versions] } })
  // The dialog is opened for a copy of the instance that has the snapshot, not for what the store
  // holds.
  await open('versionPicker', { instance: { ...INSTANCE, version: snapshot.id } })
  assert.deepEqual(await texts('.version-row[aria-pressed="true"] > :first-child'), ['25w02a'])
  await page.clickButton('Use this version')
  await sleep(60)
  assert.deepEqual(await sent('versions:pick'), [['25w02a', INSTANCE.id]])
})

test('if the list of versions can’t be loaded, the reason is shown, and one click tries again', async () => {
  // A held request that fails: the error is thrown when it is released, not when it is sent.
  await answer({ 'versions:manifest': 'The server has trouble at the moment.' }, ['versions:manifest'])
  await open('versionPicker')
  // A second request while the first still waits. It fails in the same way and has number 1.
  await page.clickButton('Refresh the list')
  await release(0)
  // The failure of the older request must not be shown while the newer one is still on its way.
  assert.deepEqual(await texts('.versions__status'), ['Loading the versions…'])
  await release(1)
  assert.deepEqual(await texts('.version-list'), ['The server has trouble at the moment.'])
  // The empty list ends the holding, so the next refresh is answered at once.
  await answer({ 'versions:manifest': listing('26.2', '1.21.4') }, [])
  await page.clickButton('Refresh the list')
  await sleep(60)
  assert.deepEqual(await texts('.version-row > :first-child'), ['26.2', '1.21.4'])
  // Both versions in the list are releases, so the two counts are equal. The time at the end
  // depends on the clock and isn't compared.
  assert.match((await texts('.versions__status'))[0] ?? '', /^2 versions·2 releases·updated/)
})

test('a version is installed for the instance that it was chosen for, unless the player has cancelled', async () => {
  const summary = { files: 918, failed: [] }
  // Nothing is installed yet, so choosing a version has to lead to a download.
  const replies = {
    'versions:manifest': listing('26.2'),
    'versions:installed': { installed: [], ready: false },
  }
  await answer({ ...replies, 'versions:install': { jobId: 'install_1', summary } })
  // This id differs from the selected instance, own, so a request that used the selection by
  // mistake would show up below.
  await open('versionPicker', { instance: { ...INSTANCE, id: 'other' } })
  await page.clickButton('26.2')
  await page.clickButton('Use this version')
  await sleep(100)
  assert.deepEqual(await sent('instances:select'), [], 'Play still starts the same instance')
  assert.deepEqual(await sent('versions:pick'), [['26.2', 'other']])
  assert.deepEqual(await sent('versions:install'), [[{ version: '26.2', instanceId: 'other' }]])
  // The first message appears when the download starts, the second with the number of files from
  // the summary.
  assert.deepEqual(await texts('.toast__message'), ['26.2 is on its way.', '26.2 is installed (918 files).'])

  // The other replies are kept. One failed entry is enough, since the message gives their number.
  await answer({ 'versions:install': { jobId: 'install_2', summary: { files: 918, failed: [{}] } } })
  await open('versionPicker')
  await page.clickButton('26.2')
  await page.clickButton('Use this version')
  await sleep(100)
  assert.match((await texts('.toast__message')).at(-1) ?? '', /^1 file couldn’t be downloaded/)

  // The system's error for a connection that has broken.
  await answer({ 'versions:install': 'aborted' })
  await open('versionPicker')
  await page.clickButton('26.2')
  await page.clickButton('Use this version')
  await sleep(100)
  assert.equal((await texts('.toast__message')).at(-1), 'aborted')

  // Only the question of what is installed is held now. Earlier requests weren't, so the numbers
  // start at 0 with this dialog.
  await answer({}, ['versions:installed'])
  await open('versionPicker')
  await page.clickButton('26.2')
  await page.clickButton('Use this version')
  await sleep(60)
  await page.press('Escape')
  // The second of the held questions is answered after Escape, when the version has been picked
  // but no download has started.
  await release(1)
  // The three downloads are those from above. The message has to admit that the instance was
  // changed already, because cancelling came after that.
  assert.equal((await sent('versions:install')).length, 3, 'cancelled while the files were looked for')
  assert.match((await texts('.toast__message')).at(-1) ?? '', /too late to cancel: Kotipelto has 26\.2 now/)
})

test('who cancels a download reads that the instance keeps its new version', async () => {
  // The download ends without an error but as cancelled, which needs another message than a
  // success or a failure.
  const summary = { cancelled: true }
  await answer({ 'versions:manifest': listing('26.2', '1.21.4'), 'versions:install': { summary } })
  // Chooses and installs a version and returns the newest message, or an empty text if there is
  // none.
  const install = async (version: string) => {
    await open('versionPicker')
    await page.clickButton(version)
    await page.clickButton('Use this version')
    await sleep(100)
    return (await texts('.toast__message')).at(-1) ?? ''
  }
  // The empty reply to versions:pick leaves the store unchanged, so the instance there still has
  // 1.21.4. A message about keeping 26.2 would be wrong, and the last one is still that the
  // download has begun.
  assert.match(await install('26.2'), /on its way/, 'the instance has another version again')
  // Here the cancelled version is the one that the instance has in the store, so the player is
  // told that it stays.
  assert.match(await install(INSTANCE.version), /^Kotipelto still has 1\.21\.4/)
})

test('two clicks on Play start the game once, and a reason is never shown as markup', async () => {
  const reason = 'No <img src=x> is chosen.'
  // An object with a code becomes an error with that code and message. It is held so that the
  // second click falls into the time of the first request.
  await answer({ 'play:launch': { code: 'E_VERSION', message: reason } }, ['play:launch'])
  await open('togglePlay')
  await open('togglePlay')
  assert.deepEqual(await sent('play:launch'), [[{ instanceId: 'own' }]])
  await release(0)
  // The texts are read as plain text. If the reason had been inserted as markup, the image tag
  // would be missing from it.
  assert.deepEqual(await texts('.modal__body'), [reason])

  await page.press('Escape')
  // With this code the reason appears as a message in the corner, not in a dialog as for
  // E_VERSION.
  await answer({ 'play:launch': { code: 'E_JAVA', message: 'Java 21 can’t be installed.' } })
  await open('togglePlay')
  assert.deepEqual(await texts('.modal'), [], 'another version would not help')
  assert.equal((await texts('.toast__message')).at(-1), 'Java 21 can’t be installed.')
  await answer({ 'play:launch': { demoIgnored: false } })
  await open('togglePlay')
  // One request for the double click, one for the Java error and one that succeeds. A failed start
  // must therefore leave Play usable.
  assert.equal((await sent('play:launch')).length, 3)
})

test('during a search for a broken mod, only a player who knows that plays without some mods', async () => {
  // Each start is refused in the same way, so the question comes back after every answer and both
  // of its buttons can be tried in one test.
  await answer({
    'play:launch': { code: 'E_SEARCH', message: 'Some are off.' },
    'mods:bisect': { run: { instanceId: 'own' } },
    'mods:bisectCancel': { run: null },
  })
  await open('togglePlay')
  await page.clickButton('Play this round')
  // The answered dialog may still be fading out, so this waits for one that isn't leaving before
  // the next click.
  await page.until('.modal:not([data-leaving])')
  await page.clickButton('End the search and play')
  await page.until('.modal:not([data-leaving])')
  await page.press('Escape')
  // Playing the round adds searchRound to the request. Ending the search leaves it out again,
  // because all mods are back by then.
  assert.deepEqual(await sent('play:launch'), [
    [{ instanceId: 'own' }],
    [{ instanceId: 'own', searchRound: true }],
    [{ instanceId: 'own' }],
  ])
  assert.equal((await sent('mods:bisectCancel')).length, 1)
})

test('a version that can damage worlds starts only if the player knows that', async () => {
  await answer({ 'play:launch': { code: 'E_WORLDS', message: 'Newer versions have saved “<b>”.' } })
  // The start already carries searchRound. It has to be kept in every repeated request below, or
  // the question about the search would return.
  await open('togglePlay', { searchRound: true })
  assert.match((await texts('.modal__body')).join(), /“<b>”/)
  await page.clickButton('Play all the same')
  await page.until('.modal:not([data-leaving])')
  // The tick box asks for the consent to be remembered. Without it, the first answer added
  // risksWorlds alone, and with it risksForGood is sent too.
  await page.point('.modal:not([data-leaving]) .check', 'click')
  await page.clickButton('Play all the same')
  await page.until('.modal:not([data-leaving])')
  await page.press('Escape')
  assert.deepEqual(await sent('play:launch'), [
    [{ instanceId: 'own', searchRound: true }],
    [{ instanceId: 'own', searchRound: true, risksWorlds: true }],
    [{ instanceId: 'own', searchRound: true, risksWorlds: true, risksForGood: true }],
  ])
})

test('saving an instance stores only what was changed; the rest still follows the settings', async () => {
  await answer({ 'instances:update': { instance: INSTANCE, list: [INSTANCE] } })
  // Opens the dialog, makes the change if there is one, saves, and returns the newest update. If
  // saving sends nothing, this is the update from before, so the cases where nothing may be saved
  // compare the number of requests instead.
  const saved = async (change?: () => Promise<void>, instance: Partly<InstanceView> = INSTANCE) => {
    await open('instanceManager', instance)
    await change?.()
    // Older messages may cover the button.
    await page.run(() => document.querySelector('#toasts')?.replaceChildren())
    await page.clickButton('Save')
    await sleep(300)
    return (await sent('instances:update')).at(-1)
  }
  // The id is sent as an argument of its own, and the version and the folder aren't part of what
  // this dialog saves. What remains is the expected content when nothing was changed, with null
  // for memory and resolution, so that both follow the settings.
  const { id, version, gameDir, ...patch } = INSTANCE
  assert.deepEqual(await saved(), ['own', patch])
  // Only the width is stored. The height isn't filled in with the usual value, so it still follows
  // the settings.
  assert.deepEqual(await saved(() => type('[aria-label="Width"]', '1600')), [
    'own',
    { ...patch, resolution: { width: 1600 } },
  ])
  assert.deepEqual(await saved(() => type('.modal [placeholder^="Optional"]', 'For guests')), [
    'own',
    { ...patch, note: 'For guests' },
  ])
  const usual = () => page.clickButton('Use the default')
  // An instance with 2048 of its own goes back to null, not to a copy of the present default.
  assert.deepEqual(await saved(usual, { ...INSTANCE, memory: 2048 }), ['own', patch])
  const before = (await sent('instances:update')).length
  await open('instanceManager', INSTANCE)
  await type('.modal input', 'Not sure')
  await page.press('Escape')
  // Long enough for a delayed save to show up in the count.
  await sleep(250)
  assert.equal((await sent('instances:update')).length, before, 'a closed dialog saves nothing')
  // One field that can't be read stops the whole save, and the dialog stays open with the reason.
  await saved(() => type('[aria-label="Height"]', 'tall'))
  assert.match((await texts('.modal__error'))[0] ?? '', /^The window size needs whole numbers/)
  assert.equal(
    (await sent('instances:update')).length,
    before,
    'a change that was left out isn’t reported as saved',
  )
})

test('the dialog that deletes an instance says what is deleted and what stays', async () => {
  // It shares its folder with the first instance, which the texts about shared files name as
  // Kotipelto.
  const second = { ...INSTANCE, id: 'second', name: 'Second', sharesWith: ['own'] }
  await page.run(
    async list => {
      const { store } = await import('#app/renderer/js/app/state.js')
      const { partly } = await import('../../../partly.js')
      store.patch(partly({ instances: { list } }))
    },
    [INSTANCE, second],
  )
  // The plain case: everything lies in the instance's own folder. The cases below change one or
  // two fields of it, so each expected text belongs to that difference.
  const inside = {
    folder: '/data/second',
    worlds: 2,
    worldNames: ['“Castle”', '“Valley”'],
    backups: 0,
    elsewhere: null,
    unread: null,
    returns: false,
  }
  const elsewhere = { folder: '/shared', worlds: 1 }
  // Each case has the reply about the files, the text while they are kept, and the text after the
  // switch is turned to deleting. A null as the third part means that there is nothing to delete,
  // so no switch may be offered.
  const cases = [
    [
      inside,
      /^This folder stays, with 2 worlds/,
      /^This folder is deleted with everything in it, including 2 worlds \(“Castle”, “Valley”\)\. You/,
    ],
    [{ ...inside, worlds: 0, backups: 1 }, /stays, with 1 backup in it/, /including 1 backup\./],
    [
      { ...inside, worlds: 0, unread: '/data/second/game/saves' },
      /stays, with everything in it\. There may also be worlds in .*saves, which can’t be read/,
      /deleted with everything in it\. You can’t.*There may also be worlds in .*saves/,
    ],
    [{ ...inside, worlds: 0 }, /stays, with everything in it\.$/, /in it\. No worlds were found there, but/],
    [{ ...inside, returns: true }, /“Second” takes it over/, /can’t get it back\.$/],
    [
      { ...inside, elsewhere },
      /\/shared stays, with 1 world in it\. It also belongs to “Kotipelto”/,
      /deleted.*\/shared stays/,
    ],
    [{ ...inside, folder: null, worlds: 0 }, /^It has no files\.$/, null],
  ] as const
  for (const [files, kept, deleted] of cases) {
    await answer({ 'instances:files': files })
    await open('instanceDelete', second)
    // Read anew at each call, because the switch changes the text.
    const note = async () => (await texts('.modal .note')).join()
    assert.match(await note(), kept)
    assert.equal((await texts('.modal .switch')).length, deleted ? 1 : 0)
    if (deleted) {
      await page.point('.modal .switch', 'click')
      assert.match(await note(), deleted)
    }
    await page.press('Escape')
    // Gives the closed dialog time to go, so that the next case doesn't find two notes.
    await sleep(250)
  }

  const reply = { list: [INSTANCE, second], instance: INSTANCE }
  await answer({ 'instances:files': inside, 'instances:remove': reply })
  // The switch starts at keeping the files, so without a click the second argument is false.
  for (const deleteFiles of [false, true]) {
    await open('instanceDelete', second)
    if (deleteFiles) await page.point('.modal .switch', 'click')
    await page.clickButton('Delete')
    await sleep(250)
    assert.deepEqual((await sent('instances:remove')).at(-1), [second.id, deleteFiles])
  }

  // The player agrees to deleting while the note speaks of 2 worlds. Then a third world appears
  // before the button is pressed.
  await open('instanceDelete', second)
  await page.point('.modal .switch', 'click')
  const before = (await sent('instances:remove')).length
  await answer({ 'instances:files': { ...inside, worlds: 3 }, 'instances:remove': reply })
  // This click has to look at the files again. As the number has changed, it shows the new text
  // and deletes nothing.
  await page.clickButton('Delete')
  await sleep(100)
  assert.match(
    (await texts('.modal .note')).join(),
    /^This folder is deleted with everything in it, including 3 worlds/,
  )
  assert.equal((await sent('instances:remove')).length, before, 'the player hasn’t agreed to the new world')
  // The same button works now, because the player has had the chance to read about all 3 worlds.
  await page.clickButton('Delete')
  await sleep(250)
  assert.equal((await sent('instances:remove')).length, before + 1)
})

test('files are repaired only if the player wants that, and only what helped is called a success', async () => {
  // The check finds one corrupt file and none missing. Its reply stays the same during the test,
  // so a second check after the repair still finds the damage.
  const damaged = { count: 1, sample: { items: [] } }
  const none = { count: 0, sample: { items: [] } }
  const found = { version: '1.21.4', checked: 9, healthy: false, profile: true, missing: none }
  await answer({
    'versions:verify': { ...found, corrupt: damaged, natives: { missing: 0, items: [] } },
    'versions:install': { summary: { files: 1, failed: [] } },
  })
  await open('checkFiles', INSTANCE)
  // Leaving the question with Escape is a no: nothing may be downloaded.
  await page.press('Escape')
  await sleep(250)
  assert.deepEqual(await sent('versions:install'), [])
  await open('checkFiles', INSTANCE)
  await page.clickButton('Repair')
  await sleep(100)
  assert.equal((await sent('versions:install')).length, 1)
  // The download itself reports no failed file. The message must rest on what is still damaged
  // afterwards, which is 1 file.
  assert.equal((await texts('.toast__message')).at(-1), '1 file couldn’t be repaired.')
})

test('closing the launcher during a game asks every time', async () => {
  // The second round shows that an earlier Escape isn't remembered as an answer.
  for (const _ of ['first', 'second']) {
    await page.run(async () => {
      const { offerClose } = await import('#app/renderer/js/app/ui/play.js')
      // Not awaited, so that the test can go on and answer the question.
      void offerClose()
    })
    await sleep(60)
    assert.deepEqual(await texts('.modal h2'), ['Close the launcher and the game?'])
    await page.press('Escape')
    await sleep(250)
  }
  // Escape means staying, so neither round may have asked the back end to quit.
  assert.deepEqual(await sent('app:quit'), [])
})
