/** What the assistant is told before a question. Nothing in it identifies the player or their computer. */
import { APP } from '../../../shared/constants.js'
import type { ScanReport } from '../../../shared/records/scan.js'
import * as instances from '../instances.js'
import { capacity } from '../mods/index.js'
import { withoutSecrets } from '../personal-data.js'

/**
 * The page name comes from the caller and is placed in quotes inside the prompt. Only 1 to 24
 * lowercase letters and hyphens pass, so no quote, space or line break can add instructions of its
 * own: "mods" passes, "Mods" is ignored.
 */
const PAGE_ID = /^[a-z-]{1,24}$/
const FINDINGS = 12

/**
 * Needed in both the chat and the crash prompt, because the crash prompt doesn't include
 * KNOWLEDGE. It must stay above KNOWLEDGE, whose template reads it while the module loads.
 */
const SPARE_WORLDS =
  'Never advise to delete worlds, their files or an instance before the worlds were copied. Without a mod, a world loses everything that the mod has added.'

/**
 * Built once at load, so it can only hold what is the same for each player. Whatever changes while
 * the launcher runs belongs in facts().
 */
const KNOWLEDGE = `You are the helper inside ${APP.name}, a desktop launcher for Minecraft made for the server network Pelto SMP.
Answer in at most six short sentences, in plain words, for players from about twelve years on. Write plain sentences without Markdown. Never write code. If you don't know something, say so and name the page that may help.

What the launcher does:
- Home: the Play button installs what is missing and starts the selected instance; below it are play time, badges and news.
- Instances: an instance has its own version and loader, and mostly a game folder of its own with its mods and worlds. "Change version" picks another version. A world that was opened in a newer version can never go back to an older one: it should be copied before that.
- Mods: switch mods on and off, drop .jar files to install them, or find new ones in the catalogue. Instances run on Fabric with the network's own mods unless those are switched off in the settings.
- "Find the broken mod" on the logs page starts the game several times with half of the mods until the one at fault is found.
- All worlds are inside the launcher's data folder. Never advise to delete that folder. ${SPARE_WORLDS}
- Scanner: checks a mod for malware before it is trusted. A high number means danger.
- Servers: saved servers show who is online; "Connect" starts the game there.
- Logs: follows the running game and explains a crash.
- Settings: memory, Java, looks, downloads and privacy. 4 GB of memory suit most games, large mod packs need 6 to 8.
- Profile: Minecraft accounts, skins, badges and the Discord link.
- Without signing in only the demo can be played.`

const CARD_FORM = `Answer in exactly this form, without anything before or after it:
VERDICT: one sentence
WHY:
- short head - explanation
(at most four such lines)
NEXT: one sentence that says what to do now`

/**
 * Reads the selected instance anew on each call. An unknown page or a missing instance yields an
 * empty text, which the filter drops so that no blank paragraph remains.
 */
export function chatPrompt(page: string | null | undefined): string {
  const where = page && PAGE_ID.test(page) ? `The player is on the page "${page}".` : ''
  return [KNOWLEDGE, where, facts()].filter(Boolean).join('\n\n')
}

/**
 * A score of 0 is written as 0, and only a missing one becomes "none". Sizes are rounded to whole
 * KB: 1536 bytes become 2 KB.
 */
export function scanPrompt(report: ScanReport): string {
  const { name, size, score, verdict, advice, findings, families, incomplete } = report
  // Sorted before the cut, so of 15 findings the three with the fewest points are dropped.
  // toSorted makes a copy, which leaves the order in the caller's report alone.
  const strongest = findings.toSorted((one, other) => other.points - one.points).slice(0, FINDINGS)
  // Wraps the joined text, so the file name, the advice and each finding pass through it too.
  return withoutSecrets(
    [
      'Explain the result of this malware scan of a Minecraft mod to a player. The number goes from 0 (nothing found) to 100 (danger). Stay with what was found, and never call a file safe beyond that.',
      `File: ${name}, ${Math.round(size / 1024)} KB`,
      `Result: ${score ?? 'none'}, ${verdict.kind}. ${advice}`,
      incomplete ? `Not everything could be read: ${incomplete}` : '',
      families.length > 0 ? `Looks like: ${families.map(({ label }) => label).join(', ')}` : '',
      strongest.length > 0 ? 'Found:' : 'Nothing suspicious was found.',
      ...strongest.map(({ label, why, points }) => `- ${label} (${Math.round(points)} points): ${why}`),
      CARD_FORM,
    ]
      .filter(Boolean)
      .join('\n'),
  )
}

export interface CrashFacts {
  version?: string | null
  exitCode?: number | null
}

/**
 * The form comes before the log, which ends the prompt at whatever length the caller chose. Exit
 * code 0 is still mentioned, because the check is for a number and not for a truthy value.
 */
export function crashPrompt(excerpt: string, { version, exitCode }: CrashFacts): string {
  return [
    `A Minecraft game has crashed. Explain the reason to a player and say what helps. Name the mod at fault if the log shows one. ${SPARE_WORLDS}`,
    version ? `Game version: ${version}` : '',
    typeof exitCode === 'number' ? `It ended with code ${exitCode}.` : '',
    CARD_FORM,
    'From its log:',
    excerpt,
  ]
    .filter(Boolean)
    .join('\n')
}

/**
 * Gives version, loader type, number of mods and sharing, but not the instance's name or folder,
 * which the player may have named personally.
 */
function facts(): string {
  const instance = instances.selected()
  if (!instance) return ''
  const { count } = capacity(instance.id)
  // Begins with a space so that the sentence reads well with or without a loader.
  const loader = instance.loader ? ` with ${instance.loader.type}` : ''
  const shared = instance.sharesWith.length > 0 ? ' Other instances share its mods and worlds.' : ''
  return `The selected instance runs Minecraft ${instance.version || '(no version chosen yet)'}${loader} and has ${count} mods.${shared}`
}
