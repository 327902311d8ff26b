/** The tables of the taint analysis: where secrets come from, and where they must not arrive. */

import type { MethodCall } from '../bytecode/class-record.js'
import { KEY_MEMBER, SESSION_CLASS, SIGN_IN_CLASS, SIGN_IN_MEMBER, TELLING_NAME } from '../facts/session.js'

/**
 * The kinds of data that are followed. From `mailbox` on, these aren't secrets, but they can do harm where they arrive.
 */
export type Secret =
  /** The key of the game session. */
  | 'account'
  /** Files in which other programs keep the player's logins. */
  | 'store'
  | 'person'
  | 'computer'
  | 'clipboard'
  | 'screen'
  | 'microphone'
  /** What is typed, in other programs too. */
  | 'keys'
  /** What is typed into the chat, where some servers ask for a password. */
  | 'password'
  /** What others write in the chat. */
  | 'chat'
  | 'file'
  /** All settings of the computer, or all of Java's, which include the command that started the game. */
  | 'settings'
  /** Files and folders that were found by looking through a folder. */
  | 'found'
  /** A chat channel of the mod's author. */
  | 'mailbox'
  | 'web'
  /** A server that controls published malware for Minecraft. */
  | 'room'
  /** The address of a program. */
  | 'program'
  /** An address of any kind. */
  | 'address'
  /** The name of a program or script. */
  | 'script'
  /** A folder for programs that start with the computer. */
  | 'startup'
  | 'picture'
  | 'locked'
  /** The mod's own file. */
  | 'self'
  /** One of its classes, read like a file. */
  | 'class'

/**
 * The network, a program that is started, code that the game runs, the clipboard, a new file, the removal of a
 * file, or writing to one.
 */
export type Sink = 'out' | 'start' | 'code' | 'clipboard' | 'file' | 'removal' | 'change'

/** The sinks at which each of them does harm. */
export const HARM: Readonly<Record<Secret, readonly Sink[]>> = {
  account: ['out'],
  store: ['out'],
  person: ['out'],
  computer: ['out'],
  screen: ['out'],
  microphone: ['out'],
  keys: ['out'],
  password: ['out'],
  file: ['out'],
  settings: ['out'],
  found: ['removal', 'change'],
  chat: ['start'],
  mailbox: ['out'],
  room: ['out'],
  clipboard: ['out', 'clipboard'],
  web: ['start', 'code', 'file'],
  program: ['start', 'code'],
  script: ['start', 'file'],
  startup: ['file'],
  address: ['code'],
  picture: ['code'],
  locked: ['code'],
  self: ['removal'],
  class: ['file'],
}

/** A call that returns the secret, creates an object that gives access to it, or writes it into a buffer. */
export interface SourceCall {
  secret: Secret
  ownerRe?: RegExp
  /** Matches methods and fields. */
  nameRe: RegExp
}

export interface SinkCall {
  sink: Sink
  ownerRe?: RegExp
  nameRe: RegExp
  /** What must contain the secret: the object of the call, its arguments, or only this operand. */
  by: 'object' | 'given' | number
  /** The operand with the address, or with the program to start. The object is operand 0. */
  address?: number
}

const SOCKET = /^(?:java\/net\/|javax\/net\/ssl\/SSL)Socket$/
const WEB_LINE = /^(?:java\/net\/(?:Http|Jar)?URLConnection|javax\/net\/ssl\/HttpsURLConnection)$/
/** Kotlin's `URL.readText` and `URL.readBytes`. */
const KOTLIN_WEB = /^kotlin\/io\/TextStreamsKt$/
/** The game's own access to the clipboard, and that of the library for its window. */
const GAME_CLIPBOARD =
  /^(?:net\/minecraft\/(?:class_309|client\/(?:Keyboard(?:Handler|Listener)?|gui\/GuiScreen))|com\/mojang\/blaze3d\/platform\/ClipboardManager|net\/minecraft\/class_3674|org\/lwjgl\/(?:glfw\/GLFW|sdl\/SDLClipboard))$/
export const CLIPBOARD_WRITES: readonly Pick<SinkCall, 'ownerRe' | 'nameRe'>[] = [
  { ownerRe: /^java\/awt\/datatransfer\/Clipboard$/, nameRe: /^setContents$/ },
  {
    ownerRe: GAME_CLIPBOARD,
    nameRe:
      /^(?:(?:glfw|SDL_)?[sS]etClipboard\w*|method_(?:1455|15980)|m_90911_|func_(?:197960_a|146275_d))$/,
  },
]
const HTTP_CLIENT =
  /^(?:java\/net\/http\/HttpClient|okhttp3\/(?:OkHttpClient|Call)|org\/apache\/(?:http|hc)\/.*HttpClient)$/

