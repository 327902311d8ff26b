// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the game's own placeholders

import assert from 'node:assert/strict'
import { test } from 'node:test'
import * as rules from '#app/main/services/minecraft/install/rules.js'
import type { VersionRule, VersionRuleContext } from '#app/main/services/minecraft/types.js'
import { onMachine } from '../machine.js'

const allow = { action: 'allow' }
const allowMac = { action: 'allow', os: { name: 'osx' } }
const disallowMac = { action: 'disallow', os: { name: 'osx' } }

function machine(name: string, arch = 'x64', version = '10.0.19045'): VersionRuleContext {
  return { os: { name, arch, version, platform: name }, features: { is_demo_user: true } }
}

test('the last matching rule decides', () => {
  const cases: [string, VersionRule[] | undefined, { mac: boolean; linux: boolean }][] = [
    ['no rules', undefined, { mac: true, linux: true }],
    ['an empty list', [], { mac: true, linux: true }],
    ['only for macOS', [allowMac], { mac: true, linux: false }],
    ['everywhere but on macOS', [allow, disallowMac], { mac: false, linux: true }],
    ['an exception that is overruled', [disallowMac, allow], { mac: true, linux: true }],
    ['an unknown action', [{ action: 'perhaps' }], { mac: false, linux: false }],
  ]
  for (const [name, list, expected] of cases) {
    const result = {
      mac: rules.evaluateRules(list, machine('osx')),
      linux: rules.evaluateRules(list, machine('linux')),
    }
    assert.deepEqual(result, expected, name)
  }
})

test('a rule can ask for a processor, a release of the system and launch features', () => {
  const windows = machine('windows')
  const cases: [Omit<VersionRule, 'action'>, VersionRuleContext, boolean][] = [
    [{ os: { arch: 'x86' } }, machine('windows', 'x86'), true],
    [{ os: { arch: 'x86' } }, windows, false],
    [{ os: { name: 'windows', version: '^10\\.' } }, windows, true],
    [{ os: { name: 'windows', version: '^10\\.' } }, machine('windows', 'x64', '6.1.7601'), false],
    [{ os: { version: '(' } }, windows, false],
    [{ os: { versionRange: { min: '10.0.17134' } } }, windows, true],
    [{ os: { versionRange: { min: '10.0.17134' } } }, machine('windows', 'x64', '10.0.9200'), false],
    [{ os: { versionRange: { max: '10.0.17134' } } }, windows, false],
    [{ os: { versionRange: { max: '10.0.17134' } } }, machine('windows', 'x64', '6.3.9600'), true],
    [{ features: { is_demo_user: true } }, windows, true],
    [{ features: { has_custom_resolution: true } }, windows, false],
    [{ features: { has_custom_resolution: false } }, windows, true],
  ]
  for (const [rule, context, expected] of cases) {
    const message = `${JSON.stringify(rule)} on ${JSON.stringify(context.os)}`
    assert.equal(rules.evaluateRules([{ ...allow, ...rule }], context), expected, message)
  }
})

test('every system has the name and natives that the game maker uses for it', async () => {
  const old = {
    name: 'a:b:1',
    natives: { linux: 'natives-linux', osx: 'natives-osx', windows: 'win-${arch}' },
  }
  const cases = [
    ['linux', 'x64', 'linux', 'x64', 'natives-linux', null],
    ['linux', 'arm64', 'linux', 'arm64', 'natives-linux', 'arm64'],
    ['freebsd', 'x64', 'linux', 'x64', 'natives-linux', null],
    ['win32', 'x64', 'windows', 'x64', 'win-64', null],
    ['win32', 'ia32', 'windows', 'x86', 'win-32', 'x86'],
    ['win32', 'arm64', 'windows', 'arm64', 'win-arm64', 'arm64'],
    ['darwin', 'arm64', 'osx', 'arm64', 'natives-osx', 'arm64'],
  ] as const
  for (const [platform, processor, name, arch, classifier, family] of cases) {
    const context = await onMachine(platform, processor, () => rules.buildContext({ is_demo_user: true }))
    assert.deepEqual([context.os.name, context.os.arch], [name, arch])
    assert.equal(rules.nativeClassifier(old, context), classifier)
    assert.equal(rules.wantedNativeArch(context), family)
    assert.deepEqual([context.features.is_demo_user, context.features.has_custom_resolution], [true, false])
  }
})

test("a native library's classifier ends with the processor", () => {
  const cases = {
    'natives-macos-arm64': 'arm64',
    'natives-linux-aarch_64': 'arm64',
    'natives-windows-x86': 'x86',
    'natives-windows-32': 'x86',
    'natives-windows-x86_64': null,
    'natives-windows-64': null,
    'natives-macos-patch': null,
  }
  for (const [classifier, arch] of Object.entries(cases)) {
    assert.equal(rules.nativeArch(classifier), arch, classifier)
    assert.equal(rules.isNativeLibrary({ name: `org.lwjgl:lwjgl:3.4.1:${classifier}` }), true)
  }
  // These belong on the class path.
  assert.equal(rules.isNativeLibrary({ name: 'org.lwjgl:lwjgl:3.4.1:unsafe' }), false)
  assert.equal(rules.isNativeLibrary({ name: 'io.netty:netty-epoll:4.2.7:linux-x86_64' }), false)
})
