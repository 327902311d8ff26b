declare global {
  /** Only in a page whose time is held. */
  var time: {
    /** Lets this many ms pass, and everything happen that was planned for them. */
    pass(ms: number): Promise<void>
    now(): number
    /** Sets the clock to an earlier time. What is planned keeps its distance. */
    turnBack(to: number): void
  }
}

/**
 * Runs in a page before its own scripts. From then on time only passes when a test says so: then a page does the same
 * on a busy computer as on a fast one, without waiting for any frame. Pictures and files that the page loads take no
 * time at all, and everything counts as in sight.
 */
export function holdTime(start: number): void {
  const FRAME = 16 // ms
  type Task = { at: number; every: number; run: () => void }
  const RealDate = Date
  const tasks = new Map<number, Task>()
  let now = start
  let last = 0
  let loading = 0

  /** Everything that these methods begin is over before time passes. */
  const awaitAll = (owner: object, ...names: readonly string[]) => {
    for (const name of names) {
      const own: unknown = Reflect.get(owner, name)
      if (typeof own !== 'function') continue
      const awaited = async function (this: unknown, ...args: unknown[]): Promise<unknown> {
        loading += 1
        try {
          return await Reflect.apply(own, this, args)
        } finally {
          loading -= 1
        }
      }
      Reflect.set(owner, name, awaited)
    }
  }
  awaitAll(globalThis, 'fetch', 'createImageBitmap')
  awaitAll(Response.prototype, 'text', 'json', 'blob', 'arrayBuffer')

  /** Pictures that haven't reported their end. */
  const pictures = new Set<HTMLImageElement>()
  const awaitPicture = (picture: HTMLImageElement) => {
    if (pictures.has(picture)) return
    pictures.add(picture)
    for (const end of ['load', 'error'])
      picture.addEventListener(end, () => pictures.delete(picture), { once: true })
  }
  const { prototype } = HTMLImageElement
  const source = Object.getOwnPropertyDescriptor(prototype, 'src')
  Object.defineProperty(prototype, 'src', {
    ...source,
    set(address: string) {
      if (address) awaitPicture(this)
      source?.set?.call(this, address)
    },
  })
  prototype.setAttribute = function (name, value) {
    if (name === 'src' && value) awaitPicture(this)
    Element.prototype.setAttribute.call(this, name, value)
  }

  const plan = (run: () => void, delay: number, every = 0) => {
    last += 1
    tasks.set(last, { at: now + Math.max(0, delay || 0), every, run })
    return last
  }
  const cancel = (id?: number) => void tasks.delete(id ?? 0)
  class HeldDate extends RealDate {
    constructor(...parts: [] | [number | string]) {
      if (parts.length === 0) super(now)
      else super(...parts)
    }
    static override now(): number {
      return now
    }
  }
  Object.assign(globalThis, {
    Date: HeldDate,
    setTimeout: (run: (...args: unknown[]) => void, delay = 0, ...args: unknown[]) =>
      plan(() => run(...args), delay),
    setInterval: (run: (...args: unknown[]) => void, delay = 0, ...args: unknown[]) =>
      plan(() => run(...args), delay, Math.max(1, delay)),
    clearTimeout: cancel,
    clearInterval: cancel,
    requestAnimationFrame: (run: FrameRequestCallback) => plan(() => run(now - start), FRAME),
    cancelAnimationFrame: cancel,
    requestIdleCallback: (run: IdleRequestCallback) =>
      plan(() => run({ didTimeout: false, timeRemaining: () => FRAME }), FRAME),
    cancelIdleCallback: cancel,
  })

  const observers = new Set<{ report(): boolean }>()
  /** Reports the elements for which `look` returns something else than before. */
  const observer = (look: (element: Element) => string) =>
    class {
      readonly #seen = new Map<Element, string>()
      readonly #tell: (entries: object[], observer: unknown) => void
      constructor(tell: (entries: object[], observer: unknown) => void) {
        this.#tell = tell
        observers.add(this)
      }
      observe(element: Element) {
        this.#seen.set(element, '')
      }
      unobserve(element: Element) {
        this.#seen.delete(element)
      }
      disconnect() {
        this.#seen.clear()
      }
      report() {
        const changed = [...this.#seen.keys()].filter(
          element => element.isConnected && look(element) !== this.#seen.get(element),
        )
        for (const element of changed) this.#seen.set(element, look(element))
        const entry = (target: Element) => ({
          target,
          isIntersecting: true,
          contentRect: target.getBoundingClientRect(),
        })
        if (changed.length > 0) this.#tell(changed.map(entry), this)
        return changed.length > 0
      }
    }
  Object.assign(globalThis, {
    ResizeObserver: observer(({ clientWidth, clientHeight }) => `${clientWidth} × ${clientHeight}`),
    IntersectionObserver: observer(() => 'in sight'),
  })
  performance.now = () => now - start
  let seed = 1
  Math.random = () => {
    seed = (seed * 16807) % 2147483647
    return seed / 2147483647
  }

  /** Waits for replies, and for what is being loaded. */
  const quiet = async () => {
    const { port1, port2 } = new MessageChannel()
    do {
      await new Promise<unknown>(resolve => {
        port1.onmessage = resolve
        port2.postMessage(null)
      })
    } while (loading > 0 || [...pictures].some(picture => picture.loading !== 'lazy'))
    port1.close()
  }
  const pass = async (ms: number) => {
    const end = now + ms
    for (;;) {
      await quiet()
      const [first] = [...tasks].sort(([id, { at }], [otherId, other]) => at - other.at || id - otherId)
      if (!first || first[1].at > end) {
        const isNews = [...observers].map(observer => observer.report()).includes(true)
        if (isNews) continue
        break
      }
      const [id, task] = first
      now = Math.max(now, task.at)
      if (task.every > 0) task.at += task.every
      else tasks.delete(id)
      try {
        task.run()
      } catch (error) {
        reportError(error)
      }
    }
    now = end
  }
  const turnBack = (to: number) => {
    for (const task of tasks.values()) task.at += to - now
    now = to
  }
  globalThis.time = { pass, now: () => now, turnBack }
}
