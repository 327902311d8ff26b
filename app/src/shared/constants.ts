/** The build puts in the one from `package.json`. */
const VERSION: string = '0.0.0'

export const APP = {
  name: 'PeltoLauncher',
  shortName: 'Pelto',
  id: 'pelto-launcher',
  version: VERSION,
  userAgent: `PeltoLauncher/${VERSION}`,
  /** Scheme of the page's own files. */
  protocol: 'app',
  /** Address of the page, without a trailing slash. */
  origin: 'app://launcher',
  /** Both are empty until the network's owners publish them. Until then, the pages hide their buttons. */
  website: '',
  discordInvite: '',
  /**
   * Empty until the network's owners register an application. Until then, linking and rich presence are off.
   */
  discordAppId: '',
}

/**
 * The launcher's own back-end service. This name never resolves, so everything that needs the service works
 * as if offline until a real address is set.
 */
export const API = {
  defaultBase: 'https://api.pelto.invalid',
  /** No launcher asks these. */
  hosts: {
    usage: 'https://usage.pelto.invalid',
    tamper: 'https://tamper.pelto.invalid',
    admin: 'https://admin.pelto.invalid',
  },
  /** Appended unchanged to the base address. */
  routes: {
    install: '/v1/reports/install',
    session: '/v1/reports/session',
    login: '/v1/reports/login',
    discord: '/v1/reports/discord',
    badge: '/v1/reports/badge',
    tamper: '/v1/reports/tamper',
    crash: '/v1/reports/crash',
    stats: '/v1/stats',
    announcements: '/v1/announcements',
    versionPolicy: '/v1/version-policy',
    /** Followed by the channel and the platform, as in `/stable/linux-x64.json`. */
    releases: '/v1/releases',
    entitlements: '/v1/entitlements',
    health: '/v1/health',
    /** Followed by `?mc=` and a game version, and `&loader=`. */
    serverMods: '/v1/server-mods',
    /** Followed by `?q=` and the search text. */
    serverSearch: '/v1/servers/search',
  },
}

export const MOJANG = {
  versionManifest: 'https://piston-meta.mojang.com/mc/game/version_manifest_v2.json',
  javaRuntimeManifest:
    'https://piston-meta.mojang.com/v1/products/java-runtime/2ec0cc96c44e5a76b9c8b7c39df7210883d12871/all.json',
  resourcesBase: 'https://resources.download.minecraft.net/',
  librariesBase: 'https://libraries.minecraft.net/',
  pistonBase: 'https://piston-meta.mojang.com/',
  authBase: 'https://api.minecraftservices.com/',
}

export const FABRIC = {
  /** Followed by a game version. */
  loaderVersions: 'https://meta.fabricmc.net/v2/versions/loader/',
  maven: 'https://maven.fabricmc.net/',
}

export const MODRINTH = {
  api: 'https://api.modrinth.com/v2',
  fabricApiProject: 'fabric-api',
}

export interface MicrosoftEndpoints {
  authorize: string
  token: string
  deviceCode: string
  /** Only for endpoints that need it in a device-code request. */
  deviceCodeResponseType?: string
  redirectUri: string
  /** The sign-in tries them in order. */
  redirectCandidates: readonly string[]
  scope: string
}

const LIVE_REDIRECT = 'https://login.live.com/oauth20_desktop.srf'
const NATIVE_REDIRECT = 'https://login.microsoftonline.com/common/oauth2/nativeclient'

const live: MicrosoftEndpoints = {
  authorize: 'https://login.live.com/oauth20_authorize.srf',
  token: 'https://login.live.com/oauth20_token.srf',
  deviceCode: 'https://login.live.com/oauth20_connect.srf',
  deviceCodeResponseType: 'device_code',
  redirectUri: LIVE_REDIRECT,
  redirectCandidates: [LIVE_REDIRECT],
  scope: 'service::user.auth.xboxlive.com::MBI_SSL',
}

const entra: MicrosoftEndpoints = {
  authorize: 'https://login.microsoftonline.com/consumers/oauth2/v2.0/authorize',
  token: 'https://login.microsoftonline.com/consumers/oauth2/v2.0/token',
  deviceCode: 'https://login.microsoftonline.com/consumers/oauth2/v2.0/devicecode',
  redirectUri: NATIVE_REDIRECT,
  redirectCandidates: [NATIVE_REDIRECT, LIVE_REDIRECT, 'http://localhost'],
  scope: 'XboxLive.signin offline_access',
}

export const MS_OAUTH = {
  /** A placeholder until the network's owners register their own application. */
  clientId: '00000000-0000-0000-0000-000000000000',
  live,
  entra,
  xbl: 'https://user.auth.xboxlive.com/user/authenticate',
  xsts: 'https://xsts.auth.xboxlive.com/xsts/authorize',
  xblDevice: 'https://device.auth.xboxlive.com/device/authenticate',
  sisu: 'https://sisu.xboxlive.com/authorize',
  mcLogin: 'https://api.minecraftservices.com/authentication/login_with_xbox',
  mcLauncherLogin: 'https://api.minecraftservices.com/launcher/login',
  mcProfile: 'https://api.minecraftservices.com/minecraft/profile',
  skinApi: 'https://api.minecraftservices.com/minecraft/profile/skins',
}

/**
 * Whether this id belongs to the game's own launcher. Ids that look like a GUID are registered with Entra.
 */
export function msUsesLauncherApp(clientId: unknown): boolean {
  return !/^[0-9a-f]{8}-[0-9a-f]{4}-/i.test(String(clientId ?? ''))
}

/** The endpoints at which this client id is registered. */
export function msEndpoints(clientId: unknown): MicrosoftEndpoints {
  return msUsesLauncherApp(clientId) ? MS_OAUTH.live : MS_OAUTH.entra
}

export { LIMITS } from './limits.js'
