import assert from 'node:assert/strict'
import { test } from 'node:test'
import { writeWhole } from '#app/main/util/files.js'

test("a file fails at once if its folder can't be created", {
  skip: process.platform !== 'linux',
  timeout: 5000,
}, async () => {
  // As on a mount point whose drive is missing. Node.js itself would try for ever.
  await assert.rejects(writeWhole('/proc/away/list.json', ''), { code: 'ENOENT' })
})
