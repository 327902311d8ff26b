// `npm test`: builds, checks the style and runs every test. Words after `--` select test files by name. With
// `--record`, tests write what pages show and do into the files that they otherwise compare it with.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { run as runTests } from 'node:test'
import { pathToFileURL } from 'node:url'
import { ensureBrowser } from './browser.mjs'
import { build, ensurePackages, leaveProxy, root, run } from './prepare.mjs'
import report from './report.mjs'
import { useOwnFolder } from './temporary.mjs'
import { Times } from './times.mjs'

/** Ten times what the slowest file takes: only one that hangs takes longer. */
const FILE_LIMIT_MS = 8 * 60_000

const words = process.argv.slice(2).filter(word => word !== '--record')
if (process.argv.includes('--record')) process.env.PELTO_RECORD = 'true'

ensurePackages()
await build({ tests: true })
// Most tests are faster with the browser that has no windows.
await ensureBrowser('chromium-headless-shell')
leaveProxy()
// Every developer's tests see the same numbers and dates, and Java's compiler can read paths with any letters.
process.env.LC_ALL = 'C.UTF-8'
delete process.env.LANGUAGE
if (words.length === 0) {
  console.log('Checking the style … (`npm run style:fix` fixes most of what it finds)')
  run(process.execPath, [join(root, 'scripts/style.mjs')])
}
// Found by their sources, because compiled tests may remain after their source is deleted.
const files = readdirSync(join(root, 'test'), { recursive: true })
  .filter(name => name.endsWith('.test.ts'))
  .filter(name => words.length === 0 || words.some(word => name.includes(word)))
  .map(name => join(root, 'test', 'dist', name.replace(/ts$/, 'js')))
if (files.length === 0) {
  console.error(`No test file has ${words.join(' or ')} in its name.`)
  process.exit(1)
}
console.log(`Test files to run: ${files.length}. Failures are repeated at the end.\n`)
useOwnFolder()
const times = new Times(join(root, 'test/dist/.times.json'))
const startsLauncher = file => /launcher\.js'/.test(readFileSync(file, 'utf8'))
// The processes of the test files take these over. With the second one, no test can reach a real service.
process.execArgv.push(
  '--enable-source-maps',
  `--import=${pathToFileURL(join(root, 'test/dist/world/names.js'))}`,
)
const results = runTests({
  files: times.longestFirst(files, file => (startsLauncher(file) ? 60_000 : 0)),
  concurrency: true,
  timeout: FILE_LIMIT_MS,
})
const took = new Map()
for (const kind of ['test:pass', 'test:fail']) {
  results.on(kind, ({ file, nesting, details, todo }) => {
    if (nesting === 0 && file) took.set(file, (took.get(file) ?? 0) + details.duration_ms)
    if (kind === 'test:fail' && !todo) process.exitCode = 1
  })
}
results.on('end', () => times.save(took))
results.compose(report).pipe(process.stdout)
