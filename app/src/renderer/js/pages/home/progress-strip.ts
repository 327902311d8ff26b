import type { ModProgressEvent } from '../../../../shared/records/mods.js'
import type { PageContext } from '../../app/context.js'
import { hasEnded, jobDetail, jobFraction, jobPhaseLabel, leavesTrouble } from '../../app/job-progress.js'
import { type DownloadJob, playInstance, store } from '../../app/state.js'
import { netGate } from '../../components/net-gate.js'
import { button, tipWhenCut } from '../../components/widgets/index.js'
import { el, formatBytes, icon, percent, setText } from '../../core/dom.js'
import type { Region } from '../region.js'
import { type Work, type WorkPanel, workPanel } from './work-panel.js'

const LEAVE_TIME = 280 // ms, the time that the style sheet takes to close a panel
/** A launch looks through all files of the game. Unless some are missing that takes less, and is no news. In ms. */
const LAUNCH_PATIENCE = 1500

/** Reports the work in progress. When there is none it offers to install what Play would miss. */
export function progressStrip({ api, ui }: PageContext): Region {
  const node = el('div', { class: 'work' })
  /** What is on show, by what it shows. */
  const panels = new Map<string, WorkPanel>()
  const prompt = installPrompt(() => ui.versionPicker({ instance: playInstance() }))
  let renders = 0

  function render(): void {
    renders += 1
    const news = Object.entries(store.state.downloads).filter(isNews)
    // The one that began last. One that can be stopped stays in reach: the steps of a launch may wait for it.
    const [key = '', job] = news.findLast(([, job]) => job.cancellable && !hasEnded(job)) ?? news.at(-1) ?? []
    const mods = store.state.modProgress
    const wanted = new Map<string, Work>()
    if (job) wanted.set(key, workOf(job))
    if (mods && mods.total > 0) wanted.set('mods', modWork(mods))

    // What follows something else takes its place at once; the rest opens and closes slowly.
    const ended = [...panels].filter(([name]) => !wanted.has(name))
    const takesOver = wanted.size > 0 && (ended.length > 0 || prompt.node.isConnected)
    for (const [name, panel] of ended) {
      panels.delete(name)
      leave(panel.node, !takesOver)
    }
    for (const [name, work] of wanted) {
      const panel = panels.get(name) ?? create(name, job, takesOver)
      panel.update(work)
    }
    if (wanted.size > 0) leave(prompt.node, false)
    // A launch installs by itself what is missing.
    else if (store.state.play.state !== 'preparing') void offerInstall(renders)
  }

  /**
   * Of the work that a launch does by itself, which comes with a type, only what keeps the player waiting, and what
   * follows that.
   */
  function isNews([key, job]: [string, DownloadJob]): boolean {
    if (!job.type) return true
    const { downloads, play } = store.state
    if (hasEnded(job)) return panels.has(key)
    const follows = [...panels.keys()].some(name => downloads[name]?.type && !hasEnded(downloads[name]))
    const isLate = Date.now() - (play.at ?? 0) > LAUNCH_PATIENCE
    return play.state === 'preparing' && (follows || prompt.node.isConnected || isLate)
  }

  function create(name: string, job: DownloadJob | undefined, atOnce: boolean): WorkPanel {
    const jobId = job?.cancellable && name === job.jobId ? job.jobId : null
    const panel = workPanel(
      jobId === null
        ? undefined
        : async () => (await api.versions.cancel({ jobId }).catch(() => null))?.cancelled === true,
    )
    panels.set(name, panel)
    panel.node.dataset.instant = String(atOnce)
    enter(panel.node, node)
    return panel
  }

  async function offerInstall(render: number): Promise<void> {
    const instance = playInstance()
    const status = instance?.version
      ? await api.versions.installed({ id: instance.id }).catch(() => null)
      : null
    // Something may have begun in the meantime.
    if (render !== renders || !node.isConnected) return
    if (status && !status.ready) {
      prompt.show(status.version || instance?.version || '')
      enter(prompt.node, node)
    } else leave(prompt.node, true)
  }

  return {
    node,
    watches: ['downloads', 'modProgress', 'instances', 'play.state'],
    render,
  }
}

function workOf(job: DownloadJob): Work {
  const { phase } = job
  const isOver = hasEnded(job)
  const cameThrough = !isOver || (phase === 'done' && !leavesTrouble(job))
  return {
    icon: iconOf(job),
    title: jobPhaseLabel(job),
    fraction: cameThrough ? jobFraction(job) : null,
    detail: jobDetail(job),
    isOver,
    failed: phase === 'error',
    cancellable: job.cancellable === true && !isOver,
  }
}

function iconOf(job: DownloadJob): string {
  if (job.phase === 'error' || (job.phase === 'done' && leavesTrouble(job))) return 'alert'
  if (job.phase === 'cancelled') return 'close'
  if (job.phase === 'done') return 'check'
  return job.phase === 'verify' ? 'refresh' : 'download'
}

function modWork({ name, written, total }: ModProgressEvent): Work {
  return {
    icon: 'package',
    title: 'Adding a mod',
    fraction: percent(written, total),
    count: `${formatBytes(written)} of ${formatBytes(total)}`,
    detail: name,
  }
}

function installPrompt(onInstall: () => unknown) {
  const title = el('strong')
  const node = el('section', { class: 'glass panel panel--tight panel--plain job job--prompt' }, [
    icon('download'),
    el('div', { class: 'job__body' }, [
      title,
      tipWhenCut(
        el('p', { class: 'job__detail', text: 'Play downloads it first. You can also do that now.' }),
      ),
    ]),
    netGate(
      button({ label: 'Install…', icon: 'download', tone: 'primary', size: 'sm', onClick: onInstall }),
      {
        label: 'Installing a version',
      },
    ),
  ])
  return { node, show: (version: string) => setText(title, `Minecraft ${version} is not installed yet`) }
}

function enter(panel: HTMLElement, place: HTMLElement): void {
  delete panel.dataset.leaving
  panel.inert = false
  if (panel.parentElement !== place) place.append(panel)
}

function leave(panel: HTMLElement, slowly: boolean): void {
  if (!slowly) {
    panel.remove()
    return
  }
  panel.dataset.leaving = 'true'
  panel.inert = true
  setTimeout(() => {
    if (panel.dataset.leaving) panel.remove()
  }, LEAVE_TIME)
}
