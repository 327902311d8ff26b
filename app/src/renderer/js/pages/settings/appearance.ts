import type { AccentMode } from '../../../../shared/records/settings.js'
import { THEMES } from '../../../../shared/themes.js'
import { attempt, setSetting, setSettings, settings } from '../../app/state.js'
import { button, dropdown, segmented, settingRow, themeCards } from '../../components/widgets/index.js'
import { accentPresets, colourName } from '../../core/appearance.js'
import { el, formatCount } from '../../core/dom.js'
import { pageContext, redrawSection } from './open-page.js'
import { following, rangeRow, sectionPanel, settingToggle, toggleRow } from './rows.js'

const asShare = (value: number) => `${Math.round(value * 100)}%`
const asPixels = (value: number) => `${value} px`

export function appearance(): HTMLElement {
  return el('div', { class: 'grid' }, [
    themePanel(),
    accentPanel(),
    wallpaperPanel(),
    surfacePanel(),
    backdropPanel(),
    movementPanel(),
  ])
}

// ---------------------------------------------------------------- theme, accent

function themePanel(): HTMLElement {
  const cards = themeCards({
    value: settings('appearance.theme'),
    onChange: id => void setSetting('appearance.theme', id, { immediate: true }),
  })
  following(cards, ({ setValue }) => setValue(settings('appearance.theme')))
  const named = (kind: 'dark' | 'light') =>
    THEMES.filter(theme => theme.kind === kind)
      .map(({ label }) => label)
      .join(', ')
  const row = settingRow({
    title: 'Theme',
    hint: `Dark mode: ${named('dark')}. Light mode: ${named('light')}.`,
    control: cards,
    stack: true,
  })
  // The panel's title says this already. The row keeps its words for the search.
  row.classList.add('setting--wordless')
  return sectionPanel('Theme', 'Dark for the evening, light for a bright room.', [row])
}

/** The picture's colours come before the others, whatever is chosen there. */
type AccentSource = AccentMode | 'picture'

function accentPanel(): HTMLElement {
  const stored = settings('appearance.accent')
  const chosen: AccentSource = settings('appearance.paletteFromWallpaper')
    ? 'picture'
    : settings('appearance.accentMode')
  const choose = (from: AccentSource, colour?: string) => {
    void setSettings([
      ['appearance.paletteFromWallpaper', from === 'picture'],
      ...(from === 'picture' ? [] : [['appearance.accentMode', from] as const]),
      ...(colour ? [['appearance.accent', colour] as const] : []),
    ])
    redrawSection()
  }
  const picker = colourInput('Any other colour', stored, colour => choose('custom', colour))
  const swatches = accentPresets().map(colour =>
    el('button', {
      type: 'button',
      class: 'swatch',
      style: { '--swatch': colour },
      'aria-label': colourName(colour),
      'aria-pressed': String(chosen === 'custom' && colour === stored),
      onClick: () => choose('custom', colour),
    }),
  )
  const source = segmented<AccentSource>({
    value: chosen,
    options: [
      { value: 'picture', label: 'The picture' },
      { value: 'theme', label: 'The theme' },
      { value: 'custom', label: 'My choice' },
    ],
    onChange: from => choose(from),
  })
  const standIn = settings('appearance.accentMode') === 'custom' ? 'your choice' : 'the theme’s'
  const hint =
    chosen === 'picture' && !hasPictures() ? `There’s no picture now, so it’s ${standIn}.` : undefined
  return sectionPanel('Accent colour', 'Highlights the current page, your selection and progress.', [
    settingRow({ title: 'Accent colour from', hint, control: source }),
    settingRow({
      title: 'My accent colour',
      hint: 'A click here switches to it.',
      control: el('div', { class: 'swatches', role: 'group', 'aria-label': 'My accent colour' }, [
        ...swatches,
        picker,
      ]),
    }),
  ])
}

function colourInput(label: string, value: string, onChange: (colour: string) => void): HTMLInputElement {
  const input: HTMLInputElement = el('input', {
    class: 'swatch swatch--pick',
    type: 'color',
    value,
    'aria-label': label,
    dataset: { tip: label },
    onChange: () => onChange(input.value),
  })
  return input
}

// ---------------------------------------------------------------- wallpaper, panels

const pictureCount = () => Number(pageContext().store.state.wallpaper?.count) || 0
const hasPictures = () => settings('appearance.rotateBackground') && pictureCount() > 0

