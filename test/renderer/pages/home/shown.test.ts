import { after, before, test } from 'node:test'
import { EVENING, REPLIES } from '../../evening.js'
import { openStage, type Stage } from '../../shown.js'

let stage: Stage

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

test('the home page shows and does the right things on a usual evening', () =>
  stage.plays('pages/home/evening', { page: 'home', state: EVENING, replies: REPLIES }))
