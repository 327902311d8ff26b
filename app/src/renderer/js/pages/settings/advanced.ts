import { attempt, store } from '../../app/state.js'
import { settingRow, statusLine } from '../../components/widgets/index.js'
import { el, setChildren } from '../../core/dom.js'
import { pageContext } from './open-page.js'
import { choiceRow, sectionPanel, sliderRow, textRow, toggleRow } from './rows.js'

export function advanced(): HTMLElement {
  return sectionPanel('Services and logs', 'Empty fields use what is built in.', [
    textRow(
      'advanced.apiBaseUrl',
      'Launcher service',
      'News, updates and the server search come from here.',
      {
        placeholder: 'https://…',
        check: serviceProblem,
      },
    ),
    textRow(
      'advanced.microsoftClientId',
      'Microsoft client ID',
      'Sign in through your own app registration.',
      {
        placeholder: 'Built in',
        check: idProblem(/^[0-9a-f-]{16,36}$/i, 'digits, letters from a to f and hyphens'),
      },
    ),
    textRow('advanced.discordClientId', 'Discord client ID', 'Your status appears under this app.', {
      placeholder: 'Built in',
      check: idProblem(/^\d{15,21}$/, '15 to 21 digits'),
    }),
    choiceRow('advanced.logLevel', 'Log detail', 'Debug helps when you report a problem.', [
      { value: 'debug', label: 'Debug' },
      { value: 'info', label: 'Info' },
      { value: 'warn', label: 'Warnings' },
      { value: 'error', label: 'Errors' },
    ]),
    toggleRow('advanced.verboseIpc', 'Log every request', 'Long logs. Switch off again afterwards.'),
    toggleRow('advanced.keepLauncherOpen', 'Come back after the game'),
    toggleRow('advanced.experimental', 'Unfinished features', 'There are none at the moment.'),
    sliderRow(
      'advanced.gameLogBuffer',
      'Game log',
      'How much the launcher keeps of what the game writes.',
      'lines',
    ),
    connectionRow(),
  ])
}

function connectionRow(): HTMLElement {
  const result = el('div')
  void attempt(pageContext().api.telemetry.health(), { silent: true }).then(health => {
    if (!health.ok) return
    const { ok, latencyMs } = health.value
    const address = store.state.api.base
    setChildren(
      result,
      statusLine([
        ok ? { text: 'Reached', tone: 'ok' } : { text: 'No answer', tone: 'bad' },
        latencyMs === null ? null : { text: `${latencyMs} ms`, data: true },
        address ? { text: address, data: true } : null,
      ]),
    )
  })
  return settingRow({
    title: 'Connection',
    hint: 'Whether the launcher’s service answers.',
    control: result,
  })
}

function serviceProblem(text: string): string | null {
  if (text.trim() === '') return null
  const isAddress = URL.canParse(text) && /^https?:\/\/[^/]/i.test(text)
  return isAddress ? null : 'An address starts with https:// and can’t have spaces.'
}

const idProblem = (shape: RegExp, look: string) => (text: string) =>
  text === '' || shape.test(text) ? null : `This ID is made up of ${look}.`
