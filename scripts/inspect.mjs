// `npm run inspect`: builds, and lets the launcher look at itself as a careful tester would.
import { join } from 'node:path'
import { ensureBrowser } from './browser.mjs'
import { build, ensurePackages, root, run } from './prepare.mjs'

ensurePackages()
build({ tests: true })
await ensureBrowser()
run(process.execPath, [join(root, 'test/dist/inspection.js'), ...process.argv.slice(2)])