const FOLDER_TOOLS =
  /^(?:kotlin\/io\/FilesKt|org\/apache\/commons\/io\/(?:FileUtils|file\/PathUtils)|com\/google\/common\/io\/MoreFiles)$/
/** Removes a folder with all that is in it. */
export const REMOVES_FOLDER =
  /^(?:deleteRecursively|deleteDirectory|deleteQuietly|cleanDirectory|forceDelete)$/

export const SOURCES: readonly SourceCall[] = [
  { secret: 'account', ownerRe: SESSION_CLASS, nameRe: KEY_MEMBER },
  { secret: 'account', ownerRe: SIGN_IN_CLASS, nameRe: SIGN_IN_MEMBER },
  // The command that started the game contains the key.
  { secret: 'account', ownerRe: /(?:Fabric|Quilt)Loader(?:Impl)?$/, nameRe: /^getLaunchArguments$/ },
  { secret: 'account', ownerRe: /^java\/lang\/ProcessHandle\$Info$/, nameRe: /^(?:commandLine|arguments)$/ },
  {
    secret: 'clipboard',
    ownerRe: /^java\/awt\/datatransfer\/(?:Clipboard|Transferable)$/,
    nameRe: /^(?:getData|getContents|getTransferData)$/,
  },
  {
    secret: 'clipboard',
    ownerRe: GAME_CLIPBOARD,
    nameRe:
      /^(?:(?:glfw|SDL_)?[gG]etClipboard\w*|method_(?:1460|15979)|m_90876_|func_(?:197965_a|146277_j))$/,
  },
  { secret: 'screen', ownerRe: /^java\/awt\/Robot$/, nameRe: /^create(?:MultiResolution)?ScreenCapture$/ },
  { secret: 'microphone', ownerRe: /^javax\/sound\/sampled\/TargetDataLine$/, nameRe: /^read$/ },
  { secret: 'microphone', ownerRe: /^org\/lwjgl\/openal\/ALC11$/, nameRe: /^alcCaptureSamples$/ },
  { secret: 'computer', ownerRe: /^java\/net\/NetworkInterface$/, nameRe: /^getHardwareAddress$/ },
  {
    secret: 'file',
    ownerRe: /^java\/nio\/file\/Files$/,
    nameRe: /^(?:readAllBytes|readAllLines|readString|lines|newInputStream|newBufferedReader)$/,
  },
  { secret: 'file', ownerRe: /^java\/nio\/file\/Files$/, nameRe: /^copy$/ },
  { secret: 'file', ownerRe: /^java\/io\/File(?:InputStream|Reader)$/, nameRe: /^<init>$/ },
  { secret: 'file', ownerRe: /^kotlin\/io\/FilesKt$/, nameRe: /^(?:read|forEachLine|useLines)/ },
  { secret: 'settings', ownerRe: /^java\/lang\/System$/, nameRe: /^(?:getenv|getProperties)$/ },
  {
    secret: 'found',
    ownerRe:
      /^(?:java\/(?:io\/File|nio\/file\/Files)|kotlin\/io\/FilesKt|org\/apache\/commons\/io\/FileUtils)$/,
    nameRe: /^(?:list|listFiles|iterateFiles|walk\w*|find|newDirectoryStream)$/,
  },
  { secret: 'found', ownerRe: FOLDER_TOOLS, nameRe: REMOVES_FOLDER },
  { secret: 'password', ownerRe: /\/ClientChatEvent$/, nameRe: /^get(?:Original)?Message$/ },
  { secret: 'chat', ownerRe: /\/ClientChatReceivedEvent$/, nameRe: /^get(?:Original)?Message$/ },
  // Whoever is added to these events gets the messages.
  { secret: 'chat', ownerRe: /\/ClientReceiveMessageEvents$/, nameRe: /^(?:GAME|CHAT)$/ },
  { secret: 'address', ownerRe: /^java\/net\/URL$/, nameRe: /^<init>$/ },
  { secret: 'web', ownerRe: /^java\/net\/URL$/, nameRe: /^(?:openStream|getContent)$/ },
  { secret: 'web', ownerRe: KOTLIN_WEB, nameRe: /^readBytes$/ },
  { secret: 'web', ownerRe: WEB_LINE, nameRe: /^(?:getInputStream|getContent)$/ },
  { secret: 'web', ownerRe: SOCKET, nameRe: /^getInputStream$/ },
  { secret: 'web', ownerRe: HTTP_CLIENT, nameRe: /^(?:send|sendAsync|execute)$/ },
  {
    secret: 'picture',
    ownerRe: /^java\/awt\/image\/(?:BufferedImage|Raster|WritableRaster|DataBuffer\w*)$/,
    nameRe: /^get(?:RGB|Pixels?|DataElements|Data)$/,
  },
  {
    secret: 'self',
    ownerRe: /^java\/(?:lang\/Class|security\/CodeSource)$/,
    nameRe: /^get(?:ProtectionDomain|Location)$/,
  },
  // Saves what it downloads under the name it is given.
  { secret: 'web', nameRe: /^URLDownloadToFile[AW]?$/ },
  { secret: 'locked', ownerRe: /^javax\/crypto\/Cipher$/, nameRe: /^(?:doFinal|update)$/ },
]

