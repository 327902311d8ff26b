/*
 * Builds the large card at the top of the page: the instance that Play starts, its facts, and the
 * buttons to play, sign in and manage. The elements are created once, and `render` fills them from
 * the store. It ends with `showTime`, which writes what depends on the clock and calls itself by a
 * timer while a game runs. The round button is drawn from there too, so its time and the status
 * line come from the same reading.
 */
import type { InstanceView } from '../../../../shared/records/instances.js'
import type { PageContext } from '../../app/context.js'
import { memoryOf, modsText } from '../../app/instances.js'
import { activeAccount, play, playInstance, settings, store } from '../../app/state.js'
import { button, setLabel, tipWhenCut } from '../../components/widgets/index.js'
import {
  capitalize,
  el,
  formatClock,
  formatRelative,
  icon,
  keepFocus,
  setAttributes,
  setText,
} from '../../core/dom.js'
import type { Region } from '../region.js'

const SECOND = 1000 // ms

/** Shows what Play starts, and the button that starts and stops it. */
export function playCard({ go, ui }: PageContext): Region {
  const playButton = createPlayButton(() => ui.togglePlay({ instance: playInstance() }))
  const signIn = button({
    label: 'Sign in',
    icon: 'user',
    tone: 'primary',
    size: 'sm',
    onClick: () => ui.signIn(),
  })

  const clock = tipWhenCut(el('span', { class: 'statusline__item statusline__item--ok' }))
  const since = tipWhenCut(el('span', { class: 'statusline__item' }))
  const session = el('div', { class: 'statusline hero__session' }, [
    clock,
    el('span', { class: 'statusline__sep', text: '·' }),
    since,
  ])
  const name = tipWhenCut(el('h1'))
  const version = el('span', { class: 'chip chip--accent' })
  const facts = tipWhenCut(el('span', { class: 'hero__facts' }))
  const meta = el('div', { class: 'hero__meta' }, [version, facts])
  const note = tipWhenCut(el('p', { class: 'hero__note' }))

  const chooseVersion = button({
    label: 'Change version',
    icon: 'download',
    size: 'sm',
    // The instance is looked up on each click, since the selection may have changed after the card
    // was built.
    onClick: () => ui.versionPicker({ instance: playInstance() }),
  })
  const manage = button({
    label: 'Manage',
    icon: 'sliders',
    size: 'sm',
    onClick: () => {
      const instance = playInstance()
      // Without an instance the same button creates one, matching the label that `render` gives
      // it.
      return instance ? ui.instanceManager(instance) : ui.instanceCreator()
    },
  })
  manage.dataset.probe = 'click'

  const node = el('section', { class: 'hero on-picture', 'aria-label': 'Play' }, [
    el('div', { class: 'hero__banner' }),
    el('div', { class: 'hero__shade' }),
    el('div', { class: 'hero__top' }, [
      el('img', {
        class: 'hero__wordmark',
        src: 'app://assets/wordmark.png',
        alt: 'PeltoLauncher',
        draggable: 'false',
      }),
      el('span', { class: 'spacer' }),
      signIn,
    ]),
    playButton.node,
    el('div', { class: 'hero__info' }, [
      session,
      name,
      meta,
      note,
      el('div', { class: 'hero__actions' }, [
        chooseVersion,
        button({ label: 'Mods', icon: 'package', size: 'sm', onClick: () => go('mods') }),
        manage,
      ]),
    ]),
  ])
  let timer: ReturnType<typeof setTimeout> | undefined

  function render(): void {
    const instance = playInstance()
    // After signing in, the focus is still there.
    keepFocus(node, () => {
      // Hidden if an account is active, and also if `ui` has no sign-in to offer.
      signIn.hidden = activeAccount() !== null || !ui.signIn
    })
    setText(name, instance?.name ?? 'Nothing to play yet')
    meta.hidden = !instance
    // Without an instance these elements keep their old text, which doesn't show because `meta` is
    // hidden.
    if (instance) {
      version.hidden = !instance.version
      setText(version, `MC ${instance.version}`)
      setText(facts, factsOf(instance))
      facts.classList.toggle('hero__facts--warn', !instance.version)
    }
    setText(note, instance ? instance.note : 'Create an instance, and this is where it starts.')
    // Checked after the text is set, so that an empty note takes no line.
    note.hidden = note.textContent === ''
    setLabel(chooseVersion, instance?.version ? 'Change version' : 'Choose a version')
    setLabel(manage, instance ? 'Manage' : 'New instance')
    showTime()
  }

  /** Updates everything that changes with the clock. It runs on full seconds, so that none is skipped. */
  function showTime(): void {
    // `render` comes here as well as the timer. Without this, each render during a game would
    // start another chain of timers.
    clearTimeout(timer)
    const { running, startedAt, instanceId, instanceName } = play()
    const instance = playInstance()
    const elapsed = playedFor()
    session.hidden = !running
    if (running) {
      // Waits for the rest of the current second: after 61,250 ms played, the next update comes in
      // 750 ms. As `elapsed` is never negative, the delay is between 1 and 1000 ms. When the game
      // has stopped, no new timer is set.
      timer = setTimeout(showTime, SECOND - (elapsed % SECOND))
      // If another instance is selected now, say which one is running.
      const name = instanceName && instanceId !== instance?.id ? ` ${instanceName}` : ''
      setText(clock, `Playing${name} for ${formatClock(elapsed)}`)
      // Needs both the start time and a session in the statistics; otherwise the text is emptied.
      const known = startedAt && store.get('stats.session')
      setText(since, known ? `Started ${formatRelative(startedAt)}` : '')
    }
    playButton.render(instance, elapsed)
  }

  return {
    node,
    watches: [
      'play',
      'accounts',
      'instances',
      'stats.session',
      'settings.java.maxMemoryMb',
      'settings.minecraft.autoConnect',
    ],
    render,
    // A pending timer would otherwise keep calling `showTime` after the page is gone.
    destroy: () => clearTimeout(timer),
  }
}

