// `npm run benchmark`: builds, and measures what players wait for.
import { join } from 'node:path'
import { ensureBrowser } from './browser.mjs'
import { build, ensurePackages, leaveProxy, root, run } from './prepare.mjs'

ensurePackages()
await build({ tests: true })
await ensureBrowser()
leaveProxy()
run(process.execPath, [join(root, 'test/dist/benchmark.js'), ...process.argv.slice(2)])
