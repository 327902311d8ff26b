import { after, before, test } from 'node:test'
import { EVENING, REPLIES } from '../../evening.js'
import { openStage, type Stage } from '../../shown.js'

let stage: Stage

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

const STEPS = ['welcome', 'account', 'version', 'memory', 'look', 'summary']

for (const [index, name] of STEPS.entries()) {
  test(`the first steps: ${name}`, () =>
    stage.plays(`components/wizard/${name}`, {
      page: 'home',
      state: {
        ...EVENING,
        accounts: { accounts: [], activeId: null, active: null },
        instances: { list: [], selectedId: null, lastPlayedId: null },
        shell: { ...EVENING.shell, firstRun: true },
      },
      replies: REPLIES,
      first: STEPS.slice(0, index).map(() => 'Continue'),
      within: '.wizard',
      press: '.wizard__foot, .wizard__body :is(.switch, .btn, .range, .theme-card:nth-child(3))',
    }))
}
