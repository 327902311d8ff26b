// Stands inside PeltoLauncher.exe. Without a script on its command line the program is the launcher's starter;
// with one it is an ordinary Node.js, as the launcher's own helper processes need it.
const { dirname, join } = require('node:path')
const { pathToFileURL } = require('node:url')
const vm = require('node:vm')

if (process.argv[2]?.endsWith('.js')) process.argv.splice(1, 1)
else process.argv[1] = join(dirname(process.execPath), 'starter', 'start.js')
// Only scripts from outside the program can import files. Node.js warns of this way, but without a console nobody
// reads it, and writing it can end the program.
const { emitWarning } = process
process.emitWarning = () => {}
const load = vm.runInThisContext('address => import(address)', {
  importModuleDynamically: vm.constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
})
load(pathToFileURL(process.argv[1]).href)
process.emitWarning = emitWarning
