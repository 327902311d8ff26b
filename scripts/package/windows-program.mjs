// Creates PeltoLauncher.exe from the Windows build of Node.js: with the launcher's name, icon and start
// script, and without a console window. The script is embedded in the way that Node.js supports.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit'

const ENGLISH = 1033
const UNICODE = 1200
const RAW_DATA = 10
const WITHOUT_CONSOLE = 2
/** If the last character is changed to 1, Node.js runs the script that is embedded in it. */
const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:0'

/** `node` has to run on this computer, and needs the same version as the Windows build. */
export function makeProgram({ windowsNode, node, version, target }) {
  const program = NtExecutable.from(readFileSync(windowsNode), { ignoreCert: true })
  program.newHeader.optionalHeader.subsystem = WITHOUT_CONSOLE
  const resources = NtExecutableResource.from(program)
  resources.entries.push({
    type: RAW_DATA,
    id: 'NODE_SEA_BLOB',
    lang: ENGLISH,
    codepage: UNICODE,
    bin: bytesOf(packScript(node, join(import.meta.dirname, 'boot.cjs'))),
  })
  const { icons } = Data.IconFile.from(readFileSync(join(import.meta.dirname, 'launcher.ico')))
  for (const { id, lang } of Resource.IconGroupEntry.fromEntries(resources.entries)) {
    Resource.IconGroupEntry.replaceIconsForResource(
      resources.entries,
      id,
      lang,
      icons.map(icon => icon.data),
    )
  }
  const [about] = Resource.VersionInfo.fromEntries(resources.entries)
  const names = {
    ProductName: 'PeltoLauncher',
    FileDescription: 'PeltoLauncher',
    InternalName: 'PeltoLauncher',
  }
  const others = { OriginalFilename: 'PeltoLauncher.exe', CompanyName: 'Pelto SMP', LegalCopyright: '' }
  about.setStringValues({ lang: ENGLISH, codepage: UNICODE }, { ...names, ...others })
  about.setFileVersion(version, ENGLISH)
  about.setProductVersion(version, ENGLISH)
  about.outputToResourceEntries(resources.entries)
  resources.outputResource(program)

  const file = Buffer.from(program.generate())
  const fuse = file.indexOf(FUSE)
  if (fuse < 0) throw new Error('This build of Node.js takes no script.')
  file.write('1', fuse + FUSE.length - 1)
  writeFileSync(target, file)
}

function packScript(node, main) {
  const folder = mkdtempSync(join(tmpdir(), 'pelto-program-'))
  try {
    const output = join(folder, 'blob')
    const config = join(folder, 'config.json')
    writeFileSync(config, JSON.stringify({ main, output, disableExperimentalSEAWarning: true }))
    const { status, stderr } = spawnSync(node, ['--experimental-sea-config', config], { encoding: 'utf8' })
    if (status !== 0) throw new Error(`The start could not be packed: ${stderr}`)
    return readFileSync(output)
  } finally {
    rmSync(folder, { recursive: true })
  }
}

function bytesOf(buffer) {
  return buffer.buffer.slice(buffer.byteOffset, buffer.byteOffset + buffer.length)
}
