import type { CallMatcher } from '../types.js'
/** Tables that the reader of jars, the rules and their runner share. */

export interface KnownLibrary {
  id: string
  label: string
  /** Matches the names of the library's entries. */
  pattern: RegExp
  /** Maven group and artifact, which are used to find its version. */
  maven: string
  /** Versions below this one have a security hole, which the note describes. */
  riskyBelow?: readonly [version: readonly [major: number, minor: number], note: string]
}

export interface FileSignature {
  id: string
  bytes: readonly number[]
  label: string
}

/** How many pieces of evidence are kept for each finding. */
export const MAX_EVIDENCE = 6

/** Entries that are read as text. */
export const TEXT_ENTRY =
  /\.(json|txt|properties|cfg|ini|yml|yaml|toml|xml|md|mf|list|conf|log|html|htm|sh|bat|cmd|ps1|vbs|js|env)$/i

/**
 * The packages of well-known libraries. Anyone can put a class there, so what such a class does still counts,
 * but for less.
 */
const LIBRARY_ROOTS = [
  'java',
  'javax',
  'jdk',
  'sun',
  'com/sun',
  'org/apache',
  'org/slf4j',
  'org/jetbrains',
  'org/joml',
  'org/lwjgl',
  'org/spongepowered',
  'org/objectweb',
  'org/yaml',
  'com/google',
  'com/mojang',
  'com/electronwill',
  'com/llamalad7',
  'okhttp3',
  'okio',
  'net/minecraft',
  'net/fabricmc',
  'net/neoforged',
  'cpw/mods',
  'io/netty',
  'kotlin',
  'scala',
  'it/unimi',
  'oshi',
  'blue/endergnomes',
  'com/replaymod',
  'org/antlr',
  'com/badlogic',
  'net/java/dev/jna',
]
export const LIBRARY_NAMESPACE = new RegExp(`^(?:${LIBRARY_ROOTS.join('|')})/`)

/** Libraries that many mods contain. */
export const KNOWN_LIBRARIES: readonly KnownLibrary[] = [
  {
    id: 'log4j-core',
    label: 'Apache Log4j',
    pattern: /(^|\/)org\/apache\/logging\/log4j\//i,
    maven: 'org.apache.logging.log4j:log4j-core',
    riskyBelow: [[2, 17], 'A chat message can be enough to run foreign code through it (Log4Shell).'],
  },
  {
    id: 'log4j-api',
    label: 'Apache Log4j API',
    pattern: /(^|\/)org\/apache\/logging\/log4j\//i,
    maven: 'org.apache.logging.log4j:log4j-api',
    riskyBelow: [[2, 17], 'It belongs to a Log4j that a chat message can take over (Log4Shell).'],
  },
  {
    id: 'commons-text',
    label: 'Apache Commons Text',
    pattern: /(^|\/)org\/apache\/commons\/text\//i,
    maven: 'org.apache.commons:commons-text',
    riskyBelow: [[1, 10], 'Texts from outside can make it run code (CVE-2022-42889).'],
  },
  {
    id: 'commons-collections',
    label: 'Apache Commons Collections',
    pattern: /(^|\/)org\/apache\/commons\/collections\//i,
    maven: 'commons-collections:commons-collections',
    riskyBelow: [[4, 0], 'Data from outside can make old versions run code (CVE-2015-7501).'],
  },
  {
    id: 'snakeyaml',
    label: 'SnakeYAML',
    pattern: /(^|\/)org\/yaml\/snakeyaml\//i,
    maven: 'org.yaml:snakeyaml',
    riskyBelow: [[2, 0], 'A prepared settings file can make it run code (CVE-2022-1471).'],
  },
  {
    id: 'gson',
    label: 'Gson',
    pattern: /(^|\/)com\/google\/gson\//i,
    maven: 'com.google.code.gson:gson',
  },
  {
    id: 'guava',
    label: 'Guava',
    pattern: /(^|\/)com\/google\/common\//i,
    maven: 'com.google.guava:guava',
  },
  { id: 'okhttp', label: 'OkHttp', pattern: /(^|\/)okhttp3\//i, maven: 'com.squareup.okhttp3:okhttp' },
  { id: 'netty', label: 'Netty', pattern: /(^|\/)io\/netty\//i, maven: 'io.netty:netty-common' },
  { id: 'jna', label: 'JNA', pattern: /(^|\/)com\/sun\/jna\//i, maven: 'net.java.dev.jna:jna' },
  { id: 'lwjgl', label: 'LWJGL', pattern: /(^|\/)org\/lwjgl\//i, maven: 'org.lwjgl:lwjgl' },
  {
    id: 'fabric-loader',
    label: 'Fabric Loader',
    pattern: /(^|\/)net\/fabricmc\/loader\//i,
    maven: 'net.fabricmc:fabric-loader',
  },
  {
    id: 'fabric-api',
    label: 'Fabric API',
    pattern: /(^|\/)net\/fabricmc\/fabric-api\//i,
    maven: 'net.fabricmc.fabric-api:fabric-api',
  },
  {
    id: 'mixin',
    label: 'Mixin',
    pattern: /(^|\/)org\/spongepowered\/asm\/mixin\//i,
    maven: 'org.spongepowered:mixin',
  },
  { id: 'oshi', label: 'OSHI', pattern: /(^|\/)oshi\//i, maven: 'com.github.oshi:oshi-core' },
  {
    id: 'night-config',
    label: 'NightConfig',
    pattern: /(^|\/)com\/electronwill\/nightconfig\//i,
    maven: 'com.electronwill.night-config:core',
  },
  {
    id: 'authlib',
    label: 'authlib',
    pattern: /(^|\/)com\/mojang\/authlib\//i,
    maven: 'com.mojang:authlib',
  },
]

/** The first bytes of programs and archives. */
export const MAGIC: readonly FileSignature[] = [
  { id: 'zip', bytes: [0x50, 0x4b, 0x03, 0x04], label: 'ZIP or jar archive' },
  { id: 'pe', bytes: [0x4d, 0x5a], label: 'Windows program' },
  { id: 'elf', bytes: [0x7f, 0x45, 0x4c, 0x46], label: 'Linux program' },
  { id: 'macho', bytes: [0xcf, 0xfa, 0xed, 0xfe], label: 'macOS program' },
  { id: 'classfile', bytes: [0xca, 0xfe, 0xba, 0xbe], label: 'Java class' },
]

/** Any use of the classes that start other programs. */
export const PROCESS_API: CallMatcher = { ownerRe: /^java\/lang\/(Runtime|ProcessBuilder|Process)$/ }

/** Commands for the system's own interpreters, or for tools that download and run code. */
export const SHELL_COMMAND =
  /(?:^|[^\w])(?:cmd(?:\.exe)?\s*\/c|powershell(?:\.exe)?|pwsh|bash|sh\s+-c|\/bin\/sh|\/bin\/bash|wscript|cscript|rundll32|regsvr32|mshta|certutil|bitsadmin|curl\s+-|wget\s)/i
