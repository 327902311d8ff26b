/*
 * Builds the privacy panel: rows for what is sent, a row that copies or renews the installation
 * number, and a preview of a report. Renewing goes from a confirmation to a shell command, puts
 * the reply in the store and then redraws the section. The preview asks for the payload of the
 * chosen kind, and asks again when updateControls runs after a change of the settings. It sends
 * its first request while the panel is being built, so setOpenPage has to be called before that.
 */
import type { ReportKind } from '../../../../shared/records/telemetry.js'
import { activeAccount, attempt, settings, store } from '../../app/state.js'
import { button, settingRow, statusLine } from '../../components/widgets/index.js'
import { capitalize, el, esc, setChildren } from '../../core/dom.js'
import { confirm } from '../../core/modal.js'
import { success } from '../../core/toast.js'
import { pageContext, redrawSection } from './open-page.js'
import { choiceRow, following, sectionPanel, toggleRow } from './rows.js'

/**
 * The kinds that get a preview button, in this order; the first one is shown at the start. The
 * check against ReportKind keeps the tuple type, so PREVIEWED[0] is known to exist.
 */
const PREVIEWED = ['session', 'install', 'badge', 'discord', 'crash'] as const satisfies readonly ReportKind[]

export function privacy(): HTMLElement {
  return sectionPanel('What is sent', 'Worlds, passwords and game chat are never sent.', [
    choiceRow('privacy.telemetry', 'Reports', 'They show the team which versions are in use.', [
      { value: 'on', label: 'Send them' },
      { value: 'off', label: 'Send none' },
    ]),
    toggleRow('privacy.crashReports', 'Send crash reports', 'The error, and the mod it points to.'),
    toggleRow(
      'privacy.shareModList',
      'Send my list of mods',
      'With a crash report. Finds mods that don’t get on.',
    ),
    toggleRow('privacy.anonymiseHostName', 'Hide this computer’s name', 'Sends a code instead.'),
    toggleRow('privacy.shareLauncherLogs', 'Send the launcher’s log', 'Its last lines, with a crash report.'),
    toggleRow(
      'privacy.identifyAccount',
      'Send my Minecraft account',
      'Name and player ID, so that the team can answer you.',
    ),
    installationRow(),
    previewRow(),
    toggleRow(
      'ai.enabled',
      'Assistant',
      'Gets your questions and, to explain a crash, the errors from the log. Names, chat and addresses stay here.',
    ),
    toggleRow(
      'ai.sendScanReports',
      'Let the assistant read a scan report',
      'Gets each report you open, to explain it.',
    ),
  ])
}

// ---------------------------------------------------------------- the number of this installation

function installationRow(): HTMLElement {
  // Read once while the row is built, so a new number appears here, and is copied, only after the
  // section has been redrawn.
  const id = store.state.app.launcherId
  const copy = async () => {
    const done = await attempt(navigator.clipboard.writeText(id ?? ''), { title: 'Couldn’t copy the number' })
    if (done.ok) success('Number copied')
  }
  return settingRow({
    title: 'Installation number',
    hint: `${id || '—'} stands for the launcher, not for you. It’s sent at every start, even with reports off.`,
    control: el('div', { class: 'setting__controls' }, [
      button({ label: 'Copy', size: 'sm', onClick: copy }),
      button({ label: 'New number…', size: 'sm', onClick: renew }),
    ]),
  })
}

/** What links a player's reports, whatever the number of the installation is. */
function whatStays(): string {
  const computer = settings('privacy.anonymiseHostName')
    ? 'the code for this computer'
    : 'this computer’s name'
  // The account counts only if its switch is on and there is an active account. With that, and the
  // computer's name hidden, the result is “the code for this computer and your Minecraft account”.
  return settings('privacy.identifyAccount') && activeAccount()
    ? `${computer} and your Minecraft account`
    : computer
}

/**
 * Ends without touching the store if the player declines or the command fails, so the old number
 * stays on show.
 */
async function renew(): Promise<void> {
  const agreed = await confirm({
    name: 'new-number',
    title: 'Get a new number?',
    message: `Reports from now on carry it. They also have ${whatStays()}, so the team can still tell that they’re yours.`,
    confirmLabel: 'Get a new one',
    tone: 'primary',
  })
  if (!agreed) return
  const done = await attempt(pageContext().api.shell.command({ id: 'new-launcher-id' }), {
    title: 'Couldn’t get a new number',
  })
  if (!done.ok) return
  const { launcherId } = Object(done.value)
  // The store has to hold the number before the redraw, because installationRow takes it from
  // there.
  store.patch({ app: { launcherId } })
  success('New number', esc(launcherId))
  redrawSection()
}

// ---------------------------------------------------------------- what a report tells

function previewRow(): HTMLElement {
  let shown: ReportKind = PREVIEWED[0]
  // What is sent depends on the switches above, so the area counts as a control that follows the
  // settings: each update requests the kind shown last.
  const area = following(el('div', { class: 'report-preview' }), () => void show(shown))
  let asked = 0

  async function show(kind: ReportKind): Promise<void> {
    const request = ++asked
    shown = kind
    for (const choice of choices) {
      const isChosen = choice.dataset.kind === kind
      choice.classList.toggle('btn--primary', isChosen)
      choice.setAttribute('aria-pressed', String(isChosen))
    }
    const reply = await attempt(pageContext().api.telemetry.preview({ kind }), { silent: true })
    // Replies may arrive out of order. If the player picks “install” while request 1 for “session”
    // is under way, asked becomes 2, and the reply to 1 is dropped instead of covering the newer
    // report.
    if (request !== asked) return
    // The message takes the place of the previous report, which could belong to another kind than
    // the button now marked.
    if (!reply.ok) {
      const text = 'Couldn’t put this report together. Try again in a moment.'
      setChildren(area, el('p', { class: 'section__text', text }))
      return
    }
    const { enabled, payload } = reply.value
    setChildren(
      area,
      statusLine([
        capitalize(kind),
        enabled ? { text: 'Reports are sent', tone: 'ok' } : { text: 'Reports aren’t sent', tone: 'warn' },
      ]),
      el('pre', {
        class: 'sent-report',
        tabindex: 0,
        role: 'group',
        'aria-label': 'What the report contains',
        text: JSON.stringify(payload, null, 2),
      }),
    )
  }

  const choices = PREVIEWED.map(kind => {
    const choice = button({ label: capitalize(kind), size: 'sm', onClick: () => show(kind) })
    choice.dataset.kind = kind
    return choice
  })
  // Has to stay below `choices`: show reads that constant before its first await, and would fail
  // if it ran before the constant is set.
  void show(shown)
  return settingRow({
    title: 'See for yourself',
    hint: 'This is what a report contains. After a crash, it also says what went wrong.',
    control: el('div', {}, [el('div', { class: 'choices' }, choices), area]),
    stack: true,
  })
}
