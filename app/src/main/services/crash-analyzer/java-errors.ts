/** Reads what Java itself says when it ends. */
import type { CrashLines } from './crash-lines.js'

/** The graphics card's own memory is full, and not the game's. */
export const GRAPHICS_FULL = /GL_OUT_OF_MEMORY|\b1285\b.{0,20}out of memory|out of memory \(1285\)/i
/** Java's own files are missing. */
export const DAMAGED_JAVA =
  /^Error: (?:dl failure |loading: |(?:could not open|missing) `|(?:Invalid or corrupt|Unable to access) jarfile)/
/** A Mac ends programs that use its windows in the wrong thread, as an old Java or some mods do. */
export const ENDED_BY_MAC = /\*\*\* Terminating app due to uncaught exception/
export const OWN_CODE = /^(?:lib)?jvm\b/
/** Libraries of the system that all programs use. If one breaks, its caller mostly gave it something wrong. */
const OF_SYSTEM = /^(?:ntdll|kernel(?:32|base)|ucrtbase|msvcrt|vcruntime\d+|lib(?:c|m|pthread|system_\w+))\b/i
/** `C  [nvoglv64.dll+0xe2318e]` */
const NATIVE_FRAME = /^C\s+\[([^\]+]+)/
/** Java's messages that don't include the reason. */
const PHRASES = /^(?:Error occurred during|Error: Could not create the Java|Error: A fatal exception)/
/** The game's own lines may be next to Java's. */
const OF_GAME = /^\[[^\]]{1,40}\] ?\[[^\]]{1,200}\]/
/** `#  SIGSEGV (0xb) at pc=0x00007f0f6a1d2b11, pid=12, tid=15` */
const SIGNAL = /^#\s+((?:SIG[A-Z]+|EXCEPTION_\w+) \(0x\w+\))/
/** `j  org.oil.Pump.run0(I)V+0`, or `J 312 c2 org.oil.Pump.run()V (8 bytes) …` if Java has translated it. */
const JAVA_FRAME = /^[jJ]\s+(?:\d+\s+)?(?:%\s+)?(?:c[12]\s+)?([a-z][\w$.]*\.[\w$]+)\.[\w$<>]+\(/

/** Why Java didn't start or how it crashed, in its own words. */
export function reasonOfJava({ trace }: Pick<CrashLines, 'trace'>): string | undefined {
  const signal = trace.map(line => SIGNAL.exec(line)?.[1]).find(Boolean)
  if (signal) return signal
  const first = trace.findIndex(line => PHRASES.test(line))
  if (first < 0) return trace.find(line => line.startsWith('Error: '))
  const isReason = (line: string) => line.trim() !== '' && !PHRASES.test(line) && !OF_GAME.test(line)
  return (trace.slice(first).find(isReason) ?? trace.slice(0, first).findLast(isReason))?.trim()
}

/** The library that Java crashed in: `# C  [nvoglv64.dll+0xe2318e]`. */
export function placeInJava({ trace }: Pick<CrashLines, 'trace'>): string | undefined {
  if (trace.some(line => ENDED_BY_MAC.test(line))) return 'jvm'
  const frame = trace.findIndex(line => line.startsWith('# Problematic frame:'))
  const place = frame < 0 ? undefined : trace[frame + 1]
  // The game's own code, as Java has translated it: `# J 1234 c2 net.minecraft.Thing.run()V`.
  if (/^# +J /i.test(place ?? '')) return 'jvm'
  return /\[([^\]+]+)/.exec(place ?? '')?.[1]
}

/** Names the caller instead if Java crashed in the system's own library, and its report lists who called that. */
export function withCaller(trace: string[], lines: readonly string[]): string[] {
  if (!OF_SYSTEM.test(placeInJava({ trace }) ?? '')) return trace
  const start = lines.findLastIndex(line => line.startsWith('Native frames:')) + 1
  const libraryOf = (line: string) => NATIVE_FRAME.exec(line)?.[1]
  const next = start > 0 && lines.slice(start).find(line => !OF_SYSTEM.test(libraryOf(line) ?? ''))
  const caller = next && libraryOf(next)
  const frame = trace.findIndex(line => line.startsWith('# Problematic frame:')) + 1
  return caller ? trace.toSpliced(frame, 1, `# C  [${caller}]`) : trace
}

/** Whether Java has crashed in a library, and not in its own code. */
export function isLibraryCrash(crash: CrashLines): boolean {
  return !OWN_CODE.test(placeInJava(crash) ?? 'jvm')
}

/** The classes through which a library was called, innermost first, as Java's own crash report lists them. */
export function callersOfLibrary(lines: readonly string[]): string[] {
  const start = lines.findLastIndex(line => line.startsWith('Java frames:')) + 1
  const end = start > 0 ? lines.indexOf('', start) : 0
  return lines.slice(start, end < 0 ? undefined : end).flatMap(line => JAVA_FRAME.exec(line)?.[1] ?? [])
}
