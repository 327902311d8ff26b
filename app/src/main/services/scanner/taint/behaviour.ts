/** What a call does with its arguments, as far as its class and name tell. */

import type { MethodCall } from '../bytecode/class-record.js'
import { isLibrary } from '../facts/library-packages.js'
import { KNOWN_NAME, KNOWN_OWNER, type Secret, SINKS, type SinkCall, SOURCES } from './sources-and-sinks.js'

/** What is known about a method or field from its name. */
export interface Behaviour {
  secrets: readonly Secret[]
  sinks: readonly SinkCall[]
  /** It belongs to the game or a well-known library, or is listed above. */
  isKnown: boolean
  /** The game has all kinds of data, but only returns what it was asked for. Its texts and buffers don't count. */
  isGame: boolean
  /** Searches for its argument or removes it, so the result doesn't contain it. */
  isSearch: boolean
  /** Its result is the content of the file, or the value of the setting, that its argument names. */
  looksUp: boolean
  /** Only returns a number that says nothing about the data, such as its size. */
  isCount: boolean
  /** Copies data into its argument, or creates an object that does. */
  reads: boolean
  /** Returns the object itself, or a part of it. */
  returnsParts: boolean
  /** Writes its other arguments into the file, which comes first. */
  writesFile: boolean
  /** Its result writes to the file that is its argument. */
  fillsFile: boolean
  /** Gives what it reads to its second argument. */
  hasReceiver: boolean
  setsAddress: boolean
  addsText: boolean
  namesFile: boolean
}

const GAME =
  /^(?:net\/minecraft|com\/mojang)\/(?!class_(?:2540|2561)$|network\/(?:PacketByteBuf|FriendlyByteBuf|chat\/Component)$|text\/Text$|util\/(?:text\/ITextComponent|IChatComponent)$)/
const PARTS = /^(?:javax?\/(?!nio\/file)|okhttp3\/|org\/apache\/(?:http|hc)\/|io\/netty\/)/
const READS =
  /^(?:<init>$|read|get|copy|arraycopy|transfer|toArray|writeTo|doFinal|update|inflate|deflate|digest|receive|fill)/
const SEARCHES =
  /^java\/(?:lang\/String\.(?:replace|split|contains|indexOf|lastIndexOf|startsWith|endsWith|equals|compareTo|matches)|util\/regex\/Pattern\.|util\/\w*(?:Map|Properties)\.(?:get|remove))/
const RESOURCES = /^(?:get|find)(?:System)?Resource/
const SETTINGS = /^java\/util\/\w*(?:Map|Properties)\.get/
const CLASSES = /^(?:forName|loadClass|getClassBytes)$/
const COUNTS =
  /^(?:length|size|hashCode|indexOf|lastIndexOf|compareTo\w*|available|position|remaining|limit|capacity|count|getResponseCode|get(?:Local)?Port|lastModified)$/
const NAMES_FILE =
  /^java\/(?:io\/(?:File(?:InputStream|OutputStream|Reader|Writer)?|RandomAccessFile|PrintWriter)\.<init>|nio\/file\/Paths?\.(?:get|of|resolve))$/
const MAX_KNOWN = 20_000

/** Results by class and name. */
const known = new Map<string, Map<string, Behaviour>>()

/** Cached, because the same few calls are made again and again. */
export function behaviourOf({ owner, name }: Pick<MethodCall, 'owner' | 'name'>): Behaviour {
  const found = known.get(owner)?.get(name)
  if (found) return found
  const key = `${owner}.${name}`
  // Most calls are to the mod's own code, which is in neither table.
  const isListed = KNOWN_OWNER.test(owner) || KNOWN_NAME.test(name)
  const secrets = (isListed ? SOURCES : []).filter(
    ({ ownerRe, nameRe }) => nameRe.test(name) && (ownerRe?.test(owner) ?? !owner.startsWith('java/')),
  )
  const sinks = (isListed ? SINKS : []).filter(
    ({ ownerRe, nameRe }) => nameRe.test(name) && (ownerRe?.test(owner) ?? !owner.startsWith('java/lang/')),
  )
  const namesFile = NAMES_FILE.test(key)
  const behaviour = {
    secrets: secrets.map(({ secret }) => secret),
    sinks,
    isKnown: secrets.length > 0 || sinks.length > 0 || isLibrary(owner),
    isGame: GAME.test(owner),
    isSearch: SEARCHES.test(key) || CLASSES.test(name) || RESOURCES.test(name),
    looksUp: RESOURCES.test(name) || SETTINGS.test(key),
    isCount: COUNTS.test(name),
    reads: READS.test(name) && !namesFile,
    returnsParts: PARTS.test(owner),
    writesFile: /^(?:java\/nio\/file\/Files\.(?:write|newBufferedWriter)|kotlin\/io\/FilesKt\.write)/.test(
      key,
    ),
    fillsFile:
      /^java\/(?:net\/http\/HttpResponse\$BodyHandlers\.ofFile|nio\/file\/Files\.newOutputStream|io\/File(?:OutputStream|Writer)\.<init>)/.test(
        key,
      ) || name.startsWith('URLDownloadToFile'),
    hasReceiver: /^java\/net\/http\/HttpClient\.send/.test(key),
    setsAddress: /^(?:ur[il]|setUR[IL]|setUr[il]|target|endpoint)$/.test(name),
    addsText: /^(?:append|concat|insert|add)$/.test(name),
    namesFile,
  }
  if (known.size >= MAX_KNOWN) known.clear()
  const ofClass = known.get(owner) ?? new Map<string, Behaviour>()
  known.set(owner, ofClass.set(name, behaviour))
  return behaviour
}
