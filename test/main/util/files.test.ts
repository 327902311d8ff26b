/*
 * Tests the helpers that write, move and tidy up files, and the one that turns system errors into
 * sentences for the player. Most of it works on real files in one temporary folder. The tests run
 * in order, and the one about leftovers compares the whole content of that folder, so nothing may
 * be put there before it.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { clearLeftovers, diskTrouble, moveFile, writeWhole } from '#app/main/util/files.js'
import { remove } from '../../remove.js'

const folder = mkdtempSync(join(tmpdir(), 'pelto-files-'))
after(() => remove(folder))

// The time limit turns an endless attempt into a failure.
test("a file fails at once if its folder can't be created", {
  skip: process.platform !== 'linux',
  timeout: 5000,
}, async () => {
  // As on a mount point whose drive is missing. Node.js itself would try for ever.
  await assert.rejects(writeWhole('/proc/away/list.json', ''), { code: 'ENOENT' })
})

test('the player reads why a file can’t be written, but gets no such words for other failures', () => {
  const path = join('worlds', 'level.dat')
  // Without a path there is no folder to name, so a bare EACCES gets no sentence. ENOENT gets one
  // only when creating a folder failed; for a file that couldn't be opened it stays unexplained.
  const cases: [error: object, said: RegExp | undefined][] = [
    [{ code: 'ENOSPC' }, /disk is full/],
    [{ code: 'EACCES', path }, /can’t write to worlds\./],
    [{ code: 'EACCES' }, undefined],
    [{ code: 'EBUSY', path }, /Another program is using a file in worlds/],
    [{ code: 'EISDIR', path }, /“level\.dat” in worlds is a folder, but the launcher needs a file/],
    [{ code: 'EEXIST', path }, /“level\.dat” in worlds is a file, but the launcher needs a folder/],
    [{ code: 'EIO', path }, /disk with worlds isn’t working/],
    [{ code: 'ENOENT', path, syscall: 'mkdir' }, /can’t create a folder in worlds/],
    [{ code: 'ENOENT', path, syscall: 'open' }, undefined],
  ]
  for (const [details, said] of cases) {
    const trouble = diskTrouble(Object.assign(new Error('failed'), details))
    if (said) assert.match(trouble ?? '', said)
    else assert.equal(trouble, undefined)
  }
})

test('of unfinished files, only those of launchers that have ended are deleted', () => {
  // spawnSync returns once the process has ended, so this number belongs to a launcher that is
  // gone.
  const { pid } = spawnSync(process.execPath, ['--version'])
  // Each name lacks one condition for deletion: the first has no process number, the second names
  // a parent process that still runs, the third has no leading dot, and the last is a finished
  // file.
  const kept = ['.list.json.a1.tmp', `.list.json.a1.${process.ppid}.tmp`, `list.json.${pid}.tmp`, 'list.json']
  for (const name of [...kept, `.list.json.a1.${pid}.tmp`]) writeFileSync(join(folder, name), '')
  clearLeftovers(folder)
  assert.deepEqual(readdirSync(folder).sort(), kept.sort())
})

// /dev/shm is a file system of its own in memory. A plain rename can't cross into it, so the move
// has to copy the content and then delete the source.
test('a file moves to another disk, too', {
  skip: !existsSync('/dev/shm') && 'this system has no second disk for every user',
}, async t => {
  const other = mkdtempSync('/dev/shm/pelto-files-')
  t.after(() => remove(other))
  const from = join(folder, 'mod.jar')
  const to = join(other, 'mod.jar')
  writeFileSync(from, 'a mod')
  await moveFile(from, to)
  assert.deepEqual([existsSync(from), readFileSync(to, 'utf8')], [false, 'a mod'])
})
