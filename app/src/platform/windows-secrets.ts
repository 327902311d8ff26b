/** The protection for secrets that every Windows has: only the same user of the same computer can open them. */
import { createRequire } from 'node:module'

/** The system must not ask the player anything. */
const NO_QUESTIONS = 1
/** The type of an entry that a program has made for itself. */
const GENERIC = 1

interface Bytes {
  size: number
  data: unknown
}

let functions: ReturnType<typeof load> | undefined

/** Throws if the system can't do it, as for a user with a temporary profile. */
export function protect(text: string): Buffer {
  const { transform, protectData } = windows()
  return transform(protectData, Buffer.from(text))
}

/** Throws if the bytes were changed, or protected for somebody else. */
export function unprotect(bytes: Uint8Array): string {
  const { transform, unprotectData } = windows()
  return transform(unprotectData, bytes).toString()
}

/** The secret of an entry of the Credential Manager; undefined if there is none. */
export function readCredential(name: string): Buffer | undefined {
  const { credRead, credFree, decode } = windows()
  const found: unknown[] = [null]
  if (!credRead(name, GENERIC, 0, found)) return undefined
  const { size, data } = decode(found[0], 'CREDENTIAL')
  const secret = Buffer.from(decode(data, 'uint8_t', size))
  credFree(found[0])
  return secret
}

function windows(): ReturnType<typeof load> {
  functions ??= load()
  return functions
}

/** Loaded only when it is needed, because that takes a moment. */
function load() {
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
  koffi.struct('BYTES', { size: 'uint32_t', data: 'void *' })
  koffi.struct('CREDENTIAL', {
    flags: 'uint32_t',
    type: 'uint32_t',
    name: 'void *',
    comment: 'void *',
    written: 'uint64_t',
    size: 'uint32_t',
    data: 'void *',
    persistence: 'uint32_t',
    attributeCount: 'uint32_t',
    attributes: 'void *',
    alias: 'void *',
    user: 'void *',
  })
  const crypt = koffi.load('crypt32.dll')
  const credentials = koffi.load('advapi32.dll')
  const free = koffi.load('kernel32.dll').func('void *__stdcall LocalFree(void *data)')
  const parameters =
    '(BYTES *in, void *name, void *extra, void *reserved, void *prompt, uint32_t flags, _Out_ BYTES *out)'
  return {
    protectData: crypt.func(`bool __stdcall CryptProtectData${parameters}`),
    unprotectData: crypt.func(`bool __stdcall CryptUnprotectData${parameters}`),
    credRead: credentials.func(
      'bool __stdcall CredReadW(const char16_t *name, uint32_t type, uint32_t flags, _Out_ CREDENTIAL **found)',
    ),
    credFree: credentials.func('void __stdcall CredFree(void *found)'),
    decode: koffi.decode,
    transform(action: (...values: unknown[]) => unknown, bytes: Uint8Array): Buffer {
      const result: Bytes = { size: 0, data: null }
      const input: Bytes = { size: bytes.length, data: bytes }
      if (!action(input, null, null, null, null, NO_QUESTIONS, result)) {
        throw new Error('Windows can’t protect or open this text')
      }
      const output = Buffer.from(koffi.decode(result.data, 'uint8_t', result.size))
      free(result.data)
      return output
    },
  }
}
