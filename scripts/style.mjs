// `npm run style`: checks the style. `npm run style:fix` also fixes most of what it finds.
import { join } from 'node:path'
import { ensurePackages, root, run } from './prepare.mjs'

ensurePackages()
const biome = join(root, 'node_modules/@biomejs/biome/bin/biome')
run(process.execPath, [biome, 'check', ...process.argv.slice(2), '.'])
