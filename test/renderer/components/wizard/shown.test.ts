/*
 * Plays the steps of the first-run setup on one stage, each from a state without accounts or
 * instances. A step is reached by pressing Continue once for every step before it, and some steps
 * add stories in which answers come late or change between two presses.
 */
import { after, before, test } from 'node:test'
import { ACCOUNTS, EVENING, REPLIES } from '../../evening.js'
import { late, openStage, type Scene, type Stage } from '../../shown.js'

let stage: Stage

before(async () => {
  stage = await openStage()
})

after(() => stage.close())

const [, veikko] = ACCOUNTS
const ADDED = { account: veikko }
/**
 * Steps without an entry have no stories. In version, the reply for 1.20.4 comes late, so the
 * choice of 26w07a is answered first.
 */
const STORIES: Readonly<Record<string, Scene['stories']>> = {
  version: {
    'The first choice is only saved after the second one': [
      { 'versions:pick 1.20.4': late({}) },
      '1.20.4',
      '26w07a',
      5000,
    ],
  },
  account: {
    'The first Microsoft window is left open': [
      { 'accounts:beginLogin': { configured: true, flowId: 'first', mode: 'window' } },
      'Sign in with Microsoft',
      { 'accounts:beginLogin': { configured: true, flowId: 'second', mode: 'window' } },
      'Sign in with Microsoft',
    ],
    'A pasted session is hidden again': [
      { 'accounts:addSession': ADDED, 'accounts:setActive': { active: veikko } },
      'Show the text',
      'Or paste a game session ← eyJ',
    ],
    'The player goes back while the session is being checked': [
      { 'accounts:addSession': late(ADDED), 'accounts:setActive': { active: veikko } },
      'Or paste a game session ← eyJ…',
      'Continue',
      'Back',
      5000,
    ],
  },
}
/**
 * The order must match the setup's own: memory has index 3, so three presses of Continue lead to
 * it.
 */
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
      stories: STORIES[name],
      press: '.wizard__foot, .wizard__body :is(.switch, .btn, .range, .theme-card:nth-child(3))',
    }))
}
