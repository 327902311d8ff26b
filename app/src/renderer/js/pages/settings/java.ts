/*
 * Builds the section for choosing the Java that runs the game and how much memory it gets. The
 * upper panel draws at once with the last known result and replaces its list when the back end
 * answers. Choosing a Java saves it, asks the back end again and tells the player whether the next
 * game really uses it. The lower panel keeps minimum and maximum memory in order, whichever of
 * them is moved.
 */
import { RAM_PRESETS, usualMemory } from '../../../../shared/defaults.js'
import type { JavaDetection, JavaInstallation } from '../../../../shared/records/java.js'
import { argumentProblem } from '../../../../shared/typed-java-options.js'
import { announceDownload } from '../../app/download-toast.js'
import { machineMemory, memoryRange } from '../../app/instances.js'
import { attempt, setSetting, setSettings, settings } from '../../app/state.js'
import { button, settingRow, statusLine, tipWhenCut } from '../../components/widgets/index.js'
import { capitalize, el, formatMemory, icon, redraw } from '../../core/dom.js'
import { success, warn } from '../../core/toast.js'
import { pageContext, redrawSection } from './open-page.js'
import { choiceRow, following, rangeRow, sectionPanel, textRow, toggleRow } from './rows.js'

/**
 * Offered for installing when the back end names no game version that would decide it.
 */
const DEFAULT_MAJOR = 21
const UNSETTLED = 'Choose one below. Until then, the launcher still chooses.'

/** The last result stays visible during the next search, so that nothing jumps under the pointer. */
let lastFound: JavaDetection | null = null

export function java(): HTMLElement {
  return el('div', { class: 'grid' }, [runtimePanel(), memoryPanel()])
}

// ---------------------------------------------------------------- runtimes

function runtimePanel(): HTMLElement {
  const { api } = pageContext()
  const list = el('div', { class: 'listing' })
  const placeholder = el('div', { class: 'skeleton listing__wait' })

  /** With `force`, searches again, which starts every Java of the computer once. */
  async function fill(force = false): Promise<void> {
    redraw(list, ...(lastFound ? runtimes(lastFound, fill) : [placeholder]))
    const found = await attempt(api.java.detect({ force }), { silent: true })
    if (found.ok) {
      lastFound = found.value
      redraw(list, ...runtimes(found.value, fill))
    } else {
      // Replaces the list but leaves `lastFound` as it is, so the next attempt starts from the
      // last good result again.
      const text = 'Couldn’t look for Java. Search again in a moment.'
      redraw(list, el('p', { class: 'section__text', text }))
    }
  }
  async function browse(): Promise<void> {
    const picked = await attempt(api.java.browse(), { title: 'Couldn’t use this Java' })
    // The call can succeed without a Java in its answer. Nothing has been chosen then, so there is
    // nothing to announce.
    if (!picked.ok || !picked.value.java) return
    await announceChoice(picked.value.java)
  }

  // Isn't awaited: the panel is returned at once, and `list` fills later.
  void fill()
  // The player has turned the automatic choice off but hasn't picked a Java. The toggle's hint
  // then says that the launcher still chooses.
  const isUnsettled = settings('java.autoDetect') === false && !settings('java.javaPath')
  return sectionPanel(
    'Which Java',
    'Each game version needs the right Java. The launcher finds or installs it.',
    [
      toggleRow('java.autoDetect', 'Choose Java for me', isUnsettled ? UNSETTLED : undefined, {
        onChange: isOn => {
          // A Java chosen by hand would still be used first.
          if (isOn) void setSetting('java.javaPath', '', { immediate: true })
          // The hint of the toggle and the path shown below it are worked out while the panel is
          // built, so they need a new one.
          redrawSection()
        },
      }),
      settingRow({
        title: 'Java chosen by hand',
        hint: settings('java.javaPath') || 'None',
        control: el('div', { class: 'setting__controls' }, [
          button({ label: 'Browse…', size: 'sm', busy: true, onClick: browse }),
          button({
            label: 'Search again',
            icon: 'refresh',
            size: 'sm',
            busy: true,
            onClick: () => fill(true),
          }),
        ]),
      }),
      toggleRow(
        'java.preferBundledRuntime',
        'Prefer the launcher’s own Java',
        'Where it’s installed, it comes before the computer’s. The makers of the game publish it.',
        { onChange: () => fill() },
      ),
      list,
    ],
  )
}

/** Whether the next game runs on it depends on the version, so the back end has to tell. */
async function announceChoice({ path }: JavaInstallation): Promise<void> {
  const found = await attempt(pageContext().api.java.detect({}), { silent: true })
  // Comes before the answer is looked at, so the new path shows even if the search failed.
  redrawSection()
  // Without an answer, or without a game version to compare with, the message promises no more
  // than that Java was chosen.
  if (!found.ok || !found.value.requiredFor) success('Java chosen', 'Games run on it where it fits.')
  else {
    const { resolution, requiredFor } = found.value
    // The chosen path is compared with the one the back end would really take. If they differ, the
    // player gets a warning with the back end's reason.
    const isUsed = resolution.java?.path === path
    if (isUsed) success('Java chosen', `Minecraft ${requiredFor} now runs on it.`)
    else warn(`This Java doesn’t fit Minecraft ${requiredFor}`, resolution.reason)
  }
}

