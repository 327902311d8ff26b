import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { toBrowser } from './addresses.js'
import type { PageSetup } from './in-page/protocol.js'

const START = join(dirname(fileURLToPath(import.meta.url)), 'in-page', 'start.js')

/**
 * Builds the script that runs in every document before the page's own: first the page's side of this layer,
 * then the bridge.
 */
export function earlyScript(setup: PageSetup, bridgeFile: string): string {
  const linked: Linked = { names: new Map(), code: '' }
  const start = link(START, linked)
  const bridge = link(bridgeFile, linked)
  const call = `${start}.start(${JSON.stringify(setup)}, ${bridge}.createBridge)`
  return toBrowser(`(() => {'use strict';\n${linked.code}${call}})()`)
}

interface Linked {
  /** Names of the module constants, by file. */
  names: Map<string, string>
  /** The code so far. Every module comes after those that it imports. */
  code: string
}

/**
 * This script can't import anything, so every compiled module becomes a constant with its exports. Only named
 * imports from files and exported declarations are supported.
 */
function link(file: string, linked: Linked): string {
  const known = linked.names.get(file)
  if (known) return known
  const name = `module${linked.names.size}`
  linked.names.set(file, name)
  const exported: string[] = []
  const code = readFileSync(file, 'utf8')
    .replace(/^\/\/# sourceMappingURL=.*$/gm, '')
    .replace(/^import \{([^}]*)\} from '([^']+)';?$/gm, (_, names: string, from: string) => {
      return `const {${names.replace(/ as /g, ': ')}} = ${link(join(dirname(file), from), linked)};`
    })
    .replace(/^export \{\s*\};?$/gm, '')
    .replace(/^export ((?:async )?function|const|class) (\w+)/gm, (_, kind: string, declared: string) => {
      exported.push(declared)
      return `${kind} ${declared}`
    })
  linked.code += `const ${name} = (() => {${code}\nreturn {${exported.join(', ')}}})();\n`
  return name
}