function wallpaperPanel(): HTMLElement {
  const { api } = pageContext()
  const count = pictureCount()
  const turns = (minutes: number) =>
    count > 0
      ? `A new one every ${formatCount(minutes, 'minute')}. If off, the background is plain.`
      : 'The launcher’s folder has no pictures.'
  const rotation = settingRow({
    title: 'Slideshow',
    hint: turns(Number(settings('appearance.rotateMinutes'))),
    control: el('div', { class: 'setting__controls' }, [
      el('span', { class: 'wallpaper-now' }),
      button({
        label: 'Next one',
        size: 'sm',
        disabled: !hasPictures(),
        onClick: () => attempt(api.wallpaper.next(), { silent: true }),
      }),
      settingToggle('appearance.rotateBackground', redrawSection),
    ]),
  })
  const font = dropdown({
    value: settings('appearance.displayFont'),
    options: [
      { value: 'grotesk', label: 'Modern' },
      { value: 'pixel', label: 'Pixels' },
    ],
    field: 'appearance.displayFont',
    onChange: value => void setSetting('appearance.displayFont', value, { immediate: true }),
  })
  return sectionPanel(
    'Wallpaper',
    count > 0 ? `${formatCount(count, 'picture')} came with the launcher.` : 'There are no pictures.',
    [
      rotation,
      rangeRow('appearance.rotateMinutes', 'Time for each picture', undefined, {
        format: value => `${value} min`,
        onInput: value => {
          const hint = rotation.querySelector('.setting__hint')
          if (hint) hint.textContent = turns(value)
        },
      }),
      toggleRow(
        'appearance.paletteFromWallpaper',
        'Colours from the picture',
        'They replace the accent colour.',
        { onChange: redrawSection },
      ),
      rangeRow('appearance.vignette', 'Shaded edges', 'Keep titles readable on bright pictures.', {
        format: value => (value === 0 ? 'Off' : asShare(value)),
      }),
      settingRow({ title: 'Typeface of titles', hint: 'Big figures use the same font.', control: font }),
    ],
  )
}

function surfacePanel(): HTMLElement {
  return sectionPanel('Panels', 'Frosted glass over the picture.', [
    rangeRow('appearance.glassOpacity', 'Panel opacity', 'Lower shows more of the picture.', {
      format: asShare,
    }),
    rangeRow('appearance.blur', 'Panel blur', 'Less is easier on the computer.', {
      format: asPixels,
    }),
    rangeRow('appearance.radius', 'Round corners', undefined, {
      format: asPixels,
    }),
    rangeRow('appearance.grain', 'Film grain', undefined, {
      format: value => `${(value * 100).toFixed(1)}%`,
    }),
  ])
}

// ---------------------------------------------------------------- backdrop, movement

/** A computer that can't keep up does without the weather for a while. */
function weatherRow(): HTMLElement {
  const row = toggleRow('appearance.animatedBackground', 'Snow, leaves or dust in the air')
  const text = 'Paused, because this computer can’t keep up right now. It comes back by itself.'
  row.querySelector('.setting__body')?.append(el('div', { class: 'setting__hint setting__pause', text }))
  return row
}

function backdropPanel(): HTMLElement {
  const colour = (path: 'appearance.gradient.from' | 'appearance.gradient.to', label: string) =>
    colourInput(label, settings(path), value => void setSetting(path, value, { immediate: true }))
  const hasPicture = Boolean(settings('appearance.staticWallpaper'))
  return sectionPanel('Behind the panels', 'Two drifting colours, and snow, leaves or dust.', [
    toggleRow('appearance.gradient.enabled', 'Drifting colours', 'A slow gradient over the picture.'),
    weatherRow(),
    settingRow({
      title: 'The two colours',
      control: el('div', { class: 'swatches', role: 'group', 'aria-label': 'The two colours' }, [
        colour('appearance.gradient.from', 'First colour'),
        colour('appearance.gradient.to', 'Second colour'),
      ]),
    }),
    rangeRow('appearance.gradient.angle', 'Direction of the drift', undefined, {
      format: value => `${value}°`,
      lazy: true,
    }),
    rangeRow('appearance.gradient.speed', 'Time for one drift', 'Longer is calmer.', {
      format: value => `${value} s`,
      lazy: true,
    }),
    rangeRow('appearance.parallax', 'Depth', 'How far the picture follows the pointer.', {
      format: asShare,
      lazy: true,
    }),
    settingRow({
      title: 'My own picture',
      hint: hasPicture ? 'Shown while the slideshow is off.' : 'You haven’t chosen one.',
      control: button({
        label: 'Remove it',
        size: 'sm',
        disabled: !hasPicture,
        onClick: () => {
          void setSetting('appearance.staticWallpaper', '', { immediate: true })
          redrawSection()
        },
      }),
    }),
  ])
}

function movementPanel(): HTMLElement {
  return sectionPanel('Movement and window', undefined, [
    settingRow({
      title: 'Movement',
      hint: 'Reduced only keeps the fades.',
      control: segmented({
        value: settings('appearance.motion'),
        options: [
          { value: 'full', label: 'Full' },
          { value: 'reduced', label: 'Reduced' },
          { value: 'off', label: 'Off' },
        ],
        onChange: value => void setSetting('appearance.motion', value, { immediate: true }),
      }),
    }),
    settingRow({
      title: 'Pointer',
      control: segmented({
        value: settings('appearance.cursor'),
        options: [
          { value: 'snow', label: 'Snow' },
          { value: 'system', label: 'System' },
        ],
        onChange: value => void setSetting('appearance.cursor', value, { immediate: true }),
      }),
    }),
    toggleRow(
      'appearance.cursorTrail',
      'Flakes behind the pointer',
      'A short trail that melts. Only with the snow cursor.',
    ),
    toggleRow('appearance.sidebarCompact', 'Narrow sidebar', 'Icons only, more room for the page.'),
  ])
}
