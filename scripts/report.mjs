// The report of `npm test`. It is the runner's own, but with the counts at the very end, below the failures.
import { Readable } from 'node:stream'
import { spec } from 'node:test/reporters'

const COUNT = /^(tests|suites|pass|fail|cancelled|skipped|todo|duration_ms) [\d.]+$/

export default async function* report(events) {
  const counts = []
  async function* withoutCounts() {
    for await (const event of events) {
      const { message, nesting } = event.data ?? {}
      if (event.type === 'test:diagnostic' && nesting === 0 && COUNT.test(message)) counts.push(message)
      else yield event
    }
  }
  yield* Readable.from(withoutCounts()).compose(new spec())
  yield `\n${counts.map(count => `# ${count}\n`).join('')}`
}
