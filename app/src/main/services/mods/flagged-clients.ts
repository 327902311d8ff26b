/**
 * Clients that the launcher keeps switched off, because the network's servers ban them, and tools that it
 * only warns about.
 *
 * A match disables a mod, so no pattern may be an ordinary word: `future` and `flux` are also in the names of
 * harmless mods. A pattern of two words also matches if its first word is only the end of another one
 * (`anticheat client`).
 */
import type { FlaggedClient, TrustedPackage } from '../../../shared/records/mods.js'

/**
 * The order of the rows matters, because `detectFlagged` returns the first one that matches. A jar
 * named `xrayclient` matches the pattern of that name under `hacked-client` and is blocked. The
 * `xray` tool would match it too, since `client` is among the attached words, but would only warn,
 * so the tools have to stay last. Patterns may hold only letters, digits and single spaces: the
 * searched text has a space for every other character except slashes, so a hyphen would never
 * match. `Wurst-Client-v7.jar` becomes `wurst client v7 jar`, which contains `wurst client v7`.
 */
export const FLAGGED_CLIENTS: readonly FlaggedClient[] = [
  client('wurst', 'Wurst', 'wurstclient', 'wurst client v7', 'wurst client v6'),
  client('wurst-plus', 'Wurst+', 'wurstplus', 'wurst plus'),
  client('meteor', 'Meteor Client', 'meteorclient', 'meteor client'),
  client('meteor-rejects', 'Meteor Rejects', 'meteorrejects', 'meteor rejects'),
  client('trouser-streak', 'Trouser Streak', 'trouserstreak', 'trouser streak'),
  client('venomhack', 'Venomhack', 'venomhack', 'venom hack'),
  client('liquidbounce', 'LiquidBounce', 'liquidbounce', 'liquid bounce'),
  client('impact', 'Impact', 'impactclient', 'impactdevelopment'),
  client('aristois', 'Aristois', 'aristois'),
  client('future', 'Future Client', 'futureclient', 'future client'),
  client('rusherhack', 'RusherHack', 'rusherhack'),
  client('sigma', 'Sigma', 'sigmaclient', 'sigma client'),
  client('inertia', 'Inertia', 'inertiaclient', 'inertia client'),
  client('bleachhack', 'BleachHack', 'bleachhack', 'bleach hack'),
  client('kami-blue', 'KAMI Blue', 'kamiblue', 'kami blue'),
  client('lambda', 'Lambda Client', 'lambdaclient', 'lambda client'),
  client('phobos', 'Phobos', 'phobosclient', 'phobos client'),
  client('earthhack', '3arthh4ck', '3arthh4ck', 'earthhack'),
  client('oyvey', 'OyVey', 'oyvey', 'oyveyplus'),
  client('seppuku', 'Seppuku', 'seppukumod', 'seppuku client'),
  client('konas', 'Konas', 'konasclient'),
  client('salhack', 'SalHack', 'salhack'),
  client('forgehax', 'ForgeHax', 'forgehax'),
  client('thunderhack', 'ThunderHack', 'thunderhack'),
  client('mathax', 'MatHax', 'mathax'),
  client('gamesense', 'GameSense', 'gamesenseclient'),
  client('boze', 'Boze', 'bozeclient', 'boze client'),
  client('wolfram', 'Wolfram', 'wolframclient', 'wolfram client'),
  client('nodus', 'Nodus', 'nodusclient', 'nodus client'),
  client('huzuni', 'Huzuni', 'huzuni'),
  client('weepcraft', 'Weepcraft', 'weepcraft'),
  client('vape', 'Vape', 'vapeclient', 'vape client', 'vapev4', 'vapelite'),
  client('raven', 'Raven B', 'ravenbplus', 'ravenbs'),
  client('novoline', 'Novoline', 'novoline'),
  client('rise', 'Rise', 'riseclient'),
  client('tenacity', 'Tenacity', 'tenacityclient'),
  client('exhibition', 'Exhibition', 'exhibitionclient'),
  client('astolfo', 'Astolfo', 'astolfoclient'),
  client('zeroday', 'Zeroday', 'zerodayclient'),
  client(
    'smaller-clients',
    'A hacked client',
    ...['jigsawclient', 'fluxclient', 'abyssclient', 'pyroclient', 'cosmosclient', 'aresclient'],
    'doomsdayclient',
  ),

  row('cracked', 'tlauncher', 'TLauncher', 'tlauncher', 'tlauncherorg', 'tlmods'),
  row('cracked', 'cracked-client', 'A cracked client', 'crackedclient', 'cracked client', 'crackedminecraft'),

  row(
    'generic',
    'hacked-client',
    'A hacked client',
    ...['hackedclient', 'hacked client', 'hackclient', 'cheatclient', 'cheatingclient', 'hackmenu'],
    ...['hackedminecraft', 'hacked minecraft', 'minecrafthacks', 'minecraft hacks', 'minecraftcheats'],
    ...[
      'minecraft cheats',
      'anarchyclient',
      'griefclient',
      'griefingclient',
      'bypassclient',
      'exploitclient',
    ],
    ...['injectionclient', 'injectedclient', 'hvhclient', 'skidclient', 'selfdestructclient', 'xrayclient'],
  ),
  row('generic', 'ghost-client', 'A ghost client', 'ghostclient', 'ghosthack', 'legitclient'),
  row('generic', 'fighting-hacks', 'A fighting hack', 'killaura', 'triggerbot', 'aimbot', 'multiaura'),
  row('generic', 'crystal-hacks', 'A crystal hack', 'crystalaura', 'autocrystal', 'anchoraura', 'bedaura'),
  row(
    'generic',
    'movement-hacks',
    'A movement hack',
    ...['flyhack', 'speedhack', 'jesushack', 'spiderhack', 'nofallhack', 'nukerhack'],
  ),
  row(
    'generic',
    'account-thief',
    'An account thief',
    ...['sessionstealer', 'tokenlogger', 'tokengrabber', 'sessionlogger'],
  ),
  row('generic', 'server-crasher', 'A server crasher', 'servercrasher', 'server crasher', 'crashclient'),
  row('utility', 'duplication', 'A duplication tool', 'dupehack', 'dupeclient', 'duplicationexploit'),

  tool('xray', 'X-ray', 'xray', 'advancedxray', 'xrayultimate'),
  tool('baritone', 'Baritone', 'baritone', 'cabaletta', 'altoclef'),
  tool('autoclicker', 'An autoclicker', 'autoclicker', 'auto clicker', 'autoclick'),
  tool('seedcracker', 'SeedCracker', 'seedcracker', 'seedcrackerx', 'seed cracker'),
  tool('printer', 'A schematic printer', 'litematicaprinter', 'litematica printer', 'schematicaprinter'),
  tool('world-downloader', 'World Downloader', 'worlddownloader', 'world downloader', 'wdl'),
]

