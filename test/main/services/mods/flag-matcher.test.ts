/*
 * Tests how jars are matched against the table of banned clients, and when a jar passes as a known
 * package. A jar is described by its names alone: file, id, title, authors and paths inside it.
 * `flagOf` turns them into the form that is searched and returns the hit, if there is one. The
 * real tables are used, not samples, so a change to them can make a test here fail. Most checks
 * are lists of cases, so a new case is a new row.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  buildHaystack,
  detectFlagged,
  isBlocking,
  isTrustedPackage,
  type JarNames,
  matchesPattern,
  tokenize,
} from '#app/main/services/mods/flag-matcher.js'
import { FLAGGED_CLIENTS, TRUSTED_PACKAGES } from '#app/main/services/mods/flagged-clients.js'
import { POPULAR_MODS } from './popular-mods.js'

const flagOf = (jar: JarNames) => detectFlagged(FLAGGED_CLIENTS, buildHaystack(jar))

/** A jar that has this name in every possible place. */
function jarCalled(name: string): JarNames {
  // Ids are written with underscores, and packages without any separator: `some-mod` becomes
  // `some_mod` and `somemod`.
  const id = name.replaceAll('-', '_')
  const word = name.replaceAll('-', '')
  return {
    fileName: `${name}-fabric-1.21.1-2.0.4.jar`,
    modId: id,
    modName: name.replaceAll('-', ' '),
    authors: ['Someone', word],
    entryNames: [
      'fabric.mod.json',
      `assets/${id}/textures/block/stone.png`,
      `${word}/client/Main.class`,
      `net/${word}/client/Main.class`,
      `com/someone/${word}/client/gui/Screen.class`,
      `client/${word}/Main.class`,
    ],
  }
}

test('the table of banned clients is valid: every pattern consists of words, and every id is unique', () => {
  const patterns = FLAGGED_CLIENTS.flatMap(row => row.patterns)
  // Both sizes are fixed here, so adding or removing a row or a pattern also needs new numbers.
  assert.deepEqual([FLAGGED_CLIENTS.length, patterns.length], [56, 146])
  assert.equal(new Set(FLAGGED_CLIENTS.map(({ id }) => id)).size, FLAGGED_CLIENTS.length)
  // Text is split into words before it is compared, so a pattern with a hyphen would match
  // nothing, like `a-b` further down.
  assert.deepEqual(
    patterns.filter(pattern => !/^[a-z0-9]+( [a-z0-9]+)*$/.test(pattern)),
    [],
  )
  assert.equal(FLAGGED_CLIENTS.filter(({ severity }) => severity === 'advisory').length, 6)
})

test('no ordinary mod is switched off, even if its name is similar to a client’s', () => {
  // An empty or shortened list would let the check below pass without testing much.
  assert.ok(new Set(POPULAR_MODS).size > 1000, `only ${new Set(POPULAR_MODS).size} names`)
  const blocked = POPULAR_MODS.flatMap(name => {
    const hit = flagOf(jarCalled(name))
    // A hit that doesn't block is allowed here. What counts is whether the mod would be switched
    // off.
    return isBlocking(hit) ? [`${name}: ${hit?.evidence}`] : []
  })
  assert.deepEqual(blocked, [])
})

