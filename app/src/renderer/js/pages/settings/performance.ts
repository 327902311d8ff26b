/*
 * Builds the panel for slower computers out of four kinds of row, each bound to one setting by its
 * dotted path. The switches and the dropdown ask for an immediate save on each change, while the
 * two sliders pass on every movement and ask for that save when the knob is let go.
 */
import { choiceRow, rangeRow, sectionPanel, sliderRow, toggleRow } from './rows.js'

export function performance(): HTMLElement {
  return sectionPanel('For slower computers', 'These change the launcher, not the game.', [
    toggleRow('performance.lowMemoryMode', 'Low memory mode', 'Drops blur, grain and everything that moves.'),
    toggleRow(
      'performance.hardwareAcceleration',
      'Draw with the graphics card',
      'Switch off if the window flickers. Needs a restart.',
    ),
    toggleRow(
      'performance.cacheAssets',
      'Keep downloaded pictures',
      'Mod pictures show up faster next time. Needs a restart.',
    ),
    toggleRow(
      'performance.watchFilesystem',
      'Watch the mods folder',
      'Mods you copy there appear right away.',
    ),
    choiceRow('performance.animationQuality', 'Effects', 'Blurred panels, and how much floats in the air.', [
      { value: 'high', label: 'Full' },
      { value: 'medium', label: 'Medium' },
      { value: 'low', label: 'Low' },
    ]),
    sliderRow(
      'performance.maxConcurrentDownloads',
      'Downloads at once',
      'Lower it if others at home need the internet. Above 16 makes no difference.',
      'files',
    ),
    rangeRow('performance.frameRateCap', 'FPS limit', 'For the effects behind the pages.', {
      // Zero means that there is no limit, so it reads “None”, whereas 60 reads “60 fps”.
      format: value => (value === 0 ? 'None' : `${value} fps`),
    }),
  ])
}
