/**
 * Acts as the player on the sign-in page. The page polls for commands, so the test needn't control a
 * browser.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { MS_OAUTH } from '#app/shared/constants.js'
import type { Answer, World, WorldRequest } from '../file-server.js'

interface Order {
  id: number
  script: string
  result?: { value?: unknown; error?: string }
}

const LIMIT_MS = 60_000
/** The page's requests for commands get a reply within this time, and are then repeated. */
const TURN_MS = 500

export class Visitor {
  /**
   * Kept until it has been carried out, because the page that received it may have closed at the same moment.
   */
  #order: Order = { id: 0, script: '', result: {} }

  constructor(world: World) {
    for (const { authorize } of [MS_OAUTH.entra, MS_OAUTH.live]) {
      world.route(new URL('/sign-in-page', authorize).href, request => this.#answer(request))
    }
  }

  async #answer({ method, body }: WorldRequest): Promise<Answer> {
    if (method === 'POST') {
      const { id, value, error } = JSON.parse(String(body))
      if (id === this.#order.id) this.#order.result = { value, error }
      return { status: 204 }
    }
    for (let waited = 0; waited < TURN_MS && this.#order.result; waited += 20) await wait(20)
    const { id, script, result } = this.#order
    return { body: result ? {} : { id, script } }
  }

  /** Evaluates an expression in the page, as soon as one is open. */
  async run(script: string): Promise<unknown> {
    const order: Order = { id: this.#order.id + 1, script }
    this.#order = order
    for (let waited = 0; waited < LIMIT_MS; waited += 20) {
      if (order.result?.error) throw new Error(order.result.error)
      if (order.result) return order.result.value
      await wait(20)
    }
    order.result = {}
    throw new Error('No sign-in page was opened')
  }

  /** Fills in the form and submits it. */
  async signIn({ email, password }: { email: string; password: string }): Promise<void> {
    await this.run(`{
      const { loginfmt, passwd } = document.forms[0].elements
      loginfmt.value = ${JSON.stringify(email)}
      passwd.value = ${JSON.stringify(password)}
    }`)
    await this.#leave('document.forms[0].elements.accept.click()')
  }

  async decline(): Promise<void> {
    await this.#leave('document.forms[0].elements.decline.click()')
  }

  /** The page replies before it navigates away. */
  async #leave(script: string): Promise<void> {
    await this.run(`{ window.isLeaving = true; setTimeout(() => ${script}, 50); undefined }`)
  }
}
