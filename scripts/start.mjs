// Starts the launcher: `npm start`, with the program's own arguments after `--`.
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import * as tls from 'node:tls'
import { ensureBrowser } from './browser.mjs'
import { build, ensurePackages, root } from './prepare.mjs'

/**
 * Antivirus programs, schools and companies replace the certificates of secure connections with their own.
 * Since version 22.19 of Node.js, the launcher can ask the system which ones to trust. Before that, Node.js
 * needs a list of them, which Linux has in one of these places.
 */
const list = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
].find(existsSync)
const trust = list && !tls.setDefaultCACertificates ? { NODE_EXTRA_CA_CERTS: list } : {}

ensurePackages()
await build()
const words = process.argv.slice(2)
// It opens no window, and servers have no browser.
if (!words.some(word => word.startsWith('--install-java'))) await ensureBrowser()
const child = spawn(process.execPath, [join(root, 'app/dist/program/index.js'), ...words], {
  stdio: 'inherit',
  env: { ...trust, ...process.env },
})
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal))
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 0)))
