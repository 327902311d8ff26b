/*
 * Checks how the fields of a download event become a bar position, a title, a line of detail and a
 * verdict on whether trouble is left. The functions get plain objects and keep no state, so most
 * checks are tables of fields and expected results. Many rows carry leftover or odd values on
 * purpose, since a job collects fields from several events.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  jobCounts,
  jobDetail,
  jobFraction,
  jobPhaseLabel,
  leavesTrouble,
} from '#app/renderer/js/app/job-progress.js'
import type { DownloadEvent } from '#app/shared/records/versions.js'

/** Jobs are merged from many events, so their fields may have any type. */
const job = (fields: object): DownloadEvent => Object.assign({ phase: 'download' as const }, fields)
const MB = 1024 * 1024

test('the bar shows the progress of a job, and never exceeds it', () => {
  const bytes = (received: number) => ({ received: received * MB, total: 100 * MB })
  // All bytes received still gives 0.99 until `queueComplete` is set, as more may be queued. A
  // total of 0 can't be divided by, so the files count instead: 1 of 4 is 0.25. For Java, 3 of 4
  // wins over the 10 percent. Steps without usable counts show 0.02, among them `plan`, whose
  // `files` is a plain number. Digits in a string count as numbers.
  const cases: [object, number][] = [
    [{ bytes: bytes(50) }, 0.5],
    [{ bytes: bytes(100) }, 0.99],
    [{ bytes: bytes(100), queueComplete: true }, 1],
    [{ bytes: { received: 5, total: 0 }, files: { completed: 1, total: 4 } }, 0.25],
    [{}, 0],
    [{ phase: 'java', completed: 3, total: 4, percent: 10 }, 0.75],
    [{ phase: 'java', percent: 37 }, 0.37],
    [{ phase: 'java' }, 0.02],
    [{ phase: 'plan', files: 3918 }, 0.02],
    [{ phase: 'loader' }, 0.02],
    [{ phase: 'verify', files: { completed: '30', total: '40' } }, 0.75],
    [{ phase: 'profile' }, 1],
  ]
  for (const [fields, expected] of cases) {
    assert.equal(jobFraction(job(fields)), expected, JSON.stringify(fields))
  }
  // What is not a number becomes 0, so no NaN gets into the texts or the bar.
  assert.deepEqual(jobCounts(job({ completed: 'many', total: Number.NaN })), { done: 0, total: 0 })
})

test('a job shows its current step, without values from earlier ones', () => {
  // The later rows spread this object to act as leftovers from the download step.
  const download = {
    label: 'Downloading 1.21.11',
    bytes: { received: 412.6 * MB, total: 664.9 * MB },
    files: { completed: 2431, total: 12_345 },
    speed: 18.2 * MB,
    etaMs: 14_000,
  }
  // The detail rounds 62,000 ms to 1m and mentions the 18 fetched files, but not the 3900 reused
  // ones.
  const install = {
    version: '1.21.11',
    files: 3918,
    elapsedMs: 62_000,
    fetched: 18,
    reused: 3900,
    failed: [],
  }
  const check = { checked: true, healthy: false, files: 3918, broken: 1 }
  // Each step shows just what applies to it. While waiting, speed and time left are dropped;
  // unpacking drops the bytes as well; an error keeps the counts and adds its message. A file is
  // shown without its folders, whichever slash divides them. With a speed of 0, the time left is
  // not shown either.
  const cases: [object, title: string, detail: string][] = [
    [download, 'Downloading 1.21.11', '412.6 MB of 664.9 MB · 2431 of 12.3k files · 18.2 MB/s · 14s left'],
    [
      { ...download, waits: true },
      'Downloading 1.21.11',
      'Waiting for the server to answer · 412.6 MB of 664.9 MB · 2431 of 12.3k files',
    ],
    [
      {
        ...download,
        phase: 'natives',
        label: 'Unpacking',
        files: { completed: 1, total: 3 },
        file: 'a\\b/c.jar',
      },
      'Unpacking',
      '1 of 3 files · c.jar',
    ],
    [
      { ...download, phase: 'error', label: 'It failed', file: 'c.jar', message: 'No answer.' },
      'It failed',
      '412.6 MB of 664.9 MB · 2431 of 12.3k files · No answer.',
    ],
    [
      { ...download, phase: 'done', label: 'Finishing', summary: install },
      '1.21.11 is installed',
      '3918 files · took 1m · 18 downloaded',
    ],
    [{ phase: 'done', label: 'Checked', summary: check }, 'Checked', '3918 files checked, 1 problem found'],
    [
      { phase: 'done', label: 'Checked', summary: { ...check, broken: 2 } },
      'Checked',
      '3918 files checked, 2 problems found',
    ],
    [{ files: download.files, speed: 0, etaMs: 29_000_000 }, 'Downloading game files', '2431 of 12.3k files'],
    [{ phase: 'tidying' }, 'Working on it', 'Working…'],
  ]
  for (const [fields, title, detail] of cases) {
    assert.deepEqual([jobPhaseLabel(job(fields)), jobDetail(job(fields))], [title, detail])
  }
})

test('only an install that lacks files and a check that has found some count as trouble', () => {
  // An empty `failed` is fine, one entry is trouble. A check goes by `healthy`, so `found` counts
  // although its `failed` is empty. A finished job without a summary leaves none.
  const summaries = [{ failed: [] }, { failed: [{}] }, { checked: true, healthy: true, failed: [] }]
  const found = { checked: true, healthy: false, failed: [] }
  assert.deepEqual(
    [...summaries, found, undefined].map(summary => leavesTrouble(job({ phase: 'done', summary }))),
    [false, true, false, true, false],
  )
})
