/*
 * Feeds made-up logs and crash reports to the crash analyser and checks the suspects, signature,
 * title, cause, evidence and advice it returns. Most tests are tables: each row pairs a log with
 * what is expected of it, and a loop at the end of the test runs the rows. They go through the
 * local analyse function, which also notes in two shared sets what a player would read. Near the
 * end, one test compares these sets with a recorded text, so it needs the tests above it to have
 * run first, in the order in which they stand. The speed check comes after it, and what that adds
 * to the sets is not compared.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { describe, it } from 'node:test'
import * as crashAnalyzer from '#app/main/services/crash-analyzer/index.js'
import { CRASH_BANNER, RULES, type Setup, toShareText } from '#app/main/services/crash-analyzer/index.js'
import type { CrashAnalysis } from '#app/shared/records/crash.js'
import { compareWithRecord } from '../../recorded.js'
import { crashReport, gameLog, line, MODS, mod, trace } from './crash-analyzer/game-logs.js'

/**
 * The message names no mod, so in the cases that use it a suspect has to come from the frames or
 * the details around it.
 */
const NPE = 'java.lang.NullPointerException: Cannot invoke "Object.toString()"'
/**
 * Three levels up from test/main/services lies the root, and from there the path leads into the
 * analyser's own folder. The recorded text therefore lives next to the code that it describes, not
 * among the tests.
 */
const EXPLANATIONS = join(import.meta.dirname, '../../../main/services/crash-analyzer/explanations.txt')

/** What players read about the crashes of these tests: all advice once, and then what is special about each. */
const advice = new Set<string>()
/**
 * Both sets keep the order in which texts were first added, and equal texts fall together. Moving
 * a test or a row therefore changes the order of the recorded text, even if the analyser answers
 * the same.
 */
const crashes = new Set<string>()

/**
 * Takes the same arguments as the real function and hands back its result untouched, so a test can
 * use it in the same way. The module is also imported as a namespace, which keeps the real
 * function reachable although this one has the same name. A test that called the real one directly
 * would leave its crashes out of the record.
 */
function analyse(...crash: Parameters<typeof crashAnalyzer.analyse>): CrashAnalysis {
  const analysis = crashAnalyzer.analyse(...crash)
  // The list of other matches can be absent from an analysis. The empty default lets the texts
  // below be built without a check.
  const { title, cause, confidence, fixes, suspects, evidence, alsoMatched = [] } = analysis
  // Whatever a step holds besides its label and detail, such as its action, lands in the rest
  // object and is written after them. A field added to the steps later thus shows up in the record
  // without a change here.
  const steps = fixes.map(({ label, detail, ...place }) =>
    [label, detail, ...Object.values(place)].join(' | '),
  )
  // The confidence is part of the text, so the same title and cause with another confidence make a
  // second entry. Crashes that get exactly the same advice share one.
  advice.add([title, `${cause} (${confidence})`, ...steps].join('\n  '))
  // Tells what is special about one crash: the evidence, the titles that matched and the suspects
  // with their scores. Each piece of evidence is cut to 80 characters. With no evidence the joined
  // text is empty, and an ellipsis takes its place so that the entry doesn't start with a blank
  // line.
  const found = [
    evidence.map(({ value }) => value.slice(0, 80)).join(' · ') || '…',
    [title, ...alsoMatched.map(other => other.title)].join(', or: '),
    ...suspects.map(({ name, score, why }) => `${name} (${score}): ${why}`),
  ]
  // Two crashes whose three parts read the same leave one entry. This happens in the first test,
  // which analyses each log with both kinds of line ending.
  crashes.add(found.join('\n  '))
  return analysis
}

