// The script inside PeltoLauncher.exe. Without a script on its command line, the program starts the launcher.
// With one, it works like an ordinary Node.js, which the launcher's own helper processes need.
const { dirname, join } = require('node:path')
const { pathToFileURL } = require('node:url')
const vm = require('node:vm')

if (process.argv[2]?.endsWith('.js')) process.argv.splice(1, 1)
else process.argv[1] = join(dirname(process.execPath), 'starter', 'start.js')
// Only scripts that were loaded this way can import files. Node.js prints a warning about it, but without a
// console that can end the program.
const { emitWarning } = process
process.emitWarning = () => {}
const load = vm.runInThisContext('address => import(address)', {
  importModuleDynamically: vm.constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
})
load(pathToFileURL(process.argv[1]).href)
process.emitWarning = emitWarning
