/*
 * Builds the section about how files are downloaded, as rows that are bound to their settings by
 * path and need no state or handlers here.
 */
import { choiceRow, sectionPanel, sliderRow, toggleRow } from './rows.js'

export function downloads(): HTMLElement {
  // The hint is `undefined` because the rows come third. The mirror's values are what the setting
  // holds, so they can't be renamed like labels.
  return sectionPanel('Files', undefined, [
    toggleRow('downloads.verifyChecksums', 'Check every file', 'Finds broken ones before the game does.'),
    sliderRow('downloads.retries', 'Extra tries', 'When a download breaks off.'),
    toggleRow(
      'downloads.keepInstallers',
      'Keep downloaded mods',
      'Installing one again, or in another instance, needs no second download.',
    ),
    choiceRow('downloads.mirror', 'Fabric API from', 'Most mods need it. Automatic tries both places.', [
      { value: 'auto', label: 'Automatic' },
      { value: 'official', label: 'Mod catalogue' },
      { value: 'fabric', label: 'Its makers first' },
    ]),
    toggleRow(
      'downloads.pauseOnMetered',
      'Don’t download on mobile data',
      'Games download once you’re on another connection.',
    ),
  ])
}
