/** The mods of the server network, and which version of each is used. */
import type { BrandStatus } from '../../../../shared/records/server-mods.js'
import { attempt } from '../../app/state.js'
import { withdrawNotification } from '../../components/notifications.js'
import { button, dropdown, panel, settingRow, statusLine, toggle } from '../../components/widgets/index.js'
import { el, formatCount, formatRelative, messageOf, redraw, setChildren } from '../../core/dom.js'
import { error as errorToast, success, warn } from '../../core/toast.js'
import { pageContext } from './open-page.js'
import { sectionPanel } from './rows.js'

/**
 * Taken from `BrandStatus` by index, so a row has the type of one entry of `payloads.mods` and
 * follows that record when it changes.
 */
type ModReleases = BrandStatus['payloads']['mods'][number]

const TITLE = 'Server mods'
const BLURB = 'The launcher keeps them up to date in each game.'
const BLURB_OFF = 'They’re off. Each game loses them when you start it.'
const FAILED = 'That didn’t work. Try again in a moment.'

/**
 * Returns its container at once with a loading text in it. Each later draw replaces what is inside
 * that same element, so the page can place it before the status has arrived.
 */
export function serverModsSection(): HTMLElement {
  const { api } = pageContext()
  /** Number of the latest change. Only its reply shows what the player wants. */
  let latest = 0
  const container = el('div', { class: 'grid' }, [
    panel({
      title: TITLE,
      blurb: BLURB,
      body: el('p', { class: 'section__text', text: 'Loading the list…' }),
    }),
  ])

  // A failed request ends as text in the panel and is not thrown on, so callers need no `catch` of
  // their own.
  async function loadServerModsStatus(): Promise<void> {
    try {
      renderServerMods(await api.brand.status())
    } catch (failure) {
      const text = messageOf(failure, String(failure))
      setChildren(
        container,
        panel({ title: TITLE, blurb: BLURB, body: el('p', { class: 'section__text', text }) }),
      )
    }
  }

  /** On success, draws the reply. On failure, loads the current state again. */
  async function runServerModsAction(request: Promise<BrandStatus>, done: string): Promise<void> {
    // The number is taken before the wait. Two quick changes get 1 and 2. When the reply to 1
    // arrives, `latest` is already 2, so that reply is dropped without a redraw or a message.
    latest += 1
    const number = latest
    try {
      const status = await request
      if (number !== latest) return
      renderServerMods(status)
      // Choosing a version while the mods are off also comes through here, and then the
      // notification has to stay.
      if (!status.mods.disabled) withdrawNotification('server-mods')
      // Takes the place of an older message that they are off.
      success(done, undefined, { id: 'server-mods' })
    } catch (failure) {
      errorToast(messageOf(failure, FAILED))
      // The control may already show the choice that failed. Drawing the state that the back end
      // reports puts it right.
      await loadServerModsStatus()
    }
  }

  // A failed request leaves the panels as they are. The reply is drawn before its result is looked
  // at, because it carries a status even when the check for versions did not succeed.
  async function refresh(): Promise<void> {
    const reply = await attempt(api.brand.refresh(), { title: 'Couldn’t check for new versions' })
    if (!reply.ok) return
    renderServerMods(reply.value)
    // Renamed because `refresh` is already the name of this function. A reply without a result
    // counts as a failed check and shows the general text.
    const { refresh: result } = reply.value
    if (result?.ok) success('The list is up to date')
    else warn('Couldn’t check for new versions', result?.error ?? FAILED)
  }

  // Both parts may be absent. Without `mods` the toggle stands at on, because `undefined !==
  // true`. Without `payloads` there are no mod rows, the count is 0 and the list is shown as not
  // loaded.
  function renderServerMods({ mods, payloads }: Partial<BrandStatus>): void {
    const isForcedOff = mods?.forcedOff === true
    const installing = settingRow({
      title: 'Install server mods',
      hint: isForcedOff
        ? 'Off for now: the launcher was started without them.'
        : 'Pelto SMP needs them. Without them, parts of it stay closed.',
      control: toggle({
        value: mods?.disabled !== true,
        disabled: isForcedOff,
        // `void` is enough here, because `runServerModsAction` handles a failed request itself.
        onChange: enabled =>
          void runServerModsAction(
            api.brand.setEnabled({ enabled }),
            enabled ? 'Server mods are on' : 'Server mods are off',
          ),
      }),
    })
    const count = payloads?.cachedJars ?? 0
    redraw(
      container,
      sectionPanel(
        TITLE,
        mods?.disabled ? BLURB_OFF : BLURB,
        [installing, ...(payloads?.mods ?? []).map(releaseRow)],
        [
          button({
            label: 'Check for new versions',
            icon: 'refresh',
            size: 'sm',
            busy: true,
            onClick: refresh,
          }),
        ],
      ),
      sectionPanel('Versions', 'Kept on this computer, so that Play works offline.', [
        statusLine([
          payloads?.available ? { text: 'List loaded', tone: 'ok' } : { text: 'No list yet', tone: 'warn' },
          payloads?.refreshedAt ? `Refreshed ${formatRelative(payloads.refreshedAt)}` : 'Never refreshed',
          `${formatCount(count, 'version')} on this computer`,
        ]),
      ]),
    )
  }

  function releaseRow({ modId, label, pinned, current, options }: ModReleases): HTMLElement {
    // Without a pin, a file `a.jar` gives “The newest is a.jar.” With one, it gives “You chose
    // a.jar.” and the second sentence. The unset `pinned` is filtered out before the parts are
    // joined. The id stands in for a missing file name.
    const hint = [
      current
        ? `${pinned ? 'You chose' : 'The newest is'} ${current.fileName ?? current.id}.`
        : 'Nothing is published yet.',
      pinned && 'Game versions for which it isn’t made get the newest.',
    ]
    // A version that is in use and stored here reads like “a.jar · current · here”. Parts that
    // don’t apply are falsy and drop out.
    const choices = options.map(({ id, fileName, active, local }) => ({
      value: id,
      label: [fileName, active && 'current', local && 'here'].filter(Boolean).join(' · '),
    }))
    // A falsy id spreads to no keys, so the request then holds `modId` alone, and the message says
    // that the mod updates by itself.
    const choose = (id: string) =>
      runServerModsAction(
        api.brand.pin({ modId, ...(id && { releaseId: id }) }),
        id ? `${label} stays on this version` : `${label} now updates by itself`,
      )
    return settingRow({
      title: label,
      hint: hint.filter(Boolean).join(' '),
      control:
        options.length > 0
          ? dropdown({
              value: pinned ?? '',
              options: [{ value: '', label: 'Always the newest' }, ...choices],
              field: `server-mod.${modId}`,
              onChange: choose,
            })
          : null,
    })
  }

  // Not awaited, so the loading text stays until the reply is drawn.
  void loadServerModsStatus()
  return container
}
