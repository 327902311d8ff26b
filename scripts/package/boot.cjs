// The script inside PeltoLauncher.exe. Without a script on its command line, the program starts the launcher.
// With one, it works like an ordinary Node.js, which the launcher's own helper processes need.
const { spawnSync } = require('node:child_process')
const { existsSync } = require('node:fs')
const { dirname, join } = require('node:path')
const { pathToFileURL } = require('node:url')
const vm = require('node:vm')

if (process.argv[2]?.endsWith('.js')) process.argv.splice(1, 1)
else process.argv[1] = join(dirname(process.execPath), 'starter', 'start.js')
if (!existsSync(process.argv[1])) endAlone()
// Only scripts that were loaded this way can import files. Node.js prints a warning about it, but without a
// console that can end the program.
const { emitWarning } = process
process.emitWarning = () => {}
const load = vm.runInThisContext('address => import(address)', {
  importModuleDynamically: vm.constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
})
load(pathToFileURL(process.argv[1]).href)
process.emitWarning = emitWarning

/** From inside an archive, Windows unpacks only the program that was clicked. */
function endAlone() {
  // The invisible owner keeps the message above the archive's window, and is hidden in its place: Windows does that to
  // the first window of a process without a console.
  const script = `Add-Type -AssemblyName System.Windows.Forms
    $owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
    $owner.Show()
    [void][System.Windows.Forms.MessageBox]::Show($owner, $env:PELTO_TEXT, 'PeltoLauncher')`
  const PELTO_TEXT =
    'Unpack the whole archive first: right-click it and choose “Extract All…”. Then start PeltoLauncher in the new folder.'
  const system = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32')
  spawnSync(join(system, 'WindowsPowerShell/v1.0/powershell.exe'), ['-NoProfile', '-Command', script], {
    env: { ...process.env, PELTO_TEXT },
    stdio: 'ignore',
    windowsHide: true,
  })
  process.exit(1)
}
