import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Job, on, runJob } from '#app/main/services/jobs.js'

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
