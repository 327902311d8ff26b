/*
 * Tests the settings service on a real file in a temporary folder: what it repairs when it opens
 * stored values, how it patches, replaces and resets them, and what may pass in and out through an
 * exported file. The service has one state for all tests, so resetAll() runs before each of them.
 * The setup is a check of its own, because it opens a file with damaged values and compares the
 * result.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import os, { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import { after, before, beforeEach, describe, it, mock } from 'node:test'
import * as settings from '#app/main/services/settings.js'
import { logger } from '#app/main/util/logger.js'
import { API } from '#app/shared/constants.js'
import { SETTINGS_DEFAULTS, visibleSettingsSections } from '#app/shared/defaults.js'
import { removeOnceClosed } from '../../remove.js'
import { replace } from '../../replace.js'

describe('the settings', () => {
  let folder: string

  before(() => {
    folder = mkdtempSync(join(tmpdir(), 'pelto-settings-'))
    // This has to run before init(): reading must fail as long as no folder is open, instead of
    // returning defaults.
    assert.throws(() => settings.get('general.language'), /not open/)
    // Good values are mixed with bad ones. The missing appearance and the width of -3 fall back to
    // their defaults, while 6144 MB stays, although the computer below has only 3900.
    const stored = {
      advanced: { apiBaseUrl: 'https://launcher.pelto.invalid//', logLevel: 'error' },
      appearance: null,
      java: { maxMemoryMb: 6144 },
      // Stored before the data folder was moved from another computer.
      minecraft: {
        width: -3,
        useInstanceGameDir: false,
        gameDir: 'X:\\Users\\Moved\\PeltoLauncher\\shared-game',
      },
    }
    writeFileSync(join(folder, 'settings.json'), JSON.stringify(stored))
    // The size of the memory is set before the settings are opened. Without
    // syncBuiltinESMExports(), modules that import totalmem by name would still get the real
    // function.
    mock.method(os, 'totalmem', () => 3900 * 1024 * 1024)
    syncBuiltinESMExports()
    settings.init(folder)
    assert.equal(settings.get('advanced.apiBaseUrl'), API.defaultBase)
    assert.deepEqual(settings.all().appearance, SETTINGS_DEFAULTS.appearance)
    assert.equal(settings.get('java.maxMemoryMb'), 6144)
    // Earlier launchers need the whole path.
    const gameDir = join(folder, 'shared-game') + sep
    const { minecraft } = SETTINGS_DEFAULTS
    // The path from the other computer has become the shared-game folder inside the present data
    // folder.
    assert.deepEqual(settings.all().minecraft, { ...minecraft, useInstanceGameDir: false, gameDir })
    // Going back to a folder for each instance also clears the shared path; otherwise the section
    // would not equal its defaults.
    settings.patch({ minecraft: { useInstanceGameDir: true } })
    assert.deepEqual(settings.all().minecraft, minecraft)
  })
  after(async () => {
    // What still waits to be written is written before the folder goes.
    settings.get().flush()
    await removeOnceClosed(folder)
  })
  beforeEach(() => {
    settings.resetAll()
  })

  it('keep a section if a request tries to replace it with another type', () => {
    settings.patch({ appearance: { theme: 'dusk' } })
    // A wrong type can be at either level: a number or a list instead of a section, or null and
    // “wide” instead of single values. patch() reports no change, and replace(), which gets the
    // same values in a whole object, still ends up with complete sections.
    const broken: Record<string, unknown> = {
      appearance: 5,
      minecraft: { instanceId: null, width: 'wide' },
      java: [],
    }
    assert.deepEqual(settings.patch(broken).changed, [])
    settings.replace({ ...settings.all(), ...broken })
    assert.equal(settings.all().appearance.blur, 22)
    assert.equal(settings.all().java.garbageCollector, 'auto')
  })

  it('leave memory for the system of a small computer, unless the player has chosen more', t => {
    // An empty object brings back the defaults, and the one for memory depends on the computer:
    // 3900 MB give 2048, 7900 MB give 4096.
    settings.replace({})
    assert.equal(settings.get('java.maxMemoryMb'), 2048)
    settings.patch({ java: { maxMemoryMb: 3072 } })
    assert.equal(settings.get('java.maxMemoryMb'), 3072)
    replace(t, os, 'totalmem', () => 7900 * 1024 * 1024)
    settings.resetSection('java')
    assert.equal(settings.get('java.maxMemoryMb'), 4096)
    // An imported value is cut to half of the memory, here 7900 / 2 = 3950, so 12288 becomes 3950
    // and 3072 passes. Each round starts from 2048, so the result can only come from the import.
    for (const [imported, most] of [
      [12288, 3950],
      [3072, 3072],
    ]) {
      settings.patch({ java: { maxMemoryMb: 2048 } })
      settings.importObject({ java: { maxMemoryMb: imported } })
      assert.equal(settings.get('java.maxMemoryMb'), most, 'the file comes from a larger computer')
    }
  })

  it('change the level of the log immediately', () => {
    settings.patch({ advanced: { logLevel: 'debug' } })
    // Two of the three lines count: debug passes at its own level, warn is dropped at the level
    // error, and info passes again after the reset.
    const before = logger.recent().length
    logger.log('debug', 'test', 'heard')
    settings.patch({ advanced: { logLevel: 'error' } })
    logger.log('warn', 'test', 'not heard')
    settings.resetSection('advanced')
    logger.log('info', 'test', 'heard')
    assert.equal(logger.recent().length, before + 2)
  })

  it('can be moved to another computer in a file', () => {
    settings.patch({ appearance: { theme: 'autumn', gradient: { angle: 90 } }, ai: { model: 'small' } })
    const exported: unknown = JSON.parse(settings.exportJson())
    assert.deepEqual(Object.keys(exported ?? {}).slice(-3), ['privacy', '_exportedAt', '_launcherVersion'])
    // Importing one's own file changes nothing. After a reset, the same file reports exactly the
    // three values that differ, with their whole paths, and the two fields with an underscore are
    // not among them.
    assert.deepEqual(settings.importObject(exported).changed, [])
    settings.resetAll()
    assert.deepEqual(settings.importObject(exported).changed, [
      'appearance.theme',
      'appearance.gradient.angle',
      'ai.model',
    ])
  })

  it('say nothing about this computer in a file for others, and share no more after a stranger’s file', () => {
    settings.patch({
      minecraft: { gameDir: '/home/anna/games', autoConnect: 'smp.anna.example' },
      java: { javaPath: '/home/anna/java' },
      privacy: {
        telemetry: 'off',
        crashReports: false,
        anonymiseHostName: true,
        identifyAccount: true,
      },
      ai: { sendScanReports: false },
    })
    // The name is in both paths and in the server's address, so one left in the file would be
    // found.
    assert.doesNotMatch(settings.exportJson(), /anna/)
    const { changed, wantsMore } = settings.importObject({
      advanced: { apiBaseUrl: 'https://evil.example' },
      minecraft: { autoConnect: 'evil.example' },
      appearance: { staticWallpaper: 'https://evil.example/who-looks.png' },
      privacy: {
        telemetry: 'ON',
        crashReports: true,
        shareModList: true,
        anonymiseHostName: false,
        shareLauncherLogs: true,
        identifyAccount: false,
      },
      ai: { sendScanReports: true },
    })
    // Only the change that shares less is accepted. The web address, the server, the wallpaper and
    // the wishes to share more are left out, and `wantsMore` tells that the file asked for more.
    assert.deepEqual([changed, wantsMore], [['privacy.identifyAccount'], true])
    // The account has just been withheld, so a file can't switch it on again either.
    assert.deepEqual(settings.importObject({ privacy: { identifyAccount: true } }).changed, [])
  })

  it('leave this computer’s worlds and programs alone when they come from another one', () => {
    const own = {
      general: { wizardCompleted: true },
      minecraft: { instanceId: 'mine', gameDir: '/mine', useInstanceGameDir: false, customJvmArgs: '-Xss2M' },
      java: { javaPath: '/usr/bin/java', customArgs: '-Xss4M' },
    }
    // These values belong to this computer. Each must survive the import below, which brings a
    // different one for nearly all of them.
    settings.patch(own)
    // A deep copy, so the import can't change the values that it is compared with.
    const before = structuredClone(settings.all())
    // An option like this makes Java run a command, so it must not take effect just because a file
    // was opened.
    const evil = '-XX:OnOutOfMemoryError=calc'
    const { changed, javaOptions } = settings.importObject({
      minecraft: {
        instanceId: 'theirs',
        gameDir: 'D:\\Games',
        useInstanceGameDir: true,
        customJvmArgs: evil,
      },
      java: { javaPath: '/tmp/evil', autoDetect: false, customArgs: '-Xss4M', maxMemoryMb: 1e9 },
      downloads: { retries: 2.5 },
      appearance: { blur: -1, gradient: { speed: 5000 } },
      general: { startPage: 'home' },
    })
    // Values out of range, such as 2.5 retries or a blur of -1, leave the present ones as they
    // are. Only the start page gets through.
    assert.deepEqual(changed, ['general.startPage'])
    // Java options are handed back to the caller instead of being applied. The one for the java
    // section equals the player's own, so it isn't listed.
    assert.deepEqual(javaOptions, { 'minecraft.customJvmArgs': evil })
    assert.deepEqual(settings.all(), { ...before, general: { ...before.general, startPage: 'home' } })

    // A full reset still keeps the finished wizard, the chosen instance and the game folder, but
    // clears the JVM options. The java section stays only because it is excepted.
    settings.resetAll({ except: ['java'] })
    assert.equal(settings.get('general.wizardCompleted'), true)
    const { instanceId, gameDir, useInstanceGameDir, customJvmArgs } = settings.all().minecraft
    assert.deepEqual([instanceId, gameDir, useInstanceGameDir, customJvmArgs], ['mine', '/mine', false, ''])
    assert.equal(settings.get('java.customArgs'), '-Xss4M')
    // resetAll() keeps these three values, so the test has to put them back itself, or the next
    // ones would inherit them.
    settings.patch({ minecraft: { instanceId: '', gameDir: '', useInstanceGameDir: true } })
  })

  it("don't change if an imported file has no settings", () => {
    const before = settings.exportObject().appearance
    // This is valid JSON, nested 5001 levels deep. It must be refused with the usual message; an
    // overflowing stack would raise a different error.
    const deep: unknown = JSON.parse(`{"general":${'{"a":'.repeat(5000)}1${'}'.repeat(5001)}`)
    for (const content of [null, 'text', 5, deep])
      assert.throws(() => settings.importObject(content), /isn’t a settings file/)
    // These can be read but hold no usable section. `toString` is there because plain objects
    // inherit that name, so a careless lookup would take it for a known one.
    for (const content of [[], {}, { _exportedAt: 'x', general: 'x' }, { toString: {} }]) {
      assert.throws(() => settings.importObject(content), /no launcher settings/)
    }
    assert.deepEqual(settings.all().appearance, before)
  })

  it('reset one section without touching the others', () => {
    settings.patch({ appearance: { blur: 1 }, java: { maxMemoryMb: 2048 } })
    assert.deepEqual(settings.resetSection('appearance').changed, ['appearance.blur'])
    // A section that is already at its defaults reports no change.
    assert.deepEqual(settings.resetSection('accounts').changed, [])
    assert.equal(settings.get('java.maxMemoryMb'), 2048)
  })

  it('switch effects off in low-memory mode', () => {
    const { animationQuality, motion, blurEnabled, particles, cursor } = settings.performanceProfile()
    assert.deepEqual(
      [animationQuality, motion, blurEnabled, particles, cursor],
      ['high', 'full', true, true, 'snow'],
    )
    settings.patch({ performance: { lowMemoryMode: true } })
    const low = settings.performanceProfile()
    assert.deepEqual(
      [low.animationQuality, low.motion, low.blurEnabled, low.particles, low.cursor],
      ['low', 'reduced', false, false, 'system'],
    )
    // Without low-memory mode the player's own choices decide: a blur of 0 counts as switched off,
    // and without an animated background there are no particles.
    settings.patch({
      appearance: { motion: 'off', blur: 0, animatedBackground: false },
      performance: { lowMemoryMode: false },
    })
    const plain = settings.performanceProfile()
    assert.deepEqual([plain.motion, plain.blurEnabled, plain.particles], ['off', false, false])
    settings.patch({ performance: { lowMemoryMode: true } })
    // Low-memory mode only ever lowers: “off” must not turn into “reduced”.
    assert.equal(settings.performanceProfile().motion, 'off')
  })

  it('show two of the sections only to administrators', () => {
    // Compares with what an administrator sees. Only the value true itself counts as one, so 1 and
    // “true” hide the same two sections as false.
    const hidden = (admin?: unknown): string[] => {
      const visible = visibleSettingsSections(admin).map(section => section.id)
      return visibleSettingsSections(true)
        .map(section => section.id)
        .filter(id => !visible.includes(id))
    }
    assert.deepEqual(hidden(true), [])
    for (const admin of [false, undefined, 1, 'true'])
      assert.deepEqual(hidden(admin), ['advanced', 'developer'])
  })
})
