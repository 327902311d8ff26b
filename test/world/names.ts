/**
 * Leads the outside names that a program connects to into the world of its test. It works from below: the program
 * asks for `https://api.example` as always, and no part of it knows. A name that nobody plays isn't found, so no
 * test ever reaches the real one.
 *
 * Whoever imports this module is led. The programs that a test starts read where to from the file named in
 * `PELTO_TEST_NAMES`, again for every connection.
 */

import { createHash, X509Certificate } from 'node:crypto'
import dns from 'node:dns'
import { mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { isIP, type NetConnectOpts, Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import tls from 'node:tls'

interface Names {
  /** Ports on the loopback address, by the name and port that they stand for, as `api.example:443`. */
  ports: Record<string, number>
  /** Certificates of the authorities that the program trusts. */
  trusted: string[]
}

/** Changes where the names lead, for this process and for the programs that it starts. */
export function changeNames(change: (names: Names) => void): void {
  const names = readNames()
  change(names)
  process.env.PELTO_TEST_NAMES ??= newFile()
  const file = process.env.PELTO_TEST_NAMES
  // Another program may be reading it.
  writeFileSync(`${file}.new`, JSON.stringify(names))
  renameSync(`${file}.new`, file)
}

/** Leads a browser to the names that are played now. */
export function browserSwitches(): [name: string, value: string][] {
  const { ports, trusted } = readNames()
  const rules = Object.entries(ports).map(([name, port]) => `MAP ${name} 127.0.0.1:${port}`)
  const keys = trusted.map(certificate => {
    const key = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' })
    return createHash('sha256').update(key).digest('base64')
  })
  return [
    ['host-resolver-rules', [...rules, 'MAP * ~NOTFOUND', 'EXCLUDE localhost', 'EXCLUDE 127.0.0.1'].join()],
    ['ignore-certificate-errors-spki-list', keys.join()],
    // A page from outside may otherwise ask for nothing on this computer.
    ['disable-features', 'LocalNetworkAccessChecks'],
  ]
}

function newFile(): string {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-names-'))
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
  return join(folder, 'names.json')
}

function readNames(): Names {
  const file = process.env.PELTO_TEST_NAMES
  return file ? JSON.parse(readFileSync(file, 'utf8')) : { ports: {}, trusted: [] }
}

function isOwn(host: string): boolean {
  return isIP(host) > 0 || /^(.*\.)?localhost$/.test(host)
}

function led(options: NetConnectOpts): NetConnectOpts {
  if (!('port' in options) || !options.host || isOwn(options.host)) return options
  const port = readNames().ports[`${options.host}:${options.port}`.toLowerCase()]
  return port === undefined ? options : { ...options, host: '127.0.0.1', port }
}

// Every client ends up here, whichever library it uses. Node's own functions hand over a prepared list.
const { connect } = Socket.prototype
Socket.prototype.connect = function (this: Socket, ...args: unknown[]) {
  const [options, onConnect] = Array.isArray(args[0]) ? args[0] : args
  return Reflect.apply(connect, this, typeof options === 'object' ? [led(options), onConnect] : args)
}

const { createSecureContext } = tls
tls.createSecureContext = options => {
  const context = createSecureContext(options)
  if (options?.ca) return context
  for (const certificate of readNames().trusted) Object(context.context).addCACert(certificate)
  return context
}

const { lookup } = dns
Object.assign(dns, {
  lookup(host: string, ...others: unknown[]) {
    const done = others.at(-1)
    if (isOwn(host) || typeof done !== 'function') return Reflect.apply(lookup, dns, [host, ...others])
    const error = new Error(`getaddrinfo ENOTFOUND ${host}`)
    process.nextTick(() =>
      done(Object.assign(error, { code: 'ENOTFOUND', syscall: 'getaddrinfo', hostname: host })),
    )
  },
})
syncBuiltinESMExports()
