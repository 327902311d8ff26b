/**
 * Before a text leaves the computer, this removes everything that shows who the player is, and where and with
 * whom they play.
 */
import { homedir } from 'node:os'
import { maskTokens } from '../util/mask-tokens.js'
import * as accounts from './accounts/index.js'
import * as instances from './instances.js'
import { paths } from './paths.js'
import * as servers from './servers/index.js'
import * as settings from './settings.js'

/** Shorter names also occur inside ordinary words. */
const MIN_NAME = 3

/** Only the last part of longer paths is kept: it names a mod or a file of the game. */
const PATHS: readonly RegExp[] = [
  /\b[A-Za-z]:[\\/][^\n"'<>|:*?]*[\\/]/g,
  /~[\\/](?:[^\n"'<>|:*?]*[\\/])?/g,
  /(?<![\w.)\]>~/-])\/(?![/\s])(?:[^\n"'<>|:*?/]+\/)+/g,
]
// A pattern that could begin anywhere in a long text looks behind first, or looks only this far: otherwise it takes the
// square of its length.
const PLACES: readonly [pattern: RegExp, instead: string][] = [
  // Players and creatures, with their world and position: `LocalPlayer['Ann'/12, l='ServerLevel[Home]',
  // x=1.5, y=64]`.
  [/\['[^'\n]{0,200}'\/\d+, l='[^'\n]{0,200}'[^\]\n]{0,200}\]/g, ''],
  [/\b(\w+Level)\[[^\]\n]{0,200}\]/g, '$1'],
  [/\b(saves[\\/])[^\\/\n"']+/g, '$1world'],
  [/(?<![\w.+-])[\w.+-]+@[\w-]+\.[\w.-]+/g, '[address]'],
  [/(?:(?<![\w.-])[\w.-]+\/)?(?<![\d.])(?:\d{1,3}\.){3}\d{1,3}(?::\d+)?(?![\d.])/g, '[address]'],
  [/(?<![\w.-])[\w.-]*\.(?!(?:java|kt|scala|groovy|js)\b)[a-z]{2,}:\d{2,5}\b/gi, '[address]'],
  [/\b(UnknownHostException: |Connecting to )[^\s,]+/g, '$1[address]'],
  [
    /(?<![\w:.])(?=[23f])(?:(?:[\da-f]{1,4}:){7}|(?:[\da-f]{1,4}:){1,6}(?::[\da-f]{1,4}){0,5}:)[\da-f]{1,4}(?![\w:])/g,
    '[address]',
  ],
  [/(--[ux]uid\b[\s,=]+)[\da-f]{16,32}\b/gi, '$1[id]'],
  [/\b(USER(?:NAME)?|LOGNAME|user\.name)=.*/g, '$1=someone'],
  [/\b[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}\b/gi, '[id]'],
]

/** For texts that the player writes: removes sign-in tokens, and folders that contain the player's name. */
export function withoutSecrets(text: string): string {
  const folders = [paths.root, homedir()].flatMap(folder =>
    folder && folder.length > 1
      ? [folder, folder.replaceAll('\\', '/'), folder.replaceAll('\\', '\\\\')]
      : [],
  )
  const clean = folders.reduce((rest, folder) => rest.replaceAll(folder, '~'), text)
  // The folders of other users, or of this one in another spelling.
  return maskTokens(clean).replace(
    /((?:[A-Za-z]:)?(?<![\\/])[\\/]+(?:Users|home)[\\/]+)(?:[^\\/\n:"'<>|]{1,60}(?=[\\/])|[^\\/\s:"']+)/gi,
    '$1someone',
  )
}

/**
 * For logs and reports: also removes names, addresses, worlds and paths. `names` are names that the launcher
 * doesn't know.
 */
export function withoutPersonalData(text: string, names: readonly string[] = []): string {
  const placeless = PLACES.reduce(
    (rest, [pattern, instead]) => rest.replace(pattern, instead),
    withoutSecrets(text),
  )
  const pathless = PATHS.reduce((rest, path) => rest.replace(path, ''), placeless)
  return known(names).reduce(
    (rest, [name, instead]) =>
      rest.replace(new RegExp(`(?<!\\w)${name.replace(/[^\w\s]/g, '\\$&')}(?!\\w)`, 'gi'), instead),
    pathless,
  )
}

/** All names to remove, longest first, because one name may be part of another. */
function known(names: readonly string[]): [name: string, instead: string][] {
  const players = accounts.list().accounts.flatMap(({ name, uuid }) => [name, uuid, uuid.replaceAll('-', '')])
  const hosts = [
    ...servers.list().map(({ host }) => host),
    ...instances.list().map(({ autoConnect }) => autoConnect),
    settings.all().minecraft.autoConnect,
  ]
  return [
    ...players.map((name): [string, string] => [name, '[player]']),
    ...names.map((name): [string, string] => [name, '[name]']),
    ...hosts.map((host): [string, string] => [host ?? '', '[address]']),
  ]
    .filter(([name]) => name.length >= MIN_NAME)
    .sort(([one], [other]) => other.length - one.length)
}