function runtimes(
  { javas, resolution, requiredFor }: JavaDetection,
  refill: () => Promise<void>,
): HTMLElement[] {
  const { java: chosen, reason, requiredMajor, isStopgap } = resolution
  // A stopgap isn't presented as the Java that will be used. With Java 17 as a stopgap where 21 is
  // required, the line says “Play will install Java 21”.
  const summary = requiredFor
    ? statusLine([
        chosen && !isStopgap
          ? { text: `Java ${chosen.version || '?'} will be used`, tone: 'ok' }
          : `Play will install Java ${requiredMajor}`,
        `Minecraft ${requiredFor} needs Java ${requiredMajor}`,
        capitalize(reason) || 'No reason given',
      ])
    : statusLine(['Play finds out which Java the game needs, and installs it if it’s missing'])
  const rows = javas.map(runtimeRow)
  const needed = requiredFor ? requiredMajor : DEFAULT_MAJOR
  // The offer to install appears only when no Java was found at all. A computer with unsuitable
  // ones gets their rows, and the summary tells what Play will do.
  return javas.length > 0 ? [summary, ...rows] : [summary, installRow(needed, refill)]
}

function installRow(major: number, refill: () => Promise<void>): HTMLElement {
  const install = async () => {
    const done = await attempt(pageContext().api.java.installRuntime({ major }), {
      title: 'Couldn’t install Java',
    })
    if (!done.ok) return
    // The old result says that there is no Java. Forgetting it makes `refill` show the placeholder
    // instead of offering the installation again.
    lastFound = null
    announceDownload('Java is installed', `The game can start with Java ${major} now.`)
    await refill()
  }
  return el('div', { class: 'listing__item' }, [
    icon('download'),
    el('div', { class: 'listing__text' }, [
      el('strong', { text: 'No Java on this computer yet' }),
      el('span', { text: 'Play installs it too.' }),
    ]),
    button({ label: `Install Java ${major}`, size: 'sm', busy: true, onClick: install }),
  ])
}

function runtimeRow(java: JavaInstallation): HTMLElement {
  const { path, version, bundled } = java
  // Compares whole paths, so two copies of the same Java version stay apart.
  const isChosen = settings('java.javaPath') === path
  const use = async () => {
    // Both go in one call, because the path is a choice by hand and the automatic choice has to
    // end with it. Nothing is announced unless saving worked.
    const isSaved = await setSettings([
      ['java.javaPath', path],
      ['java.autoDetect', false],
    ])
    if (isSaved) await announceChoice(java)
  }
  const choose = button({
    label: isChosen ? 'Chosen' : 'Use',
    icon: isChosen ? 'check' : null,
    tone: isChosen ? 'primary' : 'plain',
    size: 'sm',
    onClick: use,
  })
  // There is one such button for each Java.
  choose.ariaLabel = `${isChosen ? 'Chosen' : 'Use'}: Java ${version}`
  return el('div', { class: 'listing__item' }, [
    icon('cpu'),
    el('div', { class: 'listing__text' }, [
      el('strong', { text: `Java ${version || '?'} · ${bundled ? 'the launcher’s own' : 'found here'}` }),
      tipWhenCut(el('span', { text: path })),
    ]),
    choose,
  ])
}

// ---------------------------------------------------------------- memory

function memoryPanel(): HTMLElement {
  const machine = machineMemory()
  // Sizes above the computer's memory aren't offered. On a machine with 8192 MB, a preset of 8192
  // stays and one of 12288 would be left out.
  const presets = RAM_PRESETS.filter(size => size <= machine).map(size => {
    // A function, because `following` needs a fresh answer after the setting has changed, and not
    // the one from drawing.
    const isChosen = () => size === Number(settings('java.maxMemoryMb'))
    const preset = button({
      label: formatMemory(size),
      size: 'sm',
      tone: isChosen() ? 'primary' : 'plain',
      onClick: () => {
        // Lowers the minimum only if it would end up above the new maximum. With a preset of 2048,
        // a minimum of 4096 becomes 2048, and one of 1024 stays.
        const least = Math.min(size, settings('java.minMemoryMb'))
        void setSettings([
          ['java.maxMemoryMb', size],
          ['java.minMemoryMb', least],
        ])
      },
    })
    return following(preset, ({ classList }) => classList.toggle('btn--primary', isChosen()))
  })
  // The step is also needed below, where the maximum is rounded up to a whole number of steps.
  // With a step of 512, a minimum of 5000 would push the maximum to 5120, never below the minimum.
  const { max, step } = memoryRange()
  return sectionPanel('Memory', 'For the game only. Half of what the computer has is plenty.', [
    rangeRow('java.minMemoryMb', 'Minimum memory', undefined, {
      format: formatMemory,
      // Each pushes the other along, because the game can't have a minimum above its maximum.
      onInput: least =>
        least > settings('java.maxMemoryMb') &&
        void setSetting('java.maxMemoryMb', Math.ceil(least / step) * step),
    }),
    rangeRow('java.maxMemoryMb', 'Maximum memory', undefined, {
      max,
      format: formatMemory,
      // Takes the maximum as it is, without rounding, so the two become equal.
      onInput: most => most < settings('java.minMemoryMb') && void setSetting('java.minMemoryMb', most),
    }),
    settingRow({
      title: 'Common memory sizes',
      hint: `This computer has ${formatMemory(machine)}. The usual size is ${formatMemory(usualMemory(machine))}.`,
      control: el('div', { class: 'choices' }, presets),
    }),
    choiceRow('java.garbageCollector', 'Memory clean-up', 'How Java frees memory the game no longer needs.', [
      { value: 'auto', label: 'Automatic' },
      { value: 'g1', label: 'Even (G1)' },
      { value: 'zgc', label: 'Without pauses (ZGC)' },
      { value: 'serial', label: 'Simple (Serial)' },
    ]),
    textRow('java.customArgs', 'Extra Java options', 'Used every time you play.', {
      placeholder: '-Xss2M',
      check: argumentProblem,
    }),
  ])
}
