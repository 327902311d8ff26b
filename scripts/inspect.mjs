// `npm run inspect`: builds the launcher, then lets it inspect itself as a careful tester would.
import { join } from 'node:path'
import { ensureBrowser } from './browser.mjs'
import { build, ensurePackages, leaveProxy, root, run } from './prepare.mjs'
import { useOwnFolder } from './temporary.mjs'

ensurePackages()
await build({ tests: true })
await ensureBrowser()
leaveProxy()
useOwnFolder()
run(process.execPath, [join(root, 'test/dist/inspection.js'), ...process.argv.slice(2)])
