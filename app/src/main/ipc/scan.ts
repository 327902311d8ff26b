/** The requests of the mod scanner. */
import { existsSync } from 'node:fs'
import { clipboard, dialogs, system } from '../../platform/index.js'
import * as scanner from '../services/scanner/index.js'
import { reportText } from '../services/scanner/verdict/report-text.js'
import * as stats from '../services/stats/index.js'
import { define } from './registry.js'

const MODS = [{ name: 'Mods', extensions: ['jar', 'zip', 'disabled'] }]

define('scan:run', async ({ path, force }) => {
  const report = await scanner.scan(path, { force: force === true })
  // Some badges count scans.
  stats.evaluate()
  return { report }
})

define('scan:pick', async () => {
  const path = await dialogs.openFile({ title: 'Choose a mod to scan', filters: MODS })
  return path ? { path } : { cancelled: true }
})

define('scan:history', () => scanner.history())

define('scan:detail', ({ id }) => ({ report: scanner.get(id) }))

define('scan:forget', ({ id }) => scanner.forget(id))

define('scan:clear', () => scanner.clear())

define('scan:reveal', async ({ id }) => {
  // Only files that were scanned are touched, never a path that the page sends.
  const { path } = scanner.requireReport(id)
  if (!existsSync(path)) throw new Error('This file is no longer where it was scanned.')
  await system.showInFolder(path)
  return { revealed: path }
})

define('scan:copyReport', async ({ id }) => {
  const text = reportText(scanner.requireReport(id))
  await clipboard.writeText(text)
  return { copied: true, characters: text.length }
})