/** Commands with which players sign in to a server. */
export const LOGIN_COMMAND = /^\/(?:l|login|reg|register)\b|^(?:login|register) ?$/

/** Where launchers keep accounts, and the command that started the game. */
const ACCOUNT_FILES =
  /launcher_accounts|(?<!:\/\/.{0,99})[Ll]auncher[\\/](?:.{0,60}[\\/])?accounts\w{0,20}\.json|^getLaunchArguments$|(?:AppData|Roaming|[\\/]\.\w{1,20})[\\/].{0,60}accounts\w{0,20}\.json|^sun\.java\.command$|^commandline$|^\/proc\/self\/cmdline$/

const STARTUP =
  /Startup[\\/][\w.]+\.(?:jar|exe|bat|vbs|lnk)|Programs[\\/]Startup|\.config[\\/]autostart|LaunchAgents|systemd[\\/]user|^~?[\\/]?\.(?:bashrc|zshrc|bash_profile|zprofile)$/

/** Texts that are secrets, or lead to one. */
const TEXTS: readonly [Secret, RegExp][] = [
  ['account', new RegExp(`${TELLING_NAME.source}|${ACCOUNT_FILES.source}`)],
  [
    'store',
    /(?:^|[\\/])(?:Login Data|Local Storage|User Data)(?:$|[\\/])|Network[\\/]Cookies|cookies\.sqlite|key[34]\.db|logins\.json|loginusers\.vdf|[\\/]tdata\b|wallet\.dat|exodus\.wallet|(?:^|[\\/])(?:id_(?:rsa|ed25519)|\.git-credentials)$|Electrum[\\/]wallets|discord_desktop_core/,
  ],
  [
    'mailbox',
    /\bdiscord(?:app)?\.com\/api\/(?:v\d+\/)?webhooks\/\d{17,20}\/[\w-]{60,}|api\.telegram\.org\/bot\d{6,}:[\w-]{30,}/i,
  ],
  [
    'person',
    /^(?:user\.name|USERNAME|COMPUTERNAME)$|\b(?:ipify\.org|checkip\.amazonaws\.com|ip-api\.com|ipinfo\.io|icanhazip\.com|ifconfig\.me)\b/,
  ],
  // Java runs the code that a directory service names.
  ['program', /^https?:\/\/\S{1,300}\.(?:jar|exe|bat|cmd|ps1|vbs|scr|msi)\b|^(?:ldaps?|rmi):\/\/\w/i],
  [
    'room',
    /\b(?:skyrage\.de|files-8ie\.pages\.dev|85\.217\.144\.130|107\.189\.3\.101|owouwu\.tk|skyblockrat\.herokuapp\.com|mvncentral\.net|fluyd\.dev|jrat\.io)\b/i,
  ],
  // Programs that every system has don't count.
  [
    'script',
    /(?:^|[\\/])(?!(?:javaw?|cmd|explorer|powershell|rundll32|reg|notepad)\.)[\w. -]*\w\.(?:exe|bat|cmd|ps1|vbs|scr|msi)$/i,
  ],
  ['startup', STARTUP],
  ['picture', /\.(?:png|jpe?g|gif|bmp|ogg|wav|mp3|ttf)$/i],
]

export const DEFINES_CLASS = /^define(?:Hidden|Anonymous)?Class$/

