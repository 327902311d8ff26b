/** The dialogs and the few actions that every page, component and command reaches as `context.ui`. */
import type { ToastKind, ToastPayload } from '../../../../shared/records/shell.js'
import * as palette from '../../components/command-palette.js'
import * as notifications from '../../components/notifications.js'
import { progress } from '../../components/widgets/index.js'
import * as contextMenu from '../../core/contextmenu.js'
import { esc } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import type { Context, UiFacade } from '../context.js'
import * as router from '../router.js'
import { getApi, patch, refresh, settings } from '../state.js'
import { remember } from './current.js'
import { dialogs } from './dialogs.js'

export { expiryLabel } from './expiry-label.js'
export { sessionIdForm } from './session-form.js'

/**
 * A page that is on its way out may still be in the document, and its field must not get the
 * focus.
 */
const SEARCH_FIELD = '.page:not([data-state="exiting"]) .search-wrap input'
const ICONS: Partial<Record<ToastKind, string>> = { warn: 'alert', error: 'alert', badge: 'trophy' }

const ui: UiFacade = {
  ...dialogs,
  palette,
  notifications: {
    toggle: notifications.toggle,
    close: notifications.close,
    push: notifications.pushNotification,
  },

  onPageChanged(id) {
    patch({ shell: { page: id } })
    // Nobody waits for this call, and a missing api or a failure is ignored, so that the page
    // change isn't held up.
    getApi()
      ?.shell.setPage({ page: id })
      .catch(() => {})
  },

  onSignedIn() {
    refresh().catch(() => {})
  },

  notifyDurable({ id, kind = 'info', title, message, celebrate, actions = [] }: ToastPayload) {
    if (!title) return
    // Cuts the ISO time after the minutes. Messages at 12:34:05 and 12:34:50 get the same id, but
    // those at 12:34:59 and 12:35:01 get two.
    const minute = new Date().toISOString().slice(0, 16)
    // The first action that leads to a page becomes the entry's target, with its payload as
    // parameters. Only if there is none does the first action go along as it is.
    const action = actions.find(({ id }) => router.pageOfAction(id))
    ui.notifications.push({
      // The same message twice within a minute becomes one entry.
      id: id || `${kind}:${title}:${minute}`,
      kind,
      title,
      message,
      celebrate: celebrate === true,
      icon: ICONS[kind] ?? 'info',
      page: router.pageOfAction(action?.id)?.id,
      params: action?.payload,
      action: action ? undefined : actions[0],
      instance: action?.instance,
    })
  },

  refreshPage() {
    router.reload()?.catch(console.error)
  },

  focusSearch() {
    const fields = [...document.querySelectorAll<HTMLInputElement>(SEARCH_FIELD)]
    // Short lists hide their search field.
    const field = fields.find(field => field.checkVisibility())
    // With no visible field the palette opens instead, and false tells the caller that no field
    // has the focus.
    if (!field) {
      palette.show()
      return false
    }
    field.focus()
    field.select()
    return true
  },

  closeTopLayer() {
    // The first open layer in this order is closed and ends the call, so one call doesn't close
    // two of them. Dialogs get their turn only when none of the three is open.
    for (const layer of [contextMenu, palette, notifications]) {
      if (!layer.isOpen()) continue
      layer.close()
      return true
    }
    return modal.dismissAll()
  },

  toast,
  esc,
  progress,
  settings,
}

export default ui

/** Called once, before anything is mounted. */
export function init(context: Context): UiFacade {
  // Until this has run, `context()` throws, and with it each dialog that asks for it.
  remember(context)
  return ui
}