// The tests in here run one after the other, which is the default of node:test. The comparison
// with the recorded text relies on that, because the sets grow from test to test.
describe('the crash analyser', () => {
  // Expects the full list of suspects in order, with the likeliest first. An empty list is as
  // strict as a name: in those rows the log may well contain the name of a mod, but blaming it
  // would be wrong.
  it('names the mod that an expert would name, or none', () => {
    // This names the mod that failed to start. In its row the nested error complains about a
    // missing class of wolfpack, yet only lantern is expected. Without such a message, as in the
    // row about a mod that uses what another one no longer has, both are expected.
    const entrypoint = "Could not execute entrypoint stage 'main' due to errors, provided by 'lantern'"
    // This outer error tells that a mixin failed but not whose. The rows that use it get the name
    // from the cause nested in it or from a line that was logged earlier.
    const mixin =
      'org.spongepowered.asm.mixin.transformer.throwables.MixinTransformerError: An unexpected critical error was encountered'
    // Builds the inner error of a mixin failure. The argument decides how much it tells:
    // "sounds.mixins.json:StepMixin from mod sounds" names the mod, while
    // "sounds.mixins.json:StepMixin" leaves only the file name to go by. Both have to lead to
    // sounds, not to the wolfpack frames above them.
    const applied = (config: string) =>
      `org.spongepowered.asm.mixin.throwables.MixinApplyError: Mixin [${config}] from phase [DEFAULT] in config [sounds.mixins.json] FAILED during APPLY`
    // Frames of two mods in one trace. The radar's frame is nearer to the failure, so mossyminimap
    // is expected before wolfpack. The mods also include another one by the radar's author, which
    // must not be named.
    const inTick = trace(NPE, ['com.mossy.minimap.Radar.scan', 'net.wolfpack.Pack.tick'])
    // Used by two rows that differ only in the list of packs. With "vanilla" alone, the files of
    // all mods are gone and lantern is just the first to notice, so nobody is named. With
    // "vanilla, mod_resources" they were there, and lantern is to blame.
    const missesFile = trace('java.io.FileNotFoundException: lantern:glow.json: File not found', [
      'com.lantern.Glow.on',
    ])
    // Each row holds a name for the failure message, the log and the ids expected. Many rows come
    // in pairs that mark a border. If org.hanger, which is not installed, is called by
    // com.lantern, nobody is named, because the unknown code might be at fault. If wolfpack's
    // handler inside a game class calls it, wolfpack is named. If the report lists hanger as
    // packed inside wardrobe, wardrobe is named. In the same way, me.flash.lantern.extra has to
    // lead to lantern-extra and not to the shorter id lantern.
    const cases: [string, string, string[]][] = [
      [
        'a report with the mod on top',
        crashReport('Ticking screen', trace(NPE, ['dev.alex.create.Belt.tick'])),
        ['create'],
      ],
      [
        'class loader before the class',
        crashReport('x', trace(NPE, ['knot//dev.alex.create.Belt.tick'])),
        ['create'],
      ],
      [
        'code put into a class of the game',
        crashReport('x', trace(NPE, ['knot//net.minecraft.class_1.redirect$bcf00a$client-tweaks$onClick'])),
        ['client-tweaks'],
      ],
      [
        'a jar that the frame names',
        crashReport('x', `${NPE}\n\tat a.b.C.d(C.java:1) ~[wardrobe-fabric-1.4.2+mc1.20.1.jar:?]`),
        ['wardrobe'],
      ],
      [
        'an id that is part of another id',
        crashReport('x', trace(NPE, ['me.flash.lanternextra.Options.open'])),
        ['lantern-extra'],
      ],
      [
        'an add-on, not the mod that it extends',
        crashReport('x', trace(NPE, ['me.flash.lantern.extra.Options.open'])),
        ['lantern-extra'],
      ],
      [
        'a mod packed inside another one',
        crashReport(
          'x',
          trace(NPE, ['org.hanger.Rail.slide']),
          '\t\twardrobe: Wardrobe 1.4.2\n\t\t\thanger: Hanger 2.0',
        ),
        ['wardrobe'],
      ],
      [
        'code of a mod that nobody knows, called by one that is known',
        crashReport('x', trace(NPE, ['org.hanger.Rail.slide', 'com.lantern.Glow.on'])),
        [],
      ],
      [
        'code that nobody knows, called by what a mod has put into the game',
        crashReport(
          'x',
          trace(NPE, ['org.hanger.Rail.slide', 'net.minecraft.class_7.handler$bga000$wolfpack$draw']),
        ),
        ['wolfpack'],
      ],
      [
        'a missing class that a mod asked for which is no longer installed',
        crashReport('x', trace('java.lang.NoClassDefFoundError: com/lantern/Api', ['org.hanger.Rail.slide'])),
        [],
      ],
      [
        'a mod that the loader lists as failed, and another that then misses something',
        `${crashReport('Rendering overlay', trace('java.io.FileNotFoundException: lantern:glow.json', ['com.lantern.Glow.on']))}
\t\tsounds-fabric-1.4.2.jar |Sounds |sounds |1.4.2 |ERROR     |Manifest: NOSIGNATURE`,
        ['sounds'],
      ],
      [
        'a mod that misses its files, in a report that breaks off before it lists who has failed',
        `${CRASH_BANNER}\nDescription: Rendering overlay\n\n${trace('java.io.FileNotFoundException: lantern:glow.json: File not found', ['com.lantern.Glow.on', 'TRANSFORMER/minecraft@1.21.1/net.minecraft.client.Minecraft.run'])}`,
        [],
      ],
      [
        'a mod that misses its files, after the loader has left out those of all mods',
        `${crashReport('Rendering overlay', missesFile, '\tPacks: vanilla')}\tModLauncher: 11.0.4`,
        [],
      ],
      [
        'a mod that misses its files, although those of mods are there',
        `${crashReport('Rendering overlay', missesFile, '\tPacks: vanilla, mod_resources')}\tModLauncher: 11.0.4`,
        ['lantern'],
      ],
      [
        'a mod that failed first, told only in the log',
        gameLog(`${line('ERROR', 'Failed to create mod instance. ModID: sounds, class net.hifi.Sounds', 'modloading-worker-0')}
${trace('java.lang.NullPointerException')}
${crashReport('Rendering overlay', trace(NPE, ['com.lantern.Glow.on']))}`),
        ['sounds'],
      ],
      [
        'one of two mods by the same author',
        gameLog(`${line('ERROR', 'Unreported exception thrown!')}\n${inTick}`),
        ['mossyminimap', 'wolfpack'],
      ],
      [
        'a class of an author with two mods',
        crashReport('x', trace(NPE, ['com.mossy.shared.Text.draw'])),
        [],
      ],
      [
        'a nested cause: where things broke comes first',
        crashReport(
          'x',
          trace(
            'java.lang.RuntimeException: wrapped',
            ['org.wolfpack.A.b'],
            trace(NPE, ['com.lantern.Glow.on']),
          ),
        ),
        ['lantern', 'wolfpack'],
      ],
      [
        'a mixin failure that another mod only set off',
        gameLog(
          `${line('ERROR', 'Minecraft has crashed!', 'main')}\n${trace(
            'java.lang.RuntimeException: Mixin transformation of net.minecraft.class_746 failed',
            ['org.wolfpack.Early.load', 'dev.alex.create.Init.run'],
            trace(mixin, [], trace(applied('sounds.mixins.json:StepMixin from mod sounds'))),
          )}`,
        ),
        ['sounds'],
      ],
      [
        'a mixin failure that is told before the crash, which names only the class of the game',
        gameLog(`${line('ERROR', 'Mixin apply for mod sounds failed sounds.mixins.json:StepMixin from mod sounds -> net.minecraft.class_7: a.b.InjectionError', 'main')}
${line('ERROR', 'Unreported exception thrown!')}
${trace('java.lang.RuntimeException: Mixin transformation of net.minecraft.class_7 failed', ['org.wolfpack.A.b'])}`),
        ['sounds'],
      ],
      [
        'an older mixin failure, which names only the file',
        crashReport('x', trace(mixin, ['org.wolfpack.A.b'], applied('sounds.mixins.json:StepMixin'))),
        ['sounds'],
      ],
      [
        'a mod that fails to start, in German',
        gameLog(
          `${line('ERROR', 'Minecraft ist abgestürzt!', 'main')}\n${trace(
            `net.fabricmc.loader.impl.FormattedException: java.lang.RuntimeException: ${entrypoint}!`,
            [],
            trace('java.lang.NoClassDefFoundError: org/wolfpack/Api', ['com.lantern.Main.onInitialize']),
          )}`,
        ),
        ['lantern'],
      ],
      [
        'a missing library, in German',
        gameLog(
          `${line('ERROR', 'Inkompatible Mods gefunden!', 'main')}
net.fabricmc.loader.impl.FormattedException: Einige deiner Mods sind nicht kompatibel!
Mehr Details:
	 - Mod 'Wardrobe' (wardrobe) 1.4.2 benötigt Version 3.0 oder neuer von cloth, welche fehlt!`,
        ),
        ['wardrobe'],
      ],
      [
        'a mod that asks for a newer loader',
        `net.fabricmc.loader.impl.discovery.ModResolutionException: Mod resolution failed
\t - Mod 'Wolf Pack' (wolfpack) requires "version 0.12.6 or later" of mod 'Create' (create), which is missing!
\tat net.fabricmc.loader.impl.discovery.ModResolver.findCompatibleSet(ModResolver.java:183)`,
        ['wolfpack'],
      ],
      [
        'a missing library, with another loader',
        `${line('ERROR', 'Missing or unsupported mandatory dependencies:', 'main')}
\tMod ID: 'create', Requested by: 'wardrobe', Expected range: '[7.1.0,)', Actual version: '7.0.3'`,
        ['wardrobe'],
      ],
      [
        'a jar that a report names',
        crashReport(
          'Mod loading error has occurred',
          'java.lang.Exception: Mod Loading has failed',
          '-- MOD x --\nDetails:\n\tMod File: /home/ann/mods/lantern-fabric-1.4.2+mc1.20.1.jar',
        ),
        ['lantern'],
      ],
      [
        'a mod in the way of a mixin, told before the crash',
        gameLog(`${line('ERROR', 'Mixin apply for mod inner failed inner.mixins.json:FoodMixin from mod inner', 'main')}
a.b.InvalidInjectionException: can't inject into code merged by com.mossy.wolfpack.mixins.FoodMixin
${line('ERROR', 'Minecraft has crashed!', 'main')}
java.lang.RuntimeException: Mixin [inner.mixins.json:FoodMixin from mod inner] FAILED during APPLY`),
        ['wolfpack'],
      ],
      [
        'a mod whose change comes second where another one was first',
        gameLog(`${line('FATAL', 'Mixin apply failed sounds.mixins.json:StepMixin -> net.minecraft.class_7: a.b.InvalidInjectionException @Redirect conflict, already redirected by wolfpack.mixins.json:DenMixin->@Redirect::x', 'main')}
${line('FATAL', 'Failed to start', 'main')}\n${trace(mixin)}`),
        ['sounds'],
      ],
      [
        'the mod of a structure that the game was building',
        crashReport(
          'Exception generating new chunk',
          'a.b.Error\n\tat net.minecraft.class_1.a(class_1.java:3)',
          '\tStructure: lantern:lighthouse',
        ),
        ['lantern'],
      ],
      [
        "a mod that put its classes among the game's",
        crashReport('x', trace(NPE, ['net.minecraft.WolfPack.Den.open'])),
        ['wolfpack'],
      ],
      [
        'a creature that a mod brought',
        crashReport(
          'Ticking entity',
          trace(NPE),
          '-- Entity being ticked --\nDetails:\n\tEntity Type: wolfpack:alpha (org.x.Alpha)',
        ),
        ['wolfpack'],
      ],
      [
        'a creature of a mod, in the code of a library',
        crashReport('x', trace(NPE, ['net.clothlib.Sew.run']), '\tEntity Type: wolfpack:alpha (org.x.Alpha)'),
        ['wolfpack', 'clothlib'],
      ],
      [
        'an add-on that uses the mod it extends',
        crashReport('x', trace(NPE, ['me.flash.lantern.extra.Oil.burn', 'com.lantern.Glow.on'])),
        ['lantern-extra', 'lantern'],
      ],
      [
        'a log that breaks off inside the trace',
        gameLog(`${line('ERROR', 'Oh')}\n${trace(NPE, ['com.lantern.Glow.on'])}`).slice(0, -60),
        ['lantern'],
      ],
      [
        'words that only look like a mod',
        crashReport(
          'x',
          trace('java.lang.IllegalStateException: Failed to create sounds: client', [
            'com.unknown.client.Thing.run',
          ]),
        ),
        [],
      ],
      [
        'names of fields and of classes of the game',
        crashReport(
          'x',
          trace(
            'java.lang.NullPointerException: Cannot read field "sounds" because "this.create" is null',
            [],
            'java.lang.NoClassDefFoundError: net/minecraft/sounds/SoundEvent',
          ),
        ),
        [],
      ],
      [
        'a mod that uses what another one no longer has',
        crashReport('x', trace('java.lang.NoClassDefFoundError: org/wolfpack/Api', ['com.lantern.Main.run'])),
        ['lantern', 'wolfpack'],
      ],
      [
        'another mod loader',
        crashReport(
          'x',
          `${NPE}\n\tat TRANSFORMER/wolfpack@1.4.2/org.dogs.Bark.loud(Bark.java:3) ~[pack.jar%2324!/:1] {re:mixin,pl:mixin:APP:create.mixins.json:A}`,
        ),
        ['wolfpack'],
      ],
      [
        'a screen of a mod',
        crashReport(
          'Rendering screen',
          trace(NPE),
          '-- Screen render details --\nDetails:\n\tScreen name: com.wardrobe.gui.Cape',
        ),
        ['wardrobe'],
      ],
      [
        'a library that a mod brings, in which Java has crashed',
        `#
# A fatal error has been detected by the Java Runtime Environment:
#
# Problematic frame:
# C  [libhowl.so+0x12]
#

Java frames: (J=compiled Java code, j=interpreted, Vv=VM code)
j  org.howl.Voice.record0(J)V+0
J 312 c2 org.wolfpack.Howl.run()V (8 bytes)
`,
        ['wolfpack'],
      ],
      [
        'a mod that is known by its initials',
        crashReport('x', trace(NPE, ['me.flash.rei.Search.open'])),
        ['quickitems'],
      ],
      ['the game itself', crashReport('Rendering screen', trace(NPE)), []],
      [
        'a mod whose landscape the game doesn’t know, told before the report',
        gameLog(`${line('ERROR', 'Registry loading errors:', 'Worker-Main-4')}
>> Errors in element lantern:glowing_valley:
${crashReport('x', 'java.lang.IllegalStateException: Failed to load registries due to above errors')}`),
        ['lantern'],
      ],
      [
        'a mod that reaches for what Java has closed off',
        crashReport(
          'x',
          trace('java.lang.reflect.InaccessibleObjectException: Unable to make field accessible', [
            'com.lantern.Glow.on',
          ]),
        ),
        ['lantern'],
      ],
      [
        'a file that another program holds, whoever wanted it',
        crashReport(
          'x',
          'java.io.FileNotFoundException: a.txt (Accès refusé)\n\tat java.io.FileOutputStream.open0(Native Method)\n\tat com.lantern.Glow.on(Glow.java:1)',
        ),
        [],
      ],
      [
        'a full memory, whoever asked last',
        crashReport('x', trace('java.lang.OutOfMemoryError: Java heap space', ['dev.alex.create.A.b'])),
        [],
      ],
      [
        'an end that is only announced',
        gameLog(
          `${line('ERROR', 'Oh')}\n${trace(NPE, ['com.lantern.Glow.on'])}\n${line('INFO', '#@!@# Game crashed! Crash report saved')}`,
        ),
        ['lantern'],
      ],
      ['a game that ended well', gameLog(line('INFO', 'Stopping!')), []],
      ['a game that still runs', gameLog(line('INFO', 'Saving worlds')), []],
    ]
    // These logs are analysed without the hasCrashed option, so whether the game crashed has to
    // follow from the text alone. The last two rows depend on this.
    for (const [name, log, expected] of cases) {
      // Windows ends lines with a carriage return and a line feed. Each log is therefore tried in
      // that form too, and must give the same suspects; a pattern that expects a bare line feed
      // after a word would fail here.
      for (const text of [log, log.replaceAll('\n', '\r\n')]) {
        const { suspects } = analyse(text, MODS)
        // The comparison covers order and number as well, so an extra suspect with a low score
        // fails the row. The message shows all suspects with their scores and reasons, which is
        // what tells why a wrong one was chosen.
        assert.deepEqual(
          suspects.map(({ modId }) => modId),
          expected,
          `${name}: ${JSON.stringify(suspects)}`,
        )
      }
    }
  })

  // Covers the guess that is made when no frame or detail points to a mod: the enabled mods that
  // changed last, newest first. The score 0 sets such a guess apart from a mod for which the log
  // speaks.
  it('asks about the latest changes when the log names no mod', () => {
    // The word is taken out so that the result can't rest on it. The trace names no mod either,
    // which leaves only the times of the changes to go by.
    const crash = crashReport('x', trace(NPE)).replaceAll('OpenGL', '')
    // The age is in milliseconds before now. The id doubles as the name, so a made-up mod needs
    // nothing else.
    const fresh = (id: string, age: number) => mod(id, id, { modified: Date.now() - age })
    // The disabled mod changed 5 ms ago and would head the list if its state were ignored. The
    // other two stand here with the older one first, so the expected order can't come from the
    // order of the input.
    const [off, older, newest] = [
      { ...fresh('off', 5), enabled: false },
      fresh('older', 2000),
      fresh('newest', 1000),
    ]
    // Reduces an analysis to pairs of id and score. The log can be replaced, so that the same mods
    // can be tried with a crash for which no guess should be made.
    const suspects = (mods: typeof MODS, log = crash) =>
      analyse(log, mods).suspects.map(({ modId, score }) => [modId, score])
    // The launcher itself installs the last one.
    assert.deepEqual(suspects([...MODS, off, older, newest, fresh('fabric-api', 10), fresh('b', 8e9)]), [
      ['newest', 0],
      ['older', 0],
      ['b', 0],
    ])
    // Mods that were added together are equally suspicious.
    const together = ['a', 'b', 'c', 'd'].map(id => ({ ...fresh(id, 0), modified: 1000 }))
    // Four mods share the time 1000, a fixed number because several calls of Date.now() could
    // differ by a millisecond. None of the four stands out from the others, so none is listed, and
    // only the mod with a time of its own remains.
    assert.deepEqual(suspects([...together, newest]), [['newest', 0]])
    // The log contains a harmless error, after which the game continued.
    assert.deepEqual(suspects([newest], gameLog(line('INFO', 'Stopping!'))), [])
    // Running out of memory isn't put down to the mod that changed last, so even a fresh one is
    // left out.
    assert.deepEqual(suspects([newest], trace('java.lang.OutOfMemoryError: x')), [])
  })

  // Uses the shortest texts that should set off each rule, without the frame of a report around
  // them. This shows which words count by themselves and which rule wins when two of them match.
  it('recognises each kind of crash', () => {
    // Null means that no rule may match. Two rows are there to hold back a neighbour: "NeoForge
    // and then Forge" on one line counts as a mismatch, but the two names on separate lines don't,
    // and OptiFine alone is no conflict, although with Sodium on the next line it is one. The
    // first row contains the words of two rules, and the memory error has to win.
    const cases: [string, string | null][] = [
      ['java.lang.OutOfMemoryError: x\nMixin apply failed', 'insufficient-memory'],
      ['Mixin apply failed', 'mixin-failure'],
      ['Found duplicate mods', 'repeated-mods'],
      ['lamp requires any version of oil', 'unmet-dependency'],
      ['this mod is for quilt', 'mismatched-version'],
      ['NeoForge and then Forge', 'mismatched-version'],
      ['NeoForge\nForge', null],
      ['GLFW error 65542', 'graphics-driver'],
      ['java.lang.NoSuchMethodError: x', 'stale-method'],
      ['Error while loading mod x', 'mod-load-error'],
      ['OPTIFINE\nwith Sodium', 'optifine-conflict'],
      ['OptiFine alone', null],
      ['Registry remapping', 'broken-registry-remap'],
      ['Permission denied', 'file-locked'],
      ['Connection reset', 'lost-connection'],
      ['shaderpack x is invalid', 'shader-error'],
      ['Unrecognized VM option', 'jvm-start-failure'],
      ['Ticking Player', 'tick-loop-entity'],
      ['Caused by: a.B: c', 'uncaught-exception'],
      ['all is well', null],
    ]
    // Most of these texts have nothing in them that looks like the end of a game. This option
    // supplies the fact from outside.
    const crashed = { hasCrashed: true }
    for (const [text, id] of cases) assert.equal(analyse(text, [], crashed).signature, id, text)
    // One freshly changed mod is enough to see whether a kind of crash allows a guess at all: it
    // is named if the kind permits it and left out if not.
    const latest = [mod('newest', 'Newest', { modified: Date.now() })]
    // Runs the table a second time, now with a mod installed, and keeps the rows after which
    // nobody is suspected.
    const leadToNoMod = cases.filter(([text]) => analyse(text, latest, crashed).suspects.length === 0)
    // Rows that match no rule also name nobody, but they have no id and drop out in the flatMap.
    // The six left are the kinds that aren't blamed on the latest mod, in the order of the table.
    // A new kind that should allow no guess has to be added here as well as to the table.
    assert.deepEqual(
      leadToNoMod.flatMap(([, id]) => id ?? []),
      [
        ...['insufficient-memory', 'graphics-driver', 'file-locked', 'lost-connection', 'shader-error'],
        'jvm-start-failure',
      ],
    )
    // The table above contains 16 different ids, and the rules have just as many, so a rule with a
    // new id can't be added without touching this test. Several rules may share an id, since the
    // set counts it once. Later tests expect further signatures, such as full-disk and
    // port-in-use, which therefore don't come from this list.
    assert.equal(new Set(RULES.map(({ id }) => id)).size, 16)
    // Joins the texts of nine rows, which between them stand for seven different ids, into one
    // log. It shows what happens to the rules that match but don't win.
    const { alsoMatched } = analyse(
      cases
        .slice(0, 9)
        .map(([text]) => text)
        .join('\n'),
      [],
      crashed,
    )
    // Besides insufficient-memory, six ids fit the joined text, but only three are passed on. They
    // are the next ones in the order of the table; mismatched-version, graphics-driver and
    // stale-method are dropped. The memory rule isn't repeated here as an alternative.
    assert.deepEqual(
      alsoMatched?.map(({ id }) => id),
      ['mixin-failure', 'repeated-mods', 'unmet-dependency'],
    )
  })

  // Checks both the signature and the sentence that the player reads. Several rows share a
  // signature and differ only in their cause, such as the many ways in which Java can fail to
  // start.
  it("judges by the crash's own words, and never blames a game that ended well", () => {
    // This line marks an orderly end, but it doesn't clear every log. A player can close a message
    // about a failed mod, a missing dependency or a full memory, after which the game stops in
    // order too. Those rows still expect a signature, while an error in a task that the game got
    // over expects none.
    const stopped = line('INFO', 'Stopping!')
    // Each row gives a name, the log, the signature and a pattern for the cause. Null has two
    // meanings here: the game ended well, or Java itself crashed and the cause is told from the
    // library in which it happened. The row with the quoted banner repeats the heading of a report
    // inside its details; a search for the last heading would start after the memory error and
    // miss it. For a class file version that Java can't read, the class decides: net/minecraft
    // means that Java is too old, org/oil that the mod is made for another game version.
    const cases: [string, string, string | null, RegExp][] = [
      [
        'a report, which always names OpenGL further down',
        crashReport('Ticking entity', trace(NPE)),
        'tick-loop-entity',
        /world/,
      ],
      [
        'a report that quotes how reports begin',
        crashReport('x', trace('java.lang.OutOfMemoryError: x'), `\tText: "${CRASH_BANNER}" // said Ben`),
        'insufficient-memory',
        /memory/,
      ],
      [
        'a Java that is too old, as a mod loader tells it',
        `${line('ERROR', 'Minecraft has crashed!', 'main')}
net.fabricmc.loader.impl.FormattedException: java.lang.UnsupportedClassVersionError: net/minecraft/class_1 (class file version 61.0)
\tat net.fabricmc.loader.impl.FormattedException.ofLocalized(FormattedException.java:63)`,
        'jvm-start-failure',
        /too old/,
      ],
      [
        'a mod that is made for a newer Java than the game',
        'Exception in thread "main" java.lang.UnsupportedClassVersionError: org/oil/Api (class file version 65.0)',
        'jvm-start-failure',
        /another game version/,
      ],
      [
        'a Java that refuses its arguments',
        'Error occurred during initialization of VM\nMultiple garbage collectors selected',
        'jvm-start-failure',
        /^Java says: Multiple garbage collectors selected$/,
      ],
      [
        'a Java that refuses them on both outputs at once',
        "Unrecognized VM option 'Fast'\nError: Could not create the Java Virtual Machine.",
        'jvm-start-failure',
        /'Fast'/,
      ],
      [
        'a Java that gives no reason next to lines of the game',
        `${gameLog(line('INFO', 'Setting user: Anna'))}\nError: Could not create the Java Virtual Machine.`,
        'jvm-start-failure',
        /^This Java is damaged/,
      ],
      [
        'a Java that lacks what an option asks for',
        'Error occurred during initialization of boot layer\njava.lang.module.FindException: Module oil not found',
        'jvm-start-failure',
        /^Java says: .*oil not found$/,
      ],
      [
        'a Java that an option lets others watch, but not without a password',
        'Error: Password file not found: /java/jmxremote.password\njdk.internal.agent.AgentConfigurationError\n\tat jdk.management.agent/jdk.internal.agent.Agent.startAgent(Agent.java:445)',
        'jvm-start-failure',
        /^Java says: .*Password/,
      ],
      [
        'a Java that crashes itself',
        `${gameLog(line('INFO', 'OpenGL is fine'))}\n#\n# A fatal error has been detected by the Java Runtime Environment:\n#
#  SIGSEGV (0xb) at pc=0x1, pid=2, tid=2\n#\n# Problematic frame:\n# C  [libpulse.so.0+0x85f14]\n#`,
        null,
        /in libpulse\.so\.0/,
      ],
      [
        'a game that ran out of memory, said so and was closed by its player',
        gameLog(`${line('ERROR', 'Out of memory')}\njava.lang.OutOfMemoryError: Java heap space\n${stopped}`),
        'insufficient-memory',
        /memory/,
      ],
      [
        'a game that gets no more threads, whatever its own memory',
        crashReport('x', trace('java.lang.OutOfMemoryError: unable to create native thread')),
        'insufficient-memory',
        /more memory than was free/,
      ],
      [
        'a sound system that crashes Java',
        '# A fatal error has been detected by the Java Runtime Environment:\n# Problematic frame:\n# C  [OpenAL64.dll+0x1]',
        null,
        /sound/,
      ],
      [
        'a Java that the computer has no memory for',
        'Error occurred during initialization of VM\nCould not reserve enough space for 8388608KB object heap',
        'insufficient-memory',
        /more memory than was free/,
      ],
      [
        'a Java that has lost its files',
        "Error: could not open `C:\\Java\\lib\\jvm.cfg'",
        'jvm-start-failure',
        /^Java says: .*jvm\.cfg/,
      ],
      [
        'a game that broke off after another thread had found the memory full',
        gameLog(
          `${line('ERROR', 'Caught exception', 'Worker-Main-6')}\njava.lang.OutOfMemoryError: Java heap space\n${line('WARN', "Can't keep up!")}`,
        ),
        'insufficient-memory',
        /more memory/,
      ],
      [
        'a mod that failed to start, and a player who closed the message about it',
        gameLog(
          `${line('ERROR', 'Failed to create mod instance. ModID: lantern')}\n${trace(NPE)}\n${stopped}`,
        ),
        'mod-load-error',
        /mod loader/,
      ],
      [
        'a mod that failed during the setup, and a player who closed the message about it',
        gameLog(
          `${line('ERROR', 'Caught exception during event FMLCommonSetupEvent dispatch for modid lantern')}\n${trace(NPE)}
${line('FATAL', 'Failed to complete lifecycle event COMMON_SETUP, 1 errors found')}\n${stopped}`,
        ),
        'mod-load-error',
        /mod loader/,
      ],
      [
        'a loader that shows what is missing, and a player who closed it',
        gameLog(
          `${line('ERROR', 'Missing or unsupported mandatory dependencies:', 'main')}\n\tMod ID: 'oil', Requested by: 'lantern'\n${stopped}`,
        ),
        'unmet-dependency',
        /without another/,
      ],
      [
        'another program that draws on the game',
        '# A fatal error has been detected by the Java Runtime Environment:\n# Problematic frame:\n# C  [DiscordHook64.dll+0x1]',
        null,
        /put into the game/,
      ],
      ['a game that ended well', gameLog(stopped), null, /Nothing in this log/],
      [
        'a game that had trouble, went on and ended well',
        gameLog(`${line('FATAL', 'Error executing task')}\n${trace(NPE)}\n${stopped}\n${trace(NPE)}`),
        null,
        /Nothing in this log/,
      ],
    ]
    for (const [name, log, signature, cause] of cases) {
      // The mods are passed in as usual, but not whether the game crashed, so the rows about a
      // good end depend on the log alone.
      const analysis = analyse(log, MODS)
      assert.equal(analysis.signature, signature, name)
      // Only a telling part of the sentence is matched, so its wording can change as long as the
      // reason stays. Some patterns are anchored at the start because there the sentence must open
      // with what Java itself said.
      assert.match(analysis.cause, cause, name)
    }
  })

  // The counterpart to the tests above: the game is known to have crashed, yet nothing in the log
  // explains it. An error somewhere near the end must then not be offered as the reason.
  it('gives no reason for a log that only breaks off', () => {
    // A file that couldn't be read is logged with a whole trace, here even with a frame of
    // lantern, but the game carries on after it. Taking any trace at the end for the crash would
    // blame lantern.
    const harmless = `${line('ERROR', "Couldn't parse element loot_tables:lantern")}\n${trace(NPE, ['com.lantern.Glow.on'])}`
    // A failed request to the login service is an error with a trace as well, and doesn't end the
    // game either.
    const unanswered = `${line('ERROR', 'Failed to request the public key')}\n${trace('com.mojang.authlib.exceptions.AuthenticationException: Oh')}`
    // The words of this error could belong to a real crash. What clears it is the line after the
    // trace: a server that starts afterwards shows that the game went on.
    const survived = `${line('ERROR', 'Encountered an unexpected exception', 'Server thread')}
${trace(NPE, ['com.lantern.Glow.on'])}\n${line('INFO', 'Starting integrated minecraft server version 1.20.1')}`
    // Nine ordinary lines follow the error here. A crash would have been the last thing in the
    // log, so an error with this much after it was survived.
    const longAgo = `${line('ERROR', 'Error executing task')}\n${trace(NPE, ['com.lantern.Glow.on'])}
${Array(9).fill(line('INFO', 'Saving chunks')).join('\n')}`
    // The first ending has no error at all, and the others each contain one that has to be
    // ignored. Three of the five hold a frame of lantern.
    for (const ending of [line('INFO', 'Saving chunks'), harmless, unanswered, survived, longAgo]) {
      // Because hasCrashed is set, the empty answer can't come from taking the log for that of a
      // game that ended well.
      const { signature, suspects, evidence } = analyse(gameLog(ending), MODS, { hasCrashed: true })
      // Evidence has to be empty along with the signature. Otherwise the player would be shown an
      // error that has nothing to do with the crash.
      assert.deepEqual([signature, suspects, evidence], [null, [], []])
    }
  })

  // Looks at what is quoted from the log, and then at very long logs, in which the important lines
  // have to survive when only part of the text is read.
  it('shows its evidence, from the crash and not from ordinary messages before it', () => {
    // The report sits inside a long game log, so ordinary messages come before it. Its description
    // runs over five lines, and its error has a cause nested inside.
    const { evidence, stats, isCrashReport } = analyse(
      gameLog(
        crashReport(
          'Ticking\n  a\n  b\n  c\n  d',
          trace('a.b.OuterError: x', ['c.d.E.f'], trace('g.h.InnerException: y')),
        ),
      ),
    )
    // The description is brought onto one line and ends after its fourth line, so "d" is missing.
    // Then come the outer error, the cause and a frame. The frame isn't given in this test; it
    // comes from the helper that writes the traces.
    assert.deepEqual(
      evidence.map(({ value }) => value),
      [
        'Ticking a b c',
        'a.b.OuterError: x',
        'g.h.InnerException: y',
        'at java.util.Objects.requireNonNull(Some.java:12)',
      ],
    )
    assert.equal(isCrashReport, true)
    // The count of lines covers the whole log, not just the report, which is far shorter than
    // 3000. The stats can be absent, and the check for them also keeps a missing object from
    // throwing a less helpful error.
    assert.ok(stats && stats.lines > 3000 && stats.exceptions === 3)
    // An endless recursion, with 20,000 equal frames. It makes the log several times longer than
    // the 4000 lines that the check below allows.
    const endless = trace('java.lang.StackOverflowError', Array(20_000).fill('dev.alex.create.Belt.push'))
    // In a report the details come after the trace. With 5000 lines of them, an analysis of only
    // the last 4000 lines would no longer see the trace.
    const endlessDetails = Array(5000).fill('\tLoaded: yes').join('\n')
    // The three logs put the bulk in different places: in the trace of a report, in the details
    // after it, and in a trace that ends a game log.
    for (const log of [
      crashReport('Moving', endless),
      crashReport('Moving', trace(NPE, ['dev.alex.create.Belt.push']), endlessDetails),
      gameLog(`${line('FATAL', 'Game crashed!')}\n${endless}`),
    ]) {
      const { suspects, stats } = analyse(log, MODS)
      // The reported number of lines stays within 4000 although each log is longer, and create is
      // still found first. Both are checked together because a limit is easy to keep by throwing
      // away the lines that matter.
      assert.deepEqual([suspects[0]?.modId, stats && stats.lines <= 4000], ['create', true])
    }
  })

  // The same crash needs different first steps depending on where the player has set the memory,
  // Java options or mods. The setup carries this knowledge, since the log doesn't tell it.
  it('gives advice that the player can follow, and names the place that counts', () => {
    // The memory error is the crash with the most places to change. Its limit can come from the
    // settings or the instance, or from an -Xmx in the options of either, which would override a
    // number entered elsewhere.
    const memory = crashReport('x', trace('java.lang.OutOfMemoryError: Java heap space'))
    const unknown = crashReport('x', trace(NPE))
    const refused = "Unrecognized VM option 'Fast'\nError: Could not create the Java Virtual Machine."
    // Each row lists just the parts of the setup that differ from the defaults below. The pattern
    // belongs to the first step only, while the actions cover all steps in order; undefined stands
    // for a step that leads to no place in the launcher. The two memory rows without mods expect
    // one step fewer than those with mods. For refused options, each place that sets options gets
    // its own step, in the order given, before the check of the files.
    const cases: [log: string, setup: Partial<Setup>, first: RegExp, actions: (string | undefined)[]][] = [
      [memory, {}, /^Raise the maximum under Settings › Java/, ['java-settings', undefined, undefined]],
      [memory, { memory: 'instance' }, /of this instance/, ['edit-instance', undefined, undefined]],
      [
        memory,
        { memory: 'instance-options', mods: 0 },
        /-Xmx.*of this instance/,
        ['edit-instance', undefined],
      ],
      [memory, { memory: 'game-options', mods: 0 }, /-Xmx.*Settings › Game/, ['game-settings', undefined]],
      [unknown, { mods: 0 }, /downloads missing/, ['check-files']],
      [unknown, { mods: 0, serverMods: 'on' }, /Switch them off/, ['server-mods', 'check-files']],
      [
        refused,
        { options: ['java-settings', 'edit-instance'] },
        /^Empty those under Settings › Java/,
        ['java-settings', 'edit-instance', 'check-files'],
      ],
      [refused, { hasOwnJava: true }, /Choose Java for me/, ['java-settings']],
    ]
    for (const [log, own, first, actions] of cases) {
      // The defaults come first and the row's own values last, so the row wins. Reversing them
      // would give every row the same setup.
      const setup: Setup = {
        memory: 'settings',
        hasOwnJava: false,
        options: [],
        mods: 9,
        serverMods: 'none',
        ...own,
      }
      // The list of mods is empty although the setup speaks of nine. The advice therefore follows
      // the number in the setup, and no suspect can add a step of its own.
      const { fixes } = analyse(log, [], { setup })
      // With no steps at all, the empty text fails each of these patterns, so the test reports a
      // mismatch and doesn't stop at a missing object.
      assert.match(fixes[0]?.detail ?? '', first)
      // Comparing the whole list also fixes how many steps there are and in which order the player
      // should try them.
      assert.deepEqual(
        fixes.map(({ action }) => action),
        actions,
        JSON.stringify(own),
      )
    }
    // The mark needs the literal type true; without "as const" it would widen to boolean when the
    // object is built.
    const quests = { ...mod('pelto-quests', 'Pelto Quests'), isServerMod: true as const }
    // The frame has the words of the id pelto-quests as separate parts of its package, so the mod
    // is recognised without its id appearing as such.
    const log = crashReport('x', trace(NPE, ['smp.pelto.quests.Board.open']))
    const { suspects, fixes } = analyse(log, [...MODS, quests], {
      setup: { memory: 'settings', hasOwnJava: false, options: [], mods: 9, serverMods: 'on' },
    })
    // The mark has to travel from the mod to the suspect, and the first step changes with it: it
    // leads to the switch for the mods of the server, because that is where this mod comes from.
    assert.deepEqual([suspects[0]?.isServerMod, fixes[0]?.action], [true, 'server-mods'])
  })

  // Covers crashes whose general kind is known but for which a more exact title exists. A lack of
  // memory, for example, reads differently for the heap, for the space for classes and for the
  // graphics card.
  it('gives other advice where more is known than the kind of crash', () => {
    // Builds the same complaint about Java for whoever is passed in. If lantern asks for version
    // 21, a mod needs another Java; if Minecraft itself asks, the game was started with the wrong
    // one. The rest of the message is equal, so only the name can decide.
    const needsJava = (who: string) =>
      gameLog(`${line('ERROR', 'Incompatible mods found!', 'main')}
net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible!
\t - Mod ${who} 1.21 requires version 21 of 'Server VM' (java), but only the wrong version is present: 17!`)
    // Neighbouring rows often share an exception and differ in one detail. "Not in GZIP format"
    // means a world, or only part of one if a chunk was being loaded, whereas a missing END header
    // means a damaged file. Likewise, "Out of memory" in an OpenGL error is about the graphics
    // card and not about Java's memory. One row has its driver only in the native frames, below
    // the system library in which the crash happened.
    const cases: [log: string, title: RegExp][] = [
      [needsJava("'Lantern' (lantern)"), /^A mod needs another Java/],
      [needsJava("'Minecraft' (minecraft)"), /wrong Java$/],
      [
        'Error: LinkageError occurred while loading main class net.minecraft.client.main.Main\n\tjava.lang.UnsupportedClassVersionError: net/minecraft/client/main/Main (class file version 65.0)',
        /wrong Java$/,
      ],
      [
        crashReport(
          'x',
          trace('java.nio.file.FileSystemException: a.txt: Wird verwendet', ['com.lantern.A.b']),
        ),
        /^A file could not be opened$/,
      ],
      [crashReport('x', trace('java.lang.OutOfMemoryError: Metaspace')), /code of the mods/],
      [
        crashReport('x', trace('a.b.OpenGLException: Out of memory (1285)', ['com.lantern.Glow.on'])),
        /graphics card ran/,
      ],
      [
        crashReport('x', trace('a.b.LWJGLException: Pixel format not accelerated')),
        /can’t use the graphics card/,
      ],
      [
        '# A fatal error has been detected by the Java Runtime\n# Problematic frame:\n# C  [atio6axx.dll+0x1]',
        /driver crashed/,
      ],
      [
        '# A fatal error has been detected by the Java Runtime\n# Problematic frame:\n# C  [ntdll.dll+0x1]\n#\n\nNative frames: (C=native code)\nC  [ntdll.dll+0x1]\nC  [atio6axx.dll+0x2]\nV  [jvm.dll+0x3]\n',
        /driver crashed/,
      ],
      [
        crashReport('Stitching', trace('a.b.StitcherException: Unable to fit: a:b - size: 4096x4096')),
        /Pictures/,
      ],
      [
        crashReport(
          'x',
          trace('java.lang.RuntimeException: Chunk saved with newer version of minecraft! 2 > 1'),
        ),
        /newer version/,
      ],
      [crashReport('x', trace('java.util.zip.ZipException: Not in GZIP format')), /^A world couldn’t/],
      [
        crashReport('Loading chunk', trace('java.util.zip.ZipException: Not in GZIP format')),
        /^Part of a world/,
      ],
      [crashReport('x', trace('java.util.zip.ZipException: zip END header not found')), /file is damaged/],
      [
        'Exception in thread "main" java.lang.IllegalStateException: duplicate ASM classes found on classpath: a.jar, b.jar',
        /two versions of a library/,
      ],
      [
        'Exception in thread "main" jdk.internal.agent.AgentConfigurationError: java.rmi.server.ExportException: Port already in use: 9010',
        /port in your Java options/,
      ],
      [
        crashReport('x', trace('java.lang.OutOfMemoryError: Requested array size exceeds VM limit')),
        /far too/,
      ],
      [
        crashReport(
          'Manually triggered debug crash',
          trace('java.lang.Throwable: Manually triggered debug crash', ['com.lantern.Keys.press']),
        ),
        /on purpose/,
      ],
      [
        crashReport('x', trace('java.lang.NoSuchFieldError: field_1705', ['com.lantern.Glow.on'])),
        /doesn’t fit this game version/,
      ],
      [
        `${line('ERROR', 'Exception scanning lantern-fabric-1.4.2+mc1.20.1.jar', 'main')}
java.lang.IllegalArgumentException: Unsupported class file major version 65
${line('FATAL', 'Could not start Lantern', 'main')}\n${trace('java.lang.IllegalArgumentException: Unsupported class file major version 65')}`,
        /^A mod needs another Java/,
      ],
      [
        crashReport(
          'Loading Lantern',
          `${trace('java.lang.RuntimeException: Mod Loading has failed')}
Caused by: com.google.gson.JsonSyntaxException: Unterminated string\n\tat com.lantern.config.Colours.load(Colours.java:3)`,
        ),
        /its settings$/,
      ],
      [
        crashReport(
          'x',
          trace('java.lang.IllegalStateException: GLFW error before init: [0x1000C]Wayland: No position'),
        ),
        /open its window/,
      ],
      [
        crashReport(
          'x',
          'java.lang.ArrayIndexOutOfBoundsException: 0\n\tat org.lwjgl.opengl.LinuxDisplay.getAvailableDisplayModes(LinuxDisplay.java:951)',
        ),
        /found no screen/,
      ],
      [
        crashReport('x', trace('a.b.RemapException: Received unknown ids', ['com.lantern.Glow.on'])),
        /server has other mods/,
      ],
      [
        "*** Terminating app due to uncaught exception 'NSException', reason: 'Main Thread only'",
        /^Java itself crashed/,
      ],
      [
        'Aborting due to java.lang.OutOfMemoryError: Java heap space\n# A fatal error has been detected by the Java Runtime\n#  fatal error: OutOfMemory encountered: Java heap space',
        /^The game ran out of memory/,
      ],
      [
        '# A fatal error has been detected by the Java Runtime\n#  EXCEPTION_IN_PAGE_ERROR (0xc0000006) at pc=0x1\n# Problematic frame:\n# C  [zip.dll+0x1]',
        /^The drive/,
      ],
      [
        crashReport(
          'x',
          'java.io.EOFException\n\tat java.io.DataInputStream.readInt(DataInputStream.java:397)\n\tat net.minecraft.class_2861.<init>(class_2861.java:90)',
        ),
        /^A world/,
      ],
      [
        crashReport(
          'x',
          'java.lang.NoClassDefFoundError: com/mojang/datafixers/DataFixer\n\tat net.minecraft.client.main.Main.main(Main.java:90)',
        ),
        /^Part of the game/,
      ],
      [
        crashReport(
          'Stitching',
          'java.lang.ArithmeticException: / by zero\n\tat net.minecraft.class_1.a(class_1.java:3)',
        ),
        /use a picture$/,
      ],
      [
        crashReport(
          'x',
          trace('java.lang.RuntimeException: RTSS is not supported', ['com.lantern.Check.run']),
        ),
        /in the game’s way$/,
      ],
      [
        'ERROR: transport error 202: bind failed: Address already in use\nERROR: JDWP Transport dt_socket failed to initialize',
        /port in your Java options/,
      ],
    ]
    for (const [log, title] of cases) {
      const analysis = analyse(log, MODS)
      assert.match(analysis.title, title)
      // Most of these crashes aren't the fault of a mod, even if com.lantern stands in the trace.
      // The search is case-sensitive: only a log with "Lantern" written with a capital is exempt,
      // and its suspects aren't looked at here.
      if (!log.includes('Lantern')) assert.deepEqual(analysis.suspects, [], analysis.title)
    }
  })

  // The loader often knows exactly what is wrong and says so in the player's language. Its
  // sentence has to come first in the evidence, cleaned of what only clutters it, while the rule
  // and the mods are found without relying on English words.
  it('passes on what the mod loader says, for any loader and language', () => {
    // Wraps the lines in the way Fabric announces incompatible mods. The heading stays English,
    // and the rows supply the part that is translated.
    const fabric = (...lines: string[]) =>
      gameLog(`${line('ERROR', 'Incompatible mods found!', 'main')}
net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible with the game or each other!
${lines.join('\n')}`)
    // Writes a section of a report with the message in it. Further lines of the message are
    // indented one step deeper than the field, which shows where it ends: the mod version on the
    // normal level is no longer part of it. The parameter hides the imported mod helper inside
    // this function.
    const forge = (mod: string, ...lines: string[]) =>
      crashReport(
        'Mod loading error has occurred',
        'java.lang.Exception: Mod Loading has failed',
        `-- ${mod} --\nDetails:\n\tFailure message: ${lines.join('\n\t\t')}\n\tMod Version: 1`,
      )
    // Each row gives the log, the sentence to pass on, the rule and the mods. If Fabric offers a
    // solution, that is quoted and not the details below it. Paths shrink to the file name or
    // vanish in brackets, colour marks such as §e and §r go, and a line break becomes ". " between
    // sentences. After a colon the next bullet is attached instead: "compatible with:" and "-
    // create 6" turn into "compatible with: create 6". A lack of oil is an unmet dependency, but a
    // wrong version of the game or the loader is a mismatched version.
    const cases: [log: string, said: string, rule: string, mods: string[]][] = [
      [
        fabric(
          'A potential solution has been determined:',
          '\t - Install oil, version 2 or later.',
          'More details:',
          "\t - Mod 'Lantern' (lantern) 1.4.2 requires version 2 or later of oil, which is missing!",
        ),
        'Install oil, version 2 or later.',
        'unmet-dependency',
        ['lantern'],
      ],
      [
        fabric(
          'Eine mögliche Lösung wurde gefunden:',
          "\t - Ersetze 'Minecraft' (minecraft) 1.20.4 durch Version 1.20.1.",
          'Weitere Einzelheiten:',
          "\t - Mod 'Lantern' (lantern) 1.4.2 benötigt Version 1.20.1 von 'Minecraft' (minecraft)!",
        ),
        "Ersetze 'Minecraft' (minecraft) 1.20.4 durch Version 1.20.1.",
        'mismatched-version',
        ['lantern'],
      ],
      [
        fabric(
          'A potential solution has been determined:',
          "\t - Replace mod 'Sounds' (sounds) 1 (C:\\Users\\Ann\\mods\\s.jar) with any version that is compatible with:",
          '\t\t - create 6',
          'More details:',
          "\t - Mod 'Sounds' (sounds) 1 is incompatible with any version of mod 'Create' (create)!",
        ),
        "Replace mod 'Sounds' (sounds) 1 with any version that is compatible with: create 6",
        'mismatched-version',
        ['sounds', 'create'],
      ],
      [
        gameLog(`${line('FATAL', 'A critical error occurred', 'main')}
net.fabricmc.loader.discovery.ModResolutionException: Could not find required mod: lantern requires {oil @ [>=2]}`),
        'lantern requires {oil @ [>=2]}',
        'unmet-dependency',
        ['lantern'],
      ],
      [
        forge(
          'MOD lantern',
          '§eLantern§r benötigt §6oil§r 2 oder höher',
          '§7Derzeit ist §6oil§r nicht installiert',
        ),
        'Lantern benötigt oil 2 oder höher. Derzeit ist oil nicht installiert',
        'unmet-dependency',
        ['lantern'],
      ],
      [
        forge(
          'Mod loading issue',
          'File mods\\lantern-fabric-1.4.2+mc1.20.1.jar is a Fabric mod and cannot be loaded',
        ),
        'File lantern-fabric-1.4.2+mc1.20.1.jar is a Fabric mod and cannot be loaded',
        'mismatched-version',
        ['lantern'],
      ],
      [
        // Some loaders only announce the crash after they have given the reason.
        gameLog(`${line('ERROR', 'Found a duplicate mod lantern at [C:\\Users\\Ann\\mods\\lantern-fabric-1.4.2+mc1.20.1.jar, C:\\Users\\Ann\\mods\\b.jar]')}
${line('FATAL', 'Crash report saved to ./crash-reports/crash-1-fml.txt')}
`),
        'Found a duplicate mod lantern at [lantern-fabric-1.4.2+mc1.20.1.jar, b.jar]',
        'repeated-mods',
        ['lantern'],
      ],
      [
        crashReport(
          'Mod loading error has occurred',
          'net.minecraftforge.fml.LoadingFailedException: Loading errors encountered: [\n\tMod §elantern§r ist in mehreren Dateien: §6lantern-fabric-1.4.2+mc1.20.1.jar§r, §6b.jar§r\n]',
        ),
        'Mod lantern ist in mehreren Dateien: lantern-fabric-1.4.2+mc1.20.1.jar, b.jar',
        'repeated-mods',
        ['lantern'],
      ],
      [
        // The loader shows this message, and the player closes the window.
        gameLog(`${line('FATAL', 'Error during pre-loading phase')}
net.minecraftforge.fml.ModLoadingException: Mod §elantern§r requires §6forge§r §o43.1.38 or above§r
§7Currently, §6forge§r§7 is §o43.1.1
${line('FATAL', 'Crash report saved to ./crash-reports/crash-1-fml.txt')}
${line('INFO', 'Stopping!')}`),
        'Mod lantern requires forge 43.1.38 or above. Currently, forge is 43.1.1',
        'mismatched-version',
        ['lantern'],
      ],
    ]
    for (const [log, said, rule, mods] of cases) {
      const { evidence, signature, suspects } = analyse(log, MODS)
      // The entry must have this label and value and nothing else, and it must be the first. A
      // path left in the text would fail here, since the whole sentence is compared.
      assert.deepEqual(evidence[0], { label: 'The mod loader says', value: said })
      // The sentence itself serves as the message, because these rows have no name.
      assert.deepEqual([signature, suspects.map(({ modId }) => modId)], [rule, mods], said)
    }
  })

  // Java reports a broken archive without its name. The only hint is the error that was stored
  // with the mod when its file was read, so the analyser has to look at the list of mods and not
  // at the log.
  it('names the mod with a damaged file, which Java doesn’t tell', () => {
    const damaged = { ...mod('lantern', 'Lantern'), error: 'It ends too soon.' }
    const log = 'Exception in thread "main" java.util.zip.ZipException: zip END header not found'
    // The damaged mod is listed twice, the second time switched off. A disabled file isn't loaded
    // and can't have caused the crash, so just one suspect may come back.
    const { suspects } = analyse(log, [...MODS.slice(0, 3), damaged, { ...damaged, enabled: false }])
    assert.deepEqual(
      suspects.map(({ name, why }) => [name, why]),
      [['Lantern', 'Its file is damaged']],
    )
  })

  // Two files of one mod share their id and name. A list that said the same name twice wouldn't
  // tell the player which file to remove, so the file names are shown.
  it('names the files of two versions of a mod, which have the same name', () => {
    const newer = mod('lantern', 'Lantern')
    // The order is that of the log and also the one expected below, with version 1.4.1 first.
    const files = ['lantern-fabric-1.4.1.jar', newer.fileName]
    const log = gameLog(line('ERROR', `Found a duplicate mod lantern at [${files.join(', ')}]`, 'main'))
    // The installed mods are passed with the newer one first, so returning them in the order of
    // the list would fail.
    const { suspects } = analyse(log, [newer, { ...newer, fileName: 'lantern-fabric-1.4.1.jar' }], {
      hasCrashed: true,
    })
    // The older one is the first to go.
    assert.deepEqual(
      suspects.map(({ name }) => name),
      files,
    )
  })

  // Each error is close to another one that needs a different answer. What separates them may be
  // the class that is missing, a nested cause, the words of the message or a native method in the
  // trace.
  it('tells apart errors that look alike', () => {
    // Four rows start with a missing class. One of a mod is an unmet dependency, one of the game a
    // mismatched version, and one of the ASM library is blocked; "Could not initialize class"
    // means that the class was there but failed, so nothing is missing. Where the message is
    // translated, the frame decides: FileOutputStream.open0 means a locked file, writeBytes a full
    // disk and pread0 a failing one. The row with neoforged and forge.jar has both names on one
    // line, yet a class name and a file name don't make a mismatch.
    const cases: [error: string, rule: string][] = [
      ['java.lang.NoClassDefFoundError: org/oil/Api', 'unmet-dependency'],
      ['java.lang.NoClassDefFoundError: net/minecraft/class_4587', 'mismatched-version'],
      ['java.lang.NoClassDefFoundError: org/objectweb/asm/ClassVisitor', 'blocked-library'],
      ['java.lang.NoClassDefFoundError: Could not initialize class org.oil.Api', 'uncaught-exception'],
      [
        'java.lang.NoClassDefFoundError: org/oil/Api\nCaused by: java.lang.OutOfMemoryError: x',
        'insufficient-memory',
      ],
      [
        'java.lang.RuntimeException: in mixins.lantern.json:GlowMixin failed injection check',
        'mixin-failure',
      ],
      ['java.lang.IllegalStateException: net.neoforged.neoforge.Thing in forge.jar', 'uncaught-exception'],
      // Fabric runs the game with class names like these.
      ['net.minecraft.class_148: Rendering overlay', 'uncaught-exception'],
      ['net.minecraft.class_5125$class_5126: C:\\Home\\session.lock: already locked', 'file-locked'],
      ['java.util.zip.ZipException: zip END header not found', 'mod-load-error'],
      ['java.util.zip.ZipException: Not in GZIP format', 'broken-world'],
      ['java.lang.NoSuchMethodError: void org.oil.Api.pour()', 'stale-method'],
      ['java.lang.UnsatisfiedLinkError: Failed to locate library: lwjgl.dll', 'blocked-library'],
      ['java.net.BindException: Address already in use: bind', 'port-in-use'],
      ['java.nio.file.InvalidPathException: Illegal char <?> at index 9: C:\\Home\\???', 'unreadable-path'],
      [
        'java.lang.IllegalAccessError: class a.B cannot access class sun.c.D because module java.base does not export sun.c to it',
        'jvm-start-failure',
      ],
      ['java.lang.RuntimeException: Mixin transformation of net.minecraft.class_7 failed', 'mixin-failure'],
      [
        'java.lang.NoSuchFieldError: a\n\tat net.optifine.Config.a(Config.java:1)\n\tat org.embeddium.sodium.World.b(World.java:2)',
        'optifine-conflict',
      ],
      // Messages from the system are in the player's language.
      [
        'java.io.FileNotFoundException: D:\\options.txt (Accès refusé)\n\tat java.base/java.io.FileOutputStream.open0(Native Method)',
        'file-locked',
      ],
      [
        'java.io.IOException: Zu wenig Platz\n\tat java.base/java.io.RandomAccessFile.writeBytes(Native Method)',
        'full-disk',
      ],
      [
        'java.io.IOException: Erreur d’entrée/sortie\n\tat java.base/sun.nio.ch.FileDispatcherImpl.pread0(Native Method)',
        'failing-disk',
      ],
      [
        "java.lang.RuntimeException: Could not execute entrypoint stage 'main' due to errors, provided by 'lantern'!\n\tat net.fabricmc.loader.impl.FabricLoaderImpl.lambda$invokeEntrypoints$2(FabricLoaderImpl.java:388)",
        'mod-load-error',
      ],
    ]
    // No mods are passed, so the rule has to follow from the error alone. The description "x"
    // gives nothing away.
    for (const [error, rule] of cases) assert.equal(analyse(crashReport('x', error)).signature, rule, error)
    // The description contains words that belong to three rules: ticking, memory and connection.
    // None of them may count by itself here, and the exception is left as the only thing known.
    const alone = crashReport('Ticking memory connection', trace(NPE))
    assert.equal(analyse(alone).signature, 'uncaught-exception')
    // Java's starter translates its own words, but not the exception after them. The German and
    // the Chinese text therefore have to be recognised by the exception and the main class that it
    // names.
    for (const words of [
      'Fehler: Hauptklasse konnte nicht geladen werden\nUrsache',
      '错误: 找不到主类\n原因',
    ]) {
      const log = `${words}: java.lang.ClassNotFoundException: net.minecraft.client.main.Main`
      assert.equal(analyse(log).signature, 'jvm-start-failure')
    }
  })

  // The shared text has to be complete with the poorest input, because it is made for asking
  // others for help, and a gap there should be visible.
  it('writes a report to share, even if there was nothing to analyse', () => {
    const analysis = analyse(crashReport('x', trace(NPE, ['dev.alex.create.Belt.tick'])), MODS)
    // The name is empty, the count is zero and the loader is left out. The empty name still gets
    // its line, the zero is printed as a number, and only the missing loader becomes "unknown". A
    // check for truthiness would lose the zero.
    const text = toShareText(analysis, { instanceName: '', version: '1.20.1', modCount: 0 })
    for (const part of [
      'Instance: \n',
      'Mod loader: unknown\n',
      'Enabled mods: 0\n',
      '- Create (create-fabric-',
      analysis.title,
    ]) {
      assert.ok(text.includes(part), part)
    }
    // The last step of the advice ends the text, without a line break after it. This also shows
    // that the list of steps wasn't cut short.
    assert.equal(
      text.split('\n').at(-1),
      `- ${analysis.fixes.at(-1)?.label}: ${analysis.fixes.at(-1)?.detail}`,
    )
    // A log can be absent, empty or nothing but white space. In the last value the words would
    // match a rule, but 4001 line breaks follow them, so they lie before the last 4000 lines, and
    // what remains to be read is blank.
    for (const nothing of [undefined, null, '', ' \n\t\n', `Mixin apply failed${'\n'.repeat(4001)}`]) {
      const { empty, signature } = analyse(nothing)
      // The mark for an empty log is separate from the signature, which is also null when a log
      // was read and no rule matched.
      assert.deepEqual([empty, signature], [true, null])
    }
    // Here the second argument is left out entirely. There are no steps to list, so the text ends
    // with the cause and a line break.
    assert.ok(toShareText(analyse('')).endsWith(`${analyse('').cause}\n`))
  })

  // The excerpt is a choice of lines from the report. The description, the error, its frames and
  // the type of the creature help to explain a crash; the name of the creature and the list of
  // players don't, and may tell something about people.
  it('gives the assistant nothing that isn’t about the crash', () => {
    const details = `-- Entity being ticked --
Details:
	Entity Type: create:belt (dev.alex.create.Belt)
	Entity Name: Anna’s boat
	All players: 1 total; [Anna]`
    // The report is put into a game log, so the excerpt must also leave out all the messages
    // before it.
    const log = gameLog(crashReport('Ticking entity', 'a.b.Error: Oh\n\tat a.b.C.d(C.java:1)', details))
    // Calls the module directly, since an excerpt isn't an analysis and adds nothing to the
    // record. Empty lines are dropped before the comparison and may stand anywhere. The headings
    // of the details are expected to be gone too, while the tabs before the lines that are kept
    // must remain.
    assert.deepEqual(crashAnalyzer.crashExcerpt(log).split('\n').filter(Boolean), [
      'Description: Ticking entity',
      'a.b.Error: Oh',
      '\tat a.b.C.d(C.java:1)',
      '\tEntity Type: create:belt (dev.alex.create.Belt)',
    ])
  })

  // Has to stay below the tests whose crashes it records. Run alone, it would find both sets
  // empty, because they are filled only as a side effect of the other tests.
  it('explains all of these crashes as written', () => {
    // All advice comes first and the single crashes after it, with a blank line between the
    // entries. Any change to a title, cause, step, score or reason alters this text, even where no
    // assertion above looks at it.
    compareWithRecord(EXPLANATIONS, `${[...advice, ...crashes].join('\n\n')}\n`)
  })

  // Guards against patterns that try the same text again and again. Each word is the beginning of
  // something the analyser looks for, repeated so that a match can start in very many places and
  // never gets finished.
  it('stays fast if the log is full of the words that it looks for', () => {
    for (const word of ['forge ', 'mod id ', '\tat a.', "('", 'mod requires ']) {
      // The quotient is rarely whole, and repeat drops the fraction: "forge " has 6 characters,
      // 1000 / 6 gives 166 repetitions, and so a line has 996 characters. That makes 4000 lines of
      // just under or exactly 1000 characters.
      const lines = Array<string>(4000).fill(word.repeat(1000 / word.length))
      // The first log is one single line of about four million characters, which a limit on the
      // number of lines can't shorten. The second keeps 3900 separate lines inside a report, so
      // they are read as part of the crash.
      for (const log of [lines.join(''), crashReport('x', lines.slice(100).join('\n'))]) {
        // Measures processor time and not the time on the clock, so a busy computer that lets the
        // test wait doesn't make it fail.
        const before = process.cpuUsage()
        analyse(log, MODS, { hasCrashed: true })
        // The value is in microseconds, so each analysis may use up to 2.5 seconds. That is
        // generous for work that grows in step with the length of the log, but far too little for
        // work that grows with its square.
        assert.ok(process.cpuUsage(before).user < 2_500_000, word)
      }
    }
  })
})
