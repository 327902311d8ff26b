/*
 * Verifies the game files of an instance, shows what is damaged or missing, and downloads it again
 * if the player agrees. `checkFiles` sorts out the cases in which there is nothing to check or
 * repair, and otherwise asks through `wantsRepair`, whose dialog contains `summary`. Only a yes
 * leads on to `repair`, which installs the version and then verifies once more to judge the
 * result. `repair` catches its own errors, so the message about a failed check isn't shown for a
 * failed repair.
 */
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { VerifyIssue, VerifyReport } from '../../../../shared/records/versions.js'
import { versionName } from '../../../../shared/version-name.js'
import { el, icon, statTile } from '../../components/widgets/index.js'
import { esc, formatCount, formatNumber, messageOf } from '../../core/dom.js'
import { isCancelled } from '../../core/ipc.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { playInstance } from '../state.js'
import { context } from './current.js'
import { versionPicker } from './version-picker.js'

/**
 * Upper limit for the findings that `summary` shows as rows. The rest are only counted.
 */
const LISTED = 6
const TO_THE_LOG = [{ id: 'open:logs', label: 'Open the log' }]

/** Checks an instance's game files, and offers to download missing and damaged ones again. */
export async function checkFiles(instance?: InstanceView | null): Promise<void> {
  const target = instance ?? playInstance()
  if (!target) {
    toast.info('Nothing to check yet', 'Create an instance first.')
    return
  }
  // The check ends with the offer, even if the player then chooses a version: without one there is
  // nothing to compare the files with.
  if (!target.version) return offerVersion(target)

  const name = esc(target.name)
  const news = toast.info('Checking the files', `Checking ${name}. You can follow it on the home page.`)
  try {
    // `finally` removes the first toast after success and failure alike, before the next one
    // appears. An error still goes on to the `catch` below.
    const report = await context()
      .api.versions.verify({ id: target.id })
      .finally(() => news.dismiss())
    if (report.healthy) {
      toast.success('Everything is in place', `${files(report.checked)} of ${name} checked, all fine.`, {
        celebrate: true,
      })
    } else if (!report.profile && report.missing.count > 0) {
      // Without a profile and with files missing, the version counts as not installed, so the
      // player is sent to Play. If the profile is gone but `missing.count` is 0, the next branch
      // offers a repair.
      toast.info('Nothing to check yet', `${name} isn’t installed. Play downloads its files first.`)
    } else if (await wantsRepair(target, report)) await repair(target, report.version)
  } catch (error) {
    toast.error('Couldn’t check the files', messageOf(error, 'Try again in a moment.'), {
      shake: true,
      actions: TO_THE_LOG,
    })
  }
}

async function offerVersion(instance: InstanceView): Promise<void> {
  toast.info('Nothing to check yet', `${esc(instance.name)} has no game version yet.`)
  const agreed = await modal.confirm({
    name: 'choose-version',
    title: 'Choose a game version?',
    icon: 'download',
    message: 'The launcher then downloads its files, and you can play.',
    tone: 'primary',
    confirmLabel: 'Choose a version…',
  })
  if (agreed) await versionPicker({ instance })
}

function wantsRepair({ name }: InstanceView, report: VerifyReport): Promise<boolean> {
  return modal.confirm({
    name: 'repair',
    title: 'Some files need repair',
    icon: 'badge-check',
    message: `${esc(name)} may not start until they’re downloaded again.`,
    body: summary(report),
    tone: 'primary',
    confirmLabel: 'Repair',
    cancelLabel: 'Not now',
  })
}

function summary({ version, checked, corrupt, missing, natives, profile }: VerifyReport): HTMLElement {
  // Missing natives are counted apart from the other missing files, and the tile shows the sum.
  const absent = missing.count + natives.missing
  // Damaged files come first, so the cut at six drops natives and missing files before them. The
  // same objects have to stay in the list, because `includes` below finds the damaged ones by
  // identity to choose their picture.
  const issues = [...corrupt.sample.items, ...missing.sample.items, ...natives.items].slice(0, LISTED)
  // Uses the counts, since a sample can hold fewer items than its count says. With 4 damaged, 10
  // missing and 1 missing native, six rows leave 15 - 6 = 9, shown as `And 9 files more.`
  const unlisted = corrupt.count + absent - issues.length
  return el('div', {}, [
    el('div', { class: 'stats stats--three' }, [
      statTile({
        icon: 'badge-check',
        label: 'Checked',
        value: formatNumber(checked),
        meta: `For ${versionName(version)}`,
      }),
      statTile({
        icon: 'alert',
        label: 'Damaged',
        value: formatNumber(corrupt.count),
        meta: corrupt.count > 0 ? 'Need repair' : 'None damaged',
        accent: corrupt.count > 0,
      }),
      statTile({
        icon: 'eye-off',
        label: 'Missing',
        value: formatNumber(absent),
        meta: absent > 0 ? 'Need downloading' : 'None missing',
        accent: absent > 0,
      }),
    ]),
    profile ? null : el('p', { text: 'The file that describes this version is missing.' }),
    ...issues.map(issue => finding(issue, corrupt.sample.items.includes(issue) ? 'alert' : 'eye-off')),
    unlisted > 0 ? el('p', { class: 'note', text: `And ${files(unlisted)} more.` }) : null,
  ])
}

function finding({ name, file, reason }: VerifyIssue, picture: string): HTMLElement {
  return el('div', { class: 'setting setting--finding' }, [
    icon(picture),
    el('div', { class: 'setting__body' }, [
      el('div', { class: 'setting__title', text: name, dataset: { tip: file } }),
      el('div', { class: 'setting__hint', text: reason }),
    ]),
  ])
}

async function repair({ id, name }: InstanceView, version: string): Promise<void> {
  try {
    const { summary } = await context().api.versions.install({ instanceId: id, version, recheck: true })
    // Cancelling can arrive in two ways: in the summary, as here, or as a rejection, which the
    // `catch` below drops without a message.
    if (summary.cancelled) {
      toast.info('Repair cancelled', 'Files that are already repaired stay.')
    } else if (summary.failed[0]) {
      // The number covers all the failures, but the reason is that of the first one.
      const words = `${files(summary.failed.length)} couldn’t be downloaded. ${esc(summary.failed[0].error)}`
      toast.warn('Some files still need repair', words, { life: 0, actions: TO_THE_LOG })
    } else {
      // Only another look tells whether it helped: some files can't be downloaded, only unpacked or found.
      const { healthy, missing, corrupt, natives } = await context().api.versions.verify({ id, version })
      // `healthy` decides, not this sum. If it is false while all three counts are 0, `Math.max(1,
      // broken)` still speaks of 1 file.
      const broken = missing.count + corrupt.count + natives.missing
      if (healthy)
        toast.success(`${name} is repaired`, 'All its files are in place now.', { celebrate: true })
      else
        toast.warn('Some files still need repair', `${files(Math.max(1, broken))} couldn’t be repaired.`, {
          life: 0,
          actions: TO_THE_LOG,
        })
    }
  } catch (error) {
    if (isCancelled(error)) return
    toast.error('Couldn’t repair the files', messageOf(error, 'Try again in a moment.'), {
      shake: true,
      actions: TO_THE_LOG,
    })
  }
}

function files(count: number): string {
  return formatCount(count, 'file')
}