/**
 * Creates the round button with its rings and returns a `render` that switches it between idle,
 * preparing and running. The time is passed in, while the launch state is read from `play()`.
 */
function createPlayButton(onPress: () => unknown) {
  const glyph = el('span', { class: 'play__glyph' })
  const label = el('span', { class: 'play__label' })
  const detail = el('span', { class: 'play__sub' })
  const press = el('button', { type: 'button', class: 'play__button', onClick: onPress }, [
    glyph,
    label,
    detail,
  ])
  const node = el('div', { class: 'play hero__play' }, [
    el('span', { class: 'play__glow' }),
    el('span', { class: 'play__ring play__ring--outer', dataset: { endless: 'ok' } }),
    el('span', { class: 'play__ring play__ring--inner', dataset: { endless: 'ok' } }),
    press,
  ])

  function render(instance: InstanceView | null, elapsed: number): void {
    const { running, state, instanceId } = play()
    // Only for the instance on the card. While another one is being prepared, the button looks
    // idle.
    const preparing = !running && state === 'preparing' && instanceId === instance?.id
    // Without an account, only the demo can be played.
    const isDemo = instance !== null && activeAccount() === null
    const picture = running ? 'stop' : 'play'
    // `data-icon` still holds the picture of the last render here, so the icon is replaced only
    // when it changes. This has to come before the attributes are written below. On the first
    // render there is none yet, so the icon is drawn.
    if (press.dataset.icon !== picture) glyph.replaceChildren(icon(picture))
    const shown = { 'data-state': running ? 'running' : 'idle', 'data-busy': String(preparing) }
    setAttributes(node, shown)
    // The label reads, for example, "Play the demo of Survival, getting ready". Without an
    // instance, `trim` removes the space left after "Play".
    setAttributes(press, {
      ...shown,
      'data-icon': picture,
      'aria-label': running
        ? 'Stop the game'
        : `Play ${isDemo ? 'the demo of ' : ''}${instance?.name ?? ''}${preparing ? ', getting ready' : ''}`.trim(),
      'aria-disabled': instance ? null : 'true',
    })
    setText(label, running ? 'Stop' : 'Play')
    if (running) setText(detail, formatClock(elapsed))
    else if (preparing) setText(detail, 'Getting ready…')
    else setText(detail, instance?.version ? `${isDemo ? 'Demo · ' : 'MC '}${instance.version}` : '')
  }

  return { node, render }
}

function factsOf(instance: InstanceView): string {
  // Once the player has joined a server, every start joins it again until they clear that setting.
  const server = instance.autoConnect || settings('minecraft.autoConnect')
  // Empty parts are filtered out before joining, so a missing version warning or server leaves no
  // stray separator.
  return [
    instance.version ? '' : 'No version chosen',
    capitalize(instance.loader?.type),
    modsText(instance),
    `${memoryOf(instance)} MB`,
    server && `joins ${server}`,
  ]
    .filter(Boolean)
    .join(' · ')
}

/** In ms. The back end's own value only serves until the start time is known. */
function playedFor(): number {
  const { startedAt, runningMs = 0 } = play()
  // Not below 0, even if the system clock was set back after the start. The timer above relies on
  // that.
  return Math.max(0, startedAt ? Date.now() - startedAt : runningMs)
}