/** Packages that are never flagged. */
export const TRUSTED_PACKAGES: readonly TrustedPackage[] = [
  {
    id: 'modmenu',
    label: 'Mod Menu',
    what: 'Lists the installed mods inside the game and opens their settings.',
    homepage: 'https://modrinth.com/mod/modmenu',
    license: 'MIT',
    modId: 'modmenu',
    namespaces: ['com/terraformersmc/modmenu'],
    sha1: ['0a7c7ac1dd5360ef735ca1e782540ec45c4fc3c8'],
  },
]

/**
 * Everything after the label becomes a pattern, and the first pattern that matches is reported as
 * the evidence. One word has to equal a whole word of the jar's names or folders, with at most one
 * of the usual words attached. That is why `tlauncherorg` stands beside `tlauncher`: `org` isn't
 * among the attached words. Without any pattern, a row would never match.
 */
function row(kind: FlaggedClient['kind'], id: string, label: string, ...patterns: string[]): FlaggedClient {
  // The severity is left out on purpose. `detectFlagged` fills in `block` when it's undefined, so
  // each row made here switches a mod off unless the caller adds another severity, as `tool` does.
  return { id, label, patterns, kind }
}

/**
 * For clients known by a name of their own. If the bare name is an ordinary word, only longer
 * forms belong in the patterns: `rise` is listed as `riseclient`, so a mod that merely has `rise`
 * in its name stays on.
 */
function client(id: string, label: string, ...patterns: string[]): FlaggedClient {
  return row('client', id, label, ...patterns)
}

/** Some servers allow these, so they are only reported and stay on. */
function tool(id: string, label: string, ...patterns: string[]): FlaggedClient {
  // The severity makes the difference here, not the kind: the `duplication` row is also of the
  // kind `utility`, yet it blocks because it has no severity. `isBlocking` is false for `advisory`
  // only. The severity comes after the spread, so it would win even if `row` began to set one.
  return { ...row('utility', id, label, ...patterns), severity: 'advisory' }
}