export const SINKS: readonly SinkCall[] = [
  {
    sink: 'out',
    ownerRe: /^java\/net\/URL$/,
    nameRe: /^(?:openStream|openConnection|getContent)$/,
    by: 'object',
  },
  {
    sink: 'out',
    ownerRe: WEB_LINE,
    nameRe: /^(?:connect|getOutputStream|getInputStream|getResponseCode|getContent)$/,
    by: 'object',
  },
  { sink: 'out', ownerRe: KOTLIN_WEB, nameRe: /^readBytes$/, by: 'given', address: 0 },
  {
    sink: 'out',
    ownerRe: HTTP_CLIENT,
    nameRe: /^(?:send|sendAsync|newCall|execute)$/,
    by: 'given',
    address: 1,
  },
  { sink: 'out', ownerRe: SOCKET, nameRe: /^getOutputStream$/, by: 'object' },
  // These fetch whatever is at an address, and the address can contain any data.
  {
    sink: 'out',
    ownerRe:
      /^(?:javax\/(?:imageio\/ImageIO|sound\/sampled\/AudioSystem|naming\/(?:\w+\/)?\w*Context)|org\/apache\/commons\/io\/IOUtils|com\/google\/common\/io\/Resources|org\/jsoup\/Jsoup)$/,
    nameRe: /^(?:read|to\w+|getAudioInputStream|lookup|connect)$/,
    by: 'given',
  },
  {
    sink: 'out',
    ownerRe: /^java\/net\/(?:Socket|InetSocketAddress)$/,
    nameRe: /^(?:<init>|connect)$/,
    by: 'given',
  },
  { sink: 'out', ownerRe: /^java\/net\/DatagramSocket$/, nameRe: /^send$/, by: 'given' },
  {
    sink: 'out',
    ownerRe: /^java\/nio\/channels\/(?:Asynchronous)?(?:Socket|Datagram)Channel$/,
    nameRe: /^(?:write|send)$/,
    by: 'given',
  },
  // The name to look up can contain any data, and it reaches the owner of the domain.
  { sink: 'out', ownerRe: /^java\/net\/InetAddress$/, nameRe: /^get(?:AllByName|ByName)$/, by: 'given' },
  {
    sink: 'out',
    ownerRe: /^(?:java\/net\/http\/WebSocket|okhttp3\/WebSocket|org\/java_websocket\/.*)$/,
    nameRe: /^send(?:Text|Binary)?$/,
    by: 'given',
  },
  { sink: 'out', ownerRe: /^io\/netty\/channel\//, nameRe: /^write(?:AndFlush)?$/, by: 'given' },
  {
    sink: 'out',
    ownerRe: /^org\/apache\/commons\/io\/FileUtils$/,
    nameRe: /^copyURLToFile$/,
    by: 'given',
    address: 0,
  },
  { sink: 'out', ownerRe: /^java\/awt\/Desktop$/, nameRe: /^(?:browse|mail)$/, by: 'given', address: 1 },
  // The game's own methods for opening a web page, calling a web service and writing to the server.
  {
    sink: 'out',
    ownerRe: /^net\/minecraft\/(?:class_156\$class_158|Util\$OS|util\/Util\$OperatingSystem)$/,
    nameRe: /^(?:method_67\d|open\w*|m_1376[24][68]_)$/,
    by: 'given',
    address: 1,
  },
  {
    sink: 'out',
    ownerRe: /^com\/mojang\/authlib\/(?:HttpAuthenticationService|minecraft\/client\/MinecraftClient)$/,
    nameRe: /^(?:get|post|perform(?:Get|Post)Request)$/,
    by: 'given',
    address: 1,
  },
  {
    sink: 'out',
    ownerRe:
      /^net\/(?:minecraft\/(?:class_634|class_2535|class_746|client\/(?:network\/ClientPlayNetworkHandler|multiplayer\/ClientPacketListener|player\/LocalPlayer|entity\/EntityPlayerSP)|network\/(?:Connection|ClientConnection|NetworkManager))|fabricmc\/fabric\/api\/.*ClientPlayNetworking)$/,
    nameRe:
      /^(?:send\w*|chat|method_(?:2883|10743|3142|44096|44099|45729|45730)|func_(?:71165_d|147297_a|179290_a)|m_(?:104955|129512|108739)_)$/,
    by: 'given',
  },
  { sink: 'start', ownerRe: /^java\/lang\/Runtime$/, nameRe: /^exec$/, by: 'given', address: 1 },
  {
    sink: 'start',
    ownerRe: /^java\/lang\/ProcessBuilder$/,
    nameRe: /^(?:<init>|command)$/,
    by: 'given',
    address: 1,
  },
  { sink: 'start', ownerRe: /^java\/lang\/ProcessBuilder$/, nameRe: /^start$/, by: 'object' },
  // A program that reads commands runs whatever is written to it.
  { sink: 'start', ownerRe: /^java\/lang\/Process$/, nameRe: /^getOutputStream$/, by: 'object', address: 0 },
  { sink: 'start', ownerRe: /^java\/awt\/Desktop$/, nameRe: /^open$/, by: 'given' },
  // Calls to the system itself, through native code.
  { sink: 'start', nameRe: /^(?:WinExec|ShellExecute\w*|CreateProcess\w*|system|popen)$/, by: 'given' },
  { sink: 'code', nameRe: DEFINES_CLASS, by: 'given' },
  { sink: 'code', ownerRe: /^javax\/naming\/(?:\w+\/)?\w*Context$/, nameRe: /^lookup$/, by: 'given' },
  {
    sink: 'code',
    ownerRe: /^java\/lang\/(?:ClassLoader|invoke\/MethodHandles\$Lookup)$/,
    nameRe: DEFINES_CLASS,
    by: 'given',
  },
  { sink: 'code', ownerRe: /^java\/net\/URLClassLoader$/, nameRe: /^(?:<init>|newInstance)$/, by: 'given' },
  { sink: 'code', nameRe: /^addURL$/, by: 'given' },
  { sink: 'code', ownerRe: /^java\/lang\/(?:System|Runtime)$/, nameRe: /^load$/, by: 'given' },
  { sink: 'code', ownerRe: /^javax\/script\/ScriptEngine$/, nameRe: /^eval$/, by: 'given' },
  {
    sink: 'file',
    ownerRe: /^java\/io\/(?:File(?:OutputStream|Writer)|PrintWriter|RandomAccessFile)$/,
    nameRe: /^<init>$/,
    by: 'given',
  },
  {
    sink: 'file',
    ownerRe: /^java\/nio\/file\/Files$/,
    nameRe: /^(?:write\w*|copy|move|newOutputStream|newBufferedWriter|newByteChannel)$/,
    by: 'given',
  },
  { sink: 'file', ownerRe: /^kotlin\/io\/FilesKt$/, nameRe: /^(?:write|append)/, by: 'given' },
  { sink: 'removal', ownerRe: /^java\/io\/File$/, nameRe: /^delete/, by: 'object' },
  { sink: 'removal', ownerRe: /^java\/nio\/file\/Files$/, nameRe: /^delete/, by: 'given' },
  { sink: 'removal', ownerRe: FOLDER_TOOLS, nameRe: REMOVES_FOLDER, by: 'given' },
  {
    sink: 'change',
    ownerRe: /^java\/io\/File(?:OutputStream|Writer)$/,
    nameRe: /^<init>$/,
    by: 1,
    address: 1,
  },
  {
    sink: 'change',
    ownerRe: /^java\/nio\/file\/Files$/,
    nameRe: /^(?:write\w*|new(?:OutputStream|BufferedWriter))$/,
    by: 0,
  },
  { sink: 'change', ownerRe: /^java\/nio\/file\/Files$/, nameRe: /^(?:copy|move)$/, by: 1, address: 1 },
  { sink: 'change', ownerRe: /^kotlin\/io\/FilesKt$/, nameRe: /^(?:write|append)/, by: 0 },
  ...CLIPBOARD_WRITES.map(call => ({ ...call, sink: 'clipboard', by: 'given' }) as const),
]

const anyOf = (patterns: readonly (RegExp | undefined)[]): RegExp =>
  new RegExp(patterns.flatMap(pattern => pattern?.source ?? []).join('|'))
/** These match the classes listed above, and the method names that matter in any class. */
export const KNOWN_OWNER = anyOf([...SOURCES, ...SINKS].map(({ ownerRe }) => ownerRe))
export const KNOWN_NAME = anyOf(
  [...SOURCES, ...SINKS].filter(({ ownerRe }) => !ownerRe).map(({ nameRe }) => nameRe),
)

/** Some methods only return a secret in one of their forms. */
export function isSource(
  secret: Secret,
  { name, descriptor }: Pick<MethodCall, 'name' | 'descriptor'>,
): boolean {
  // Only this form reads a file, all others write one.
  if (secret === 'file' && name === 'copy') return descriptor.endsWith('OutputStream;)J')
  // With an argument, it returns a single setting.
  return secret !== 'settings' || descriptor.startsWith('()')
}

export function secretsIn(text: string): Secret[] {
  return TEXTS.flatMap(([secret, pattern]) => (pattern.test(text) ? secret : []))
}

/** What a text must contain to lead to this secret. */
export function patternOf(secret: Secret): RegExp | undefined {
  return TEXTS.find(([other]) => other === secret)?.[1]
}
