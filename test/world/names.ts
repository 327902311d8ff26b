/**
 * Redirects the outside names that a program connects to into the world of its test. The program isn't
 * changed: it requests `https://api.example` as always. Names that no test serves aren't found, so no test
 * ever reaches the real service.
 *
 * This works in every process that imports this module. The programs that a test starts read the targets from
 * the file in `PELTO_TEST_NAMES`, again for every connection.
 */

import { createHash, X509Certificate } from 'node:crypto'
import dns from 'node:dns'
import { mkdtempSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { isIP, type NetConnectOpts, Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import tls from 'node:tls'
import { remove } from '../remove.js'

interface Names {
  /** Ports on the loopback address, by the host and port that they replace, such as `api.example:443`. */
  ports: Record<string, number>
  /** Certificates of the authorities that the program should trust. */
  trusted: string[]
}

/** Changes the targets of the names, for this process and for the programs that it starts. */
export function changeNames(change: (names: Names) => void): void {
  const names = readNames()
  change(names)
  process.env.PELTO_TEST_NAMES ??= newFile()
  const file = process.env.PELTO_TEST_NAMES
  // Renamed at the end, because another program may be reading the file.
  writeFileSync(`${file}.new`, JSON.stringify(names))
  renameSync(`${file}.new`, file)
}

/** Switches that make a browser use the same names. */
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
    // Otherwise, a page from outside may not contact this computer.
    ['disable-features', 'LocalNetworkAccessChecks'],
  ]
}

function newFile(): string {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-names-'))
  process.once('exit', () => remove(folder))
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

// Every client uses this function, no matter which library it has. Node's own functions pass a prepared list
// of arguments.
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

function notFound(host: string, syscall: string): Error {
  const error = new Error(`${syscall} ENOTFOUND ${host}`)
  return Object.assign(error, { code: 'ENOTFOUND', syscall, hostname: host })
}

const { lookup } = dns
Object.assign(dns, {
  lookup(host: string, ...others: unknown[]) {
    const done = others.at(-1)
    if (isOwn(host) || typeof done !== 'function') return Reflect.apply(lookup, dns, [host, ...others])
    process.nextTick(() => done(notFound(host, 'getaddrinfo')))
  },
})

// A test that wants answers has a name server of its own.
const outside = String(dns.getServers())
const { resolveSrv } = dns.promises
dns.promises.resolveSrv = async host => {
  if (String(dns.getServers()) === outside) throw notFound(host, 'querySrv')
  return resolveSrv(host)
}
syncBuiltinESMExports()
