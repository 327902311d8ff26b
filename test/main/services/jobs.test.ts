import assert from 'node:assert/strict'
import { once } from 'node:events'
import { test } from 'node:test'
import { cancelJob, type Job, on, runJob } from '#app/main/services/jobs.js'

const labels = { done: 'Done', cancelled: 'Cancelled', error: 'Failed' }
const work = { phase: 'download', label: 'Downloading' } as const

test('a job ends with exactly one last event, whatever happens', async () => {
  const told: string[] = []
  on(({ jobId, phase }) => told.push(`${jobId} ${phase}`))
  let tell: Job['tell'] = () => {}
  await runJob({ id: 'good', labels }, async job => {
    tell = job.tell
    tell(work)
  })
  tell(work)
  const bad = runJob({ id: 'bad', labels }, () => Promise.reject(new Error('The disk is full.')))
  await assert.rejects(bad, /disk is full/)
  assert.deepEqual(told, ['good download', 'good done', 'bad error'])
})

test('a job can be cancelled, even if one with the same id has ended since it began', async () => {
  const plan = { id: 'runtime', cancellable: true, labels } as const
  let end = () => {}
  const first = runJob(plan, () => new Promise<void>(resolve => (end = resolve)))
  const second = runJob(plan, ({ signal }) => once(signal, 'abort'))
  end()
  await first
  assert.equal(cancelJob('runtime').cancelled, true)
  await second
})
