/*
 * Runs a fixture program in real processes with a real browser, and follows it through the diary
 * that it writes to a shared folder. Each test gets a `Home`, starts programs there, waits for
 * their notes, ends them in some way, and then checks exit codes, the last note and that no
 * browser is left. Browsers are recognized by the folder’s path in their command line, so tests
 * with different folders can run at the same time.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, fork, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { findBrowser } from '#app/platform/find-browser.js'
import { lightBrowser } from '../light-browser.js'
import { findProcesses, killBrowser, killProcesses } from '../processes.js'
import { remove } from '../remove.js'

const program = fileURLToPath(new URL('fixtures/program.js', import.meta.url))

/** Programs that share a data folder, and the events that they have noted there. */
class Home {
  readonly folder = mkdtempSync(join(tmpdir(), 'life-'))

  start(browser = lightBrowser()): ChildProcess {
    // Without the two display variables, the child isn't pointed to the desktop of whoever runs
    // the tests. The order below matters: a PELTO_BROWSER from outside wins over `browser`,
    // whereas the last two values can't be overridden.
    const { DISPLAY, WAYLAND_DISPLAY, ...env } = process.env
    return fork(program, {
      // On some systems it names a folder that isn't there.
      env: { PELTO_BROWSER: browser, ...env, XDG_RUNTIME_DIR: '/missing', PROGRAM_FOLDER: this.folder },
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
  }

  /**
   * Several programs can write to one diary, so it waits for the note with this child’s own
   * process id.
   */
  async startWithWindow(browser?: string): Promise<ChildProcess> {
    const child = this.start(browser)
    await this.untilNoted(`open ${child.pid}`)
    return child
  }

  /**
   * No file means no notes yet. Without trimming, the final line break would add an empty note,
   * and `at(-1)` would return that.
   */
  diary(): string[] {
    const file = join(this.folder, 'diary')
    return existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : []
  }

  /**
   * Looks through the whole diary each time, for at least 30 seconds (600 × 50 ms). A note from
   * earlier counts, too, so callers need one that can't be there already.
   */
  async untilNoted(note: string | RegExp): Promise<string> {
    for (let tries = 0; tries < 600; tries++) {
      const found = this.diary().find(line => (typeof note === 'string' ? line === note : note.test(line)))
      if (found) return found
      await sleep(50)
    }
    assert.fail(`Never noted: ${note}`)
  }

  browsers(): number[] {
    return findProcesses(command => command.includes(this.folder))
  }

  async untilNoBrowser(): Promise<void> {
    for (let tries = 0; tries < 100 && this.browsers().length > 0; tries++) await sleep(50)
    // Looks once more instead of just failing, so that an error shows the process ids that are
    // left.
    assert.deepEqual(this.browsers(), [])
  }

  async remove(): Promise<void> {
    // Processes go first, since a running browser could still write to the folder while it is
    // being deleted.
    killProcesses(command => command.includes(this.folder))
    await sleep(50)
    remove(this.folder)
  }
}

async function endOf(child: ChildProcess): Promise<number | null> {
  // A child that has already ended emits no second `exit`, and waiting for it would never finish.
  // After a deadly signal, the exit code is null.
  if (child.exitCode === null && child.signalCode === null) await once(child, 'exit')
  return child.exitCode
}

const options = { skip: process.platform !== 'linux' && 'looks for processes in /proc', concurrency: true }

describe('the life of the program', options, () => {
  const atHome = (name: string, run: (home: Home) => Promise<void>) =>
    test(name, async () => {
      const home = new Home()
      try {
        await run(home)
      } finally {
        await home.remove()
      }
    })

  atHome(
    'after it was killed, no browser keeps running, and the next start takes over its lock',
    async home => {
      // This lock file was left by a full disk, or by a clock that was ahead.
      const lock = join(home.folder, 'instance.lock')
      writeFileSync(lock, '')
      // The time is in seconds since 1970, so this is in the year 2106.
      utimesSync(lock, 2 ** 32, 2 ** 32)
      // The browser that players have must notice it, too. The parent never does, so the process stays listed.
      const command = '"$0" "$1" & exec sleep 600'
      const env = { ...process.env, PELTO_BROWSER: findBrowser(), PROGRAM_FOLDER: home.folder }
      // Node.js becomes `$0` and the fixture `$1`. `exec` turns the shell into `sleep` under the
      // same process id, so killing `parent` later ends the sleep.
      const parent = spawn('sh', ['-c', command, process.execPath, program], { env, stdio: 'ignore' })
      parent.unref()
      const pid = Number((await home.untilNoted(/^open /)).slice('open '.length))
      assert.ok(home.browsers().length > 0)
      // This signal can't be handled, so the program has no chance to close its browser.
      process.kill(pid, 'SIGKILL')
      await home.untilNoBrowser()

      // The parent is killed only after this start, so the old process id is still listed while
      // the lock is taken over.
      const next = await home.startWithWindow()
      parent.kill()
      // For the next start, the clock is years ahead.
      utimesSync(lock, 1, 1)
      // The lock looks decades old now, but its holder is running, so this start has to give way
      // and end with 0.
      const refused = home.start()
      assert.equal(await endOf(refused), 0)
      await home.untilNoted('second start')
      // Ctrl+C in a terminal can arrive twice at once.
      for (const signal of ['SIGSTOP', 'SIGINT', 'SIGTERM', 'SIGCONT'] as const) next.kill(signal)
      assert.equal(await endOf(next), 0)
      assert.equal(home.diary().at(-1), 'saved')
      await home.untilNoBrowser()
    },
  )

  atHome(
    'everything is saved if the browser crashes, and an immediate exit waits for nothing',
    async home => {
      const bereft = await home.startWithWindow()
      killBrowser(home.folder)
      assert.equal(await endOf(bereft), 0)
      assert.equal(home.diary().at(-1), 'saved')

      const hasty = await home.startWithWindow()
      hasty.send('exit')
      assert.equal(await endOf(hasty), 3)
      await home.untilNoBrowser()
      // The exit code 3 and the missing "saved" show that nothing was awaited: the note about the
      // window is still the last.
      assert.equal(home.diary().at(-1), `open ${hasty.pid}`)
    },
  )

  atHome('it restarts once the old process has saved and exited', async home => {
    const first = await home.startWithWindow()
    first.send('relaunch')
    assert.equal(await endOf(first), 0)
    // Matches the note of any process but the first. Because of the `$`, a first id of 12 doesn't
    // rule out a new id of 123.
    const note = await home.untilNoted(new RegExp(`^open (?!${first.pid}$)`))
    assert.deepEqual(home.diary(), [`open ${first.pid}`, 'saved', note])
    // The new process isn't a child of this one, so its id from the diary is the only handle to
    // it.
    process.kill(Number(note.slice('open '.length)), 'SIGTERM')
    await home.untilNoBrowser()
  })
})
