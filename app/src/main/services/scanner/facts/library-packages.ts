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
const LIBRARY = new RegExp(`^(?:${LIBRARY_ROOTS.join('|')})/`)

export function isLibrary(className: string | null | undefined): boolean {
  return LIBRARY.test(className ?? '')
}
