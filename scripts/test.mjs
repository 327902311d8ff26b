// `npm test`: builds, checks the style and runs every test. Words after `--` keep only matching test files.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { ensureBrowser } from './browser.mjs'
import { build, ensurePackages, root, run } from './prepare.mjs'

const words = process.argv.slice(2)

ensurePackages()
build({ tests: true })
await ensureBrowser()
if (words.length === 0) {
  console.log('Checking the style … (`npm run style:fix` mends most of what it finds)')
  run(process.execPath, [join(root, 'node_modules/@biomejs/biome/bin/biome'), 'check', '.'])
}
// Found by their sources: what a deleted test was compiled to may still lie there.
const files = readdirSync(join(root, 'test'), { recursive: true })
  .filter(name => name.endsWith('.test.ts'))
  .filter(name => words.length === 0 || words.some(word => name.includes(word)))
  .map(name => join('test', 'dist', name.replace(/ts$/, 'js')))
  .sort()
if (files.length === 0) {
  console.error(`No test file has ${words.join(' or ')} in its name.`)
  process.exit(1)
}
console.log(`Test files to run: ${files.length}. What fails is told again at the end.\n`)
run(process.execPath, [
  '--enable-source-maps',
  '--test',
  '--test-timeout=240000',
  '--test-reporter=./scripts/report.mjs',
  ...files,
])
