/**
 * The game's session, which holds the key that lets anyone play as the player. The names of its class, methods
 * and fields depend on the loader and the version that a mod is made for.
 */
interface Session {
  className: string
  /** Methods that return the key. */
  methods: readonly string[]
  /** Methods that return a longer text with the key in it. */
  ids: readonly string[]
  fields: readonly string[]
}

const READABLE = { methods: ['getAccessToken'], ids: ['getSessionId'], fields: ['accessToken'] }

const SESSIONS: readonly Session[] = [
  // Forge up to 1.16.
  {
    className: 'net/minecraft/util/Session',
    methods: ['func_148254_d', 'getToken'],
    ids: ['func_111286_b', 'getSessionID'],
    fields: ['field_148258_c', 'token'],
  },
  // Forge from 1.17 to 1.20.4.
  { className: 'net/minecraft/client/User', methods: ['m_92547_'], ids: [], fields: ['f_92536_'] },
  // NeoForge, later Forge, and every loader from 26.1 on.
  { className: 'net/minecraft/client/User', ...READABLE },
  // Fabric and Quilt up to 1.21.
  {
    className: 'net/minecraft/class_320',
    methods: ['method_1674'],
    ids: ['method_1675'],
    fields: ['field_1983'],
  },
  // Fabric mods that were never prepared for players.
  { className: 'net/minecraft/client/util/Session', ...READABLE },
]

/** Has the session in one of its fields. */
export const GAME_CLASS = /^net[./]minecraft[./](?:class_310|client[./]Minecraft(?:Client)?)$/
/** Gets the key as an argument, and hands it to the session. */
const START_OF_GAME = 'net/minecraft/client/main/Main'

export const ANY_SESSION = 'net/minecraft/client/User'
const CLASSES = SESSIONS.map(({ className }) => className)
const METHODS = SESSIONS.flatMap(({ methods, ids }) => [...methods, ...ids])
const FIELDS = SESSIONS.flatMap(({ fields }) => fields)

function anyOf(names: readonly string[]): string {
  return `(?:${[...new Set(names)].join('|')})`
}

export const SESSION_CLASS = new RegExp(`^${anyOf(CLASSES)}$`)
/** In the types of fields and methods. */
export const NAMES_SESSION = new RegExp(`L${anyOf(CLASSES)};`)
/** The classes from whose inside a mixin can take the key. */
export const KEY_HOLDER = new RegExp(`^${anyOf([...CLASSES, START_OF_GAME])}$`)
/** Parts of the game's sign-in that keep a copy of the key. */
export const SIGN_IN_CLASS = /^com\/mojang\/authlib\/(?:\w+\/)*(?:\w*UserAuthentication|MinecraftClient)$/
export const SIGN_IN_MEMBER = /^(?:getAuthenticatedToken|accessToken)$/
/** Gets the key as the second argument when the player joins a server. */
export const JOINS_SERVER = /^com\/mojang\/authlib\/(?:\w+\/)*\w*MinecraftSessionService$/
/** Stands for the key where a mod goes through all members of the session. */
export const ANY_MEMBER = 'accessToken'
export const KEY_MEMBER = new RegExp(`^${anyOf([...METHODS, ...FIELDS])}$`)
/** As mixins write it, with or without its type. */
export const KEY_IN_MIXIN = new RegExp(`^${anyOf([...METHODS, ...FIELDS])}(?:$|[(:])`)

/** Names that mean nothing else, so that a text alone shows what is looked up. */
export const TELLING_NAMES = SESSIONS.flatMap(({ methods, fields }) => [...methods, ...fields]).filter(name =>
  /\d/.test(name),
)
export const TELLING_NAME = new RegExp(`(?<![a-z_])${anyOf(TELLING_NAMES)}(?!\\d)`)
