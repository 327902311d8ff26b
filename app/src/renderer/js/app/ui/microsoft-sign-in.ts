import type {
  DeviceLoginStart,
  LoginFlowEvent,
  LoginStatus,
  PublicAccount,
} from '../../../../shared/records/accounts.js'
import { button, el, notice, panel, progress } from '../../components/widgets/index.js'
import { messageOf, setChildren } from '../../core/dom.js'
import * as toast from '../../core/toast.js'
import { attempt, store } from '../state.js'
import { context } from './current.js'

export interface MicrosoftSignInOptions {
  onDone: (player: { name: string; account?: PublicAccount }) => unknown
  /** If this is set, a cancel button replaces the sign-in button while a sign-in runs. */
  onCancel?: () => unknown
}

export interface MicrosoftSignIn {
  /** Holds the button that starts the sign-in. */
  actions: HTMLElement
  /** Shows the next step, the progress or the error. */
  status: HTMLElement
  focus(): void
  /** Stops showing the sign-in, which keeps running. */
  stop(): void
}

const DEVICE_PAGE = 'https://www.microsoft.com/link'
const WORKING: readonly LoginStatus[] = ['exchanging', 'finishing']
const FAILED: readonly LoginStatus[] = ['error', 'expired', 'declined', 'cancelled']

/** Sign-ins whose outcome is shown in a dialog, so they need no toast. */
const shown = new Set<string>()
/** The sign-in that was still running when its dialog closed. The player can finish it in its own window. */
let left: string | null = null

export function isShown(flowId: string): boolean {
  return shown.has(flowId)
}

/** Signing in with Microsoft, as the dialog and the first steps show it. */
export function microsoftSignIn({ onDone, onCancel }: MicrosoftSignInOptions): MicrosoftSignIn {
  const { api } = context()
  const status = el('div', { class: 'signin__status', role: 'status' })
  const begin = button({
    label: 'Sign in with Microsoft',
    icon: 'external',
    tone: 'primary',
    size: 'lg',
    busy: true,
    onClick: start,
  })
  const cancel = button({
    label: 'Cancel',
    tone: 'ghost',
    onClick: () => {
      isCancelled = true
      end()
      onCancel?.()
    },
  })
  const actions = el('div', { class: 'row' }, begin)
  const finishing = finishingPanel()
  /** Id of the running sign-in that is shown here. */
  let flowId: string | null = null
  let isStopped = false
  let isCancelled = false
  const unwatch = store.watch('loginFlow', follow)

  async function start(): Promise<void> {
    // The error of the last sign-in says nothing about this one.
    setChildren(status)
    // On a hanging connection, starting the sign-in can take most of a minute.
    if (onCancel) actions.append(cancel)
    const reply = await attempt(api.accounts.beginLogin(), { silent: true })
    if (!reply.ok) {
      if (!isCancelled) toast.error('Couldn’t sign in', messageOf(reply.error, 'Try again in a moment.'))
      return
    }
    const { value: flow } = reply
    // A new sign-in makes the first window useless, and it would stay open.
    end()
    if (left) cancelFlow(left)
    left = null
    flowId = flow.flowId
    if (isCancelled) end()
    if (isStopped) {
      left = flowId
      return
    }
    if (!flow.configured) {
      fail(
        'Signing in with Microsoft isn’t set up in this launcher.',
        'A game session works as well, if you have one.',
      )
      return
    }
    shown.add(flowId)
    setChildren(status, flow.mode === 'device' ? codePanel(flow) : windowPanel())
    if (onCancel) {
      setChildren(actions, cancel)
      const next = status.querySelector<HTMLElement>('.btn--primary') ?? cancel
      next.focus()
    }
    // The sign-in may have ended before this reply arrived.
    follow(store.state.loginFlow)
  }

  function follow(flow: LoginFlowEvent | null | undefined): void {
    if (!flow || flow.flowId !== flowId) return
    const { account, error, message } = flow
    if (flow.status === 'done') {
      forget()
      stop()
      onDone({ name: account?.name ?? flow.name ?? 'Your account', account })
    } else if (WORKING.includes(flow.status)) {
      // Two states show the same, and screen readers would read it out again.
      if (!finishing.isConnected) setChildren(status, finishing)
    } else if (flow.status === 'cancelled') {
      fail('The sign-in was cancelled.')
    } else if (FAILED.includes(flow.status)) {
      fail(error || message || 'Microsoft gave no reason. Try again in a moment.')
    }
  }

  function fail(title: string, message?: string): void {
    forget()
    setChildren(status, notice({ kind: 'error', title, message }))
    if (!onCancel) return
    setChildren(actions, begin, cancel)
    begin.focus()
  }

  function end(): void {
    if (flowId) cancelFlow(flowId)
    forget()
  }

  function cancelFlow(flowId: string): void {
    api.accounts.cancelLogin({ flowId }).catch(() => {})
  }

  function forget(): void {
    if (flowId) shown.delete(flowId)
    flowId = null
  }

  function stop(): void {
    isStopped = true
    unwatch()
    left = flowId ?? left
    forget()
  }

  return { actions, status, focus: () => begin.focus(), stop }
}

function windowPanel(): HTMLElement {
  return flowPanel(
    strong('Finish in the Microsoft window'),
    el('p', { text: 'It has just opened. If you can’t see it, look behind this one.' }),
    progress({ indeterminate: true }),
  )
}

function finishingPanel(): HTMLElement {
  return flowPanel(
    strong('You’re signed in. Getting your Minecraft account…'),
    progress({ indeterminate: true }),
  )
}

function codePanel({ userCode, verificationUri, expiresAt }: DeviceLoginStart): HTMLElement {
  const code = userCode || '—'
  const address = verificationUri || DEVICE_PAGE
  const end = new Date(expiresAt).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })
  const openPage = button({
    label: 'Open the page',
    icon: 'external',
    tone: 'primary',
    onClick: () =>
      attempt(context().api.app.openExternal({ url: address }), { title: 'Couldn’t open the page' }),
  })
  // The focus comes here. Letter by letter, because a screen reader would take the code for a word.
  openPage.setAttribute('aria-description', `The code is ${[...code].join(' ')}`)
  return flowPanel(
    el('p', {}, [
      'Open ',
      el('strong', { text: address.replace(/^https:\/\/(www\.)?/, '') }),
      ' and type this code',
    ]),
    el('div', { class: 'row' }, [
      el('code', { class: 'signin__code', text: code }),
      button({ label: 'Copy', icon: 'copy', onClick: () => copy(code) }),
      openPage,
    ]),
    el('p', { class: 'note', text: `Any device will do. The code works until ${end}.` }),
  )
}

async function copy(code: string): Promise<void> {
  const { ok } = await attempt(navigator.clipboard.writeText(code), { silent: true })
  if (ok) toast.success('Code copied', 'Paste it on Microsoft’s page.')
}

function flowPanel(...body: HTMLElement[]): HTMLElement {
  return panel({ plain: true, className: 'signin__flow', body })
}

function strong(text: string): HTMLElement {
  return el('p', {}, el('strong', { text }))
}
