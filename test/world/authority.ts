/**
 * A certificate authority that exists as long as its process. Its keys never leave the memory, and only the
 * tests' own connections trust it.
 */
import { generateKeyPairSync, type KeyObject, randomBytes, sign, X509Certificate } from 'node:crypto'
import { isIP } from 'node:net'
import { createSecureContext, type SecureContext } from 'node:tls'

const SIGNED_WITH = sequence(objectId('2a8648ce3d040302'))
const COMMON_NAME = objectId('550403')
const BASIC_CONSTRAINTS = objectId('551d13')
const ALTERNATIVE_NAME = objectId('551d11')
const VALIDITY = sequence(der(0x17, '200101000000Z'), der(0x17, '491231235959Z'))

const newKey = () => generateKeyPairSync('ec', { namedCurve: 'P-256' })

export class Authority {
  /** Programs tell authorities apart by their names. */
  readonly #name = `Throw-away authority ${randomBytes(4).toString('hex')}`
  readonly #key = newKey()
  readonly #serverKey = newKey()
  readonly #contexts = new Map<string, SecureContext>()
  /** A program that trusts this certificate trusts every server of the authority. */
  readonly certificate = this.#issue(this.#name, this.#key.publicKey, [
    sequence(BASIC_CONSTRAINTS, der(4, sequence(der(1, Buffer.of(0xff))))),
  ])

  /** What a server needs to identify itself as this host. */
  contextFor(host: string): SecureContext {
    const known = this.#contexts.get(host)
    if (known) return known
    const name = isIP(host) ? der(0x87, Buffer.from(host.split('.').map(Number))) : der(0x82, host)
    const cert = this.#issue(host, this.#serverKey.publicKey, [
      sequence(ALTERNATIVE_NAME, der(4, sequence(name))),
    ])
    const key = this.#serverKey.privateKey.export({ type: 'pkcs8', format: 'pem' })
    const context = createSecureContext({ key, cert: cert + this.certificate })
    this.#contexts.set(host, context)
    return context
  }

  #issue(subject: string, key: KeyObject, extensions: Buffer[]): string {
    const content = sequence(
      der(0xa0, der(2, Buffer.of(2))),
      der(2, Buffer.concat([Buffer.of(1), randomBytes(8)])),
      SIGNED_WITH,
      distinguishedName(this.#name),
      VALIDITY,
      distinguishedName(subject),
      key.export({ type: 'spki', format: 'der' }),
      der(0xa3, sequence(...extensions)),
    )
    const signature = sign('sha256', content, this.#key.privateKey)
    const whole = sequence(content, SIGNED_WITH, der(3, Buffer.of(0), signature))
    return new X509Certificate(whole).toString()
  }
}

function distinguishedName(text: string): Buffer {
  return sequence(der(0x31, sequence(COMMON_NAME, der(0x0c, text))))
}

function objectId(hex: string): Buffer {
  return der(6, Buffer.from(hex, 'hex'))
}

function sequence(...parts: Buffer[]): Buffer {
  return der(0x30, ...parts)
}

/** Encodes a value as in certificates: its type, its length, its bytes. */
function der(type: number, ...parts: (Buffer | string)[]): Buffer {
  const content = Buffer.concat(parts.map(part => Buffer.from(part)))
  const { length } = content
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.of(type, ...size), content])
}
