// `npm test`: builds, checks the style and runs every test. Words after `--` keep only matching test files.
import { readdirSync } from 'node:fs'
import { join, relative } from 'node:path'
import { ensureBrowser } from './browser.mjs'
import { build, ensurePackages, root, run } from './prepare.mjs'

ensurePackages()
build({ tests: true })
await ensureBrowser()
const words = process.argv.slice(2)
if (words.length === 0)
  run(process.execPath, [join(root, 'node_modules/@biomejs/biome/bin/biome'), 'check', '.'])
const files = readdirSync(join(root, 'test/dist'), { recursive: true })
  .filter(name => name.endsWith('.test.js'))
  .filter(name => words.length === 0 || words.some(word => name.includes(word)))
  .map(name => relative(root, join(root, 'test/dist', name)))
  .sort()
run(process.execPath, ['--test', '--test-timeout=240000', ...files])
