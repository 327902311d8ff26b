import type { ModProgressEvent } from '../../../../shared/records/mods.js'
import type { PageContext } from '../../app/context.js'
import { hasEnded, jobDetail, jobFraction, jobPhaseLabel, leavesTrouble } from '../../app/job-progress.js'
import { type DownloadJob, instance as instanceOf, playInstance, store } from '../../app/state.js'
import { netGate } from '../../components/net-gate.js'
import { button, tipWhenCut } from '../../components/widgets/index.js'
import { el, formatBytes, icon, percent, setText } from '../../core/dom.js'
import type { Region } from '../region.js'
import { type Work, type WorkPanel, workPanel } from './work-panel.js'

const LEAVE_TIME = 280 // ms, how long the style sheet takes to close a panel
/**
 * Each launch checks all files of the game. Only if that takes longer than this, in ms, is it shown: then some are
 * missing.
 */
const LAUNCH_PATIENCE = 1500

/** Shows running tasks. If there are none, offers to install what Play would have to download. */
export function progressStrip({ api, ui }: PageContext): Region {
  const node = el('div', { class: 'work' })
  /** Visible panels, by the task that they show. */
  const panels = new Map<string, WorkPanel>()
  const prompt = installPrompt(() => ui.versionPicker({ instance: playInstance() }))
  let renders = 0

  function render(): void {
    renders += 1
    const news = Object.entries(store.state.downloads).filter(isNews)
    // The latest task. A task that can be cancelled is preferred, since the steps of a launch may be waiting for
    // it.
    const [key = '', job] = news.findLast(([, job]) => job.cancellable && !hasEnded(job)) ?? news.at(-1) ?? []
    const mods = store.state.modProgress
    const wanted = new Map<string, Work>()
    if (job) wanted.set(key, workOf(job))
    if (mods && mods.total > 0) wanted.set('mods', modWork(mods))

    // A panel that follows another replaces it immediately. Otherwise panels open and close slowly.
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
    // A launch installs missing files by itself.
    else if (store.state.play.state !== 'preparing') void offerInstall(renders)
  }

  /**
   * The steps of a launch have a type. They are only shown if they keep the player waiting, or follow a step that
   * did.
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
    // A task may have started meanwhile.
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
    detail: [otherInstance(job), jobDetail(job)].filter(Boolean).join(' · '),
    isOver,
    failed: phase === 'error',
    cancellable: job.cancellable === true && !isOver,
  }
}

/** Whose task it is, if that isn't the instance above it. */
function otherInstance({ instanceId }: DownloadJob): string | undefined {
  return instanceId && instanceId !== playInstance()?.id ? instanceOf(instanceId)?.name : undefined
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
  return { node, show: (version: string) => setText(title, `Minecraft ${version} isn’t installed yet`) }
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