test('clients are recognised by any part of their jar that still has their name', () => {
  // `undefined` means that no client may be found. The position matters: a name is found below two
  // folders (`com/matt/`) but not below three (`a/b/c/`), and not in entry 3001 after 3000 others.
  const cases: [JarNames, string | undefined][] = [
    [{ fileName: 'Wurst-Client-v7.46-MC1.21.jar' }, 'wurst'],
    [{ fileName: 'perfectly-normal.jar', entryNames: ['net/wurstclient/WurstClient.class'] }, 'wurst'],
    [{ fileName: 'meteor-client-0.5.8.jar', modId: 'meteor-client' }, 'meteor'],
    [{ fileName: 'x.jar', modId: 'meteorclientv2' }, 'meteor'],
    [{ fileName: 'thesalhack.jar' }, 'salhack'],
    [{ fileName: 'LiquidBounce.jar' }, 'liquidbounce'],
    [{ fileName: 'a.jar', entryNames: ['com/matt/forgehax/Helper.class'] }, 'forgehax'],
    [{ fileName: 'a.jar', entryNames: ['assets/meteor-client/icon.png'] }, 'meteor'],
    // Ordinary words that happen to follow one another in a path.
    [
      { fileName: 'a.jar', entryNames: ['net/meteor/client/Main.class', 'dev/boze/client/A.class'] },
      undefined,
    ],
    [{ fileName: 'a.jar', entryNames: ['net/meteor/A.class', 'client/meteor/A.class'] }, undefined],
    [{ fileName: 'a.jar', entryNames: ['a/b/c/forgehax/Helper.class'] }, undefined],
    [{ fileName: 'a.jar', entryNames: Array(3000).fill('x/A.class').concat('salhack/A.class') }, undefined],
    [{ fileName: 'advanced-xray-fabric.jar' }, 'xray'],
  ]
  for (const [jar, id] of cases) assert.equal(flagOf(jar)?.id, id, jar.fileName ?? '')
  assert.equal(isBlocking(flagOf({ fileName: 'xray.jar' })), false)
  assert.equal(isBlocking(flagOf({ fileName: 'Aristois.jar' })), true)
  assert.equal(isBlocking(null), false)
})

test('single words have to match completely or with a usual addition, but two words also match inside others', () => {
  assert.deepEqual(tokenize('Foo_Bar-2.jär'), ['foo', 'bar', '2', 'j', 'r'])
  // Text, pattern and whether they match. `ab cd` is found across the hyphen of `xab-cdy`, but not
  // across a slash, nor in the single word `abcd`. An addition like `ghost` counts before the
  // word, not after it.
  const cases: [string, string, boolean][] = [
    ['abcv2', 'abc', true],
    ['v2abc', 'abc', true],
    ['ghostabc', 'abc', true],
    ['abcghost', 'abc', false],
    ['abcd', 'abc', false],
    ['xab-cdy', 'ab cd', true],
    ['ab/cd', 'ab cd', false],
    ['abcd', 'ab cd', false],
    ['a-b', 'a-b', false],
    ['abc', ' ', false],
    ['---', 'abc', false],
  ]
  for (const [text, pattern, expected] of cases) {
    assert.equal(matchesPattern(text, [pattern]), expected, `${pattern} in ${text}`)
  }
})

test('a package is trusted only if all of its classes are its own', () => {
  const own = ['com/terraformersmc/modmenu/ModMenu.class', 'assets/modmenu/icon.png']
  const trusts = (id: string | null, entryNames: string[]) =>
    isTrustedPackage(TRUSTED_PACKAGES, { id, entryNames })
  assert.equal(trusts('ModMenu', own)?.evidence, '1 class below com/terraformersmc/modmenu')
  // Each row breaks one condition: a class outside the package, a folder that merely starts with
  // the same letters (`modmenus`), no class at all, a different id, no id.
  for (const [id, names] of [
    ['modmenu', [...own, 'net/wurstclient/A.class']],
    ['modmenu', [...own, 'com/terraformersmc/modmenus/A.class']],
    ['modmenu', ['assets/modmenu/icon.png']],
    ['other', own],
    [null, own],
  ] as const) {
    assert.equal(trusts(id, [...names]), null)
  }
  const [sha1 = ''] = TRUSTED_PACKAGES[0]?.sha1 ?? []
  const jar = { id: 'modmenu', entryNames: own }
  // The hash is also recognised in capitals, and `exact` tells this match from one by package.
  assert.equal(isTrustedPackage(TRUSTED_PACKAGES, jar, { sha1: sha1.toUpperCase() })?.exact, true)
})
