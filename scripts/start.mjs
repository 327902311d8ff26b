// Starts the launcher: `npm start`, with the program's own arguments after `--`.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { ensureBrowser } from './browser.mjs'
import { build, ensurePackages, root } from './prepare.mjs'

/** Antivirus programs and schools sign web pages anew: whom the system trusts, the launcher trusts. */
const TRUST = { NODE_USE_SYSTEM_CA: '1' }

ensurePackages()
build()
await ensureBrowser()
const child = spawn(process.execPath, [join(root, 'app/dist/main/index.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: { ...TRUST, ...process.env },
})
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal))
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 0)))
