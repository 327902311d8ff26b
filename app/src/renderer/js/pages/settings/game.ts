/*
 * Builds the section for the game itself: which instance is played, how its window starts, and
 * Java options for experts. The panels read the store once while they are built, so texts that
 * depend on the selected instance are right until the next redraw, which the settings page does
 * when the instances change. Simple rows save by themselves through their path. The instance list
 * and the two size fields have handlers of their own, because a choice can be refused and a typed
 * size can be unusable.
 */
import { SETTINGS_DEFAULTS } from '../../../../shared/defaults.js'
import { addressProblem } from '../../../../shared/server-address.js'
import { isInRange, SETTING_RANGES } from '../../../../shared/setting-ranges.js'
import { argumentProblem } from '../../../../shared/typed-java-options.js'
import { ownThings, selectInstance } from '../../app/instances.js'
import { instance, setSetting, settings, store } from '../../app/state.js'
import { button, dropdown, settingRow, textField } from '../../components/widgets/index.js'
import { el } from '../../core/dom.js'
import { pageContext } from './open-page.js'
import { choiceRow, sectionPanel, showProblem, textRow, toggleRow } from './rows.js'

/**
 * The usual size, used as the placeholder and as the value that is saved while a field holds no
 * usable size.
 */
const { width: WIDTH, height: HEIGHT } = SETTINGS_DEFAULTS.minecraft

export function game(): HTMLElement {
  return el('div', { class: 'grid' }, [instancePanel(), launchPanel(), expertPanel()])
}

// ---------------------------------------------------------------- instance

function instancePanel(): HTMLElement {
  const { ui } = pageContext()
  // `selectedId` can be missing when nothing is selected yet. The dropdown then gets an empty
  // value, which belongs to no instance in the list.
  const { list, selectedId } = store.state.instances
  const selected = instance()
  const version = selected?.version
  // Read once per drawing. It decides whether the row for the game folder offers a button to leave
  // the shared folder.
  const isShared = !settings('minecraft.useInstanceGameDir')
  const choice = dropdown({
    value: selectedId ?? '',
    options: list.map(({ id, name }) => ({ value: id, label: name })),
    field: 'minecraft.instanceId',
    // The dropdown already shows the new choice when this runs. If `selectInstance` answers that
    // it didn't switch, the list is set back to the instance that was selected when the panel was
    // drawn. An id that no longer belongs to an instance is ignored.
    onChange: async id => {
      const chosen = instance(id)
      if (chosen && !(await selectInstance(chosen))) choice.refresh(selectedId)
    },
  })
  return sectionPanel('Instance', `An instance has ${ownThings()}.`, [
    settingRow({
      title: 'Selected instance',
      hint: 'You can also switch in the sidebar.',
      control: el('div', { class: 'setting__controls' }, [
        choice,
        button({
          label: 'Edit…',
          size: 'sm',
          // Without a selected instance, the click does nothing, since there is nothing to edit.
          onClick: () => selected && ui.instanceManager(selected),
        }),
        button({ label: 'New…', size: 'sm', onClick: () => ui.instanceCreator() }),
      ]),
    }),
    settingRow({
      title: 'Game version',
      hint: version ? `For ${selected.name}. Its worlds stay where they are.` : 'You haven’t chosen one yet.',
      control: button({
        label: version ? `Change version (${version})…` : 'Choose a version…',
        size: 'sm',
        onClick: () => ui.versionPicker(),
      }),
    }),
    toggleRow(
      'minecraft.useInstanceGameDir',
      'A folder for each instance',
      'Keeps worlds and mods apart. If off, all instances share one folder. No files are moved: the game shows the worlds of the other folder again once you switch back.',
    ),
    settingRow({
      title: 'Game folder',
      hint: selected?.gameDir,
      control: isShared
        ? button({
            label: 'Use the instance’s folder',
            size: 'sm',
            // Sets the same setting as the toggle above it, so both ways lead to one state.
            onClick: () => void setSetting('minecraft.useInstanceGameDir', true, { immediate: true }),
          })
        : null,
    }),
  ])
}

// ---------------------------------------------------------------- launch, options

function launchPanel(): HTMLElement {
  return sectionPanel('Window and start', undefined, [
    settingRow({
      title: 'Window size',
      control: el('div', { class: 'window-size' }, [
        sizeField('minecraft.width', 'Width', WIDTH),
        el('span', { text: '×' }),
        sizeField('minecraft.height', 'Height', HEIGHT),
      ]),
    }),
    toggleRow(
      'minecraft.fullscreen',
      'Fullscreen',
      'Each start sets this again, whatever you chose inside the game.',
    ),
    toggleRow(
      'minecraft.closeLauncherOnLaunch',
      'Close the launcher while playing',
      'It comes back when the game ends.',
    ),
    toggleRow('minecraft.showGameLog', 'Follow the game’s log live'),
    toggleRow('minecraft.demo', 'Demo', 'A trial world, if you’re not signed in.'),
    textRow('minecraft.autoConnect', 'Join a server on launch', joinHint(), {
      placeholder: 'play.example.com',
      // An empty field is allowed, because it means starting on the title screen. `addressProblem`
      // may answer `undefined` for a good address, and `?? null` turns that into the same “no
      // problem” as an empty field.
      check: text => (text.trim() === '' ? null : (addressProblem(text) ?? null)),
    }),
  ])
}

/** An instance's own address comes first, and Connect on the servers page sets one. */
function joinHint(): string {
  // An instance without an address of its own gets the general hint, and so does having no
  // instance selected. If an instance named Survival has play.example.com, the hint says that
  // Survival joins that address instead.
  const selected = instance()
  return selected?.autoConnect
    ? `${selected.name} joins ${selected.autoConnect} instead: see “Edit…” above.`
    : 'Leave empty to start on the title screen.'
}

/** In pixels. Anything that isn't a size counts as the usual one, and the field says so. */
function sizeField(path: 'minecraft.width' | 'minecraft.height', label: string, usual: number): HTMLElement {
  // The handler below uses `field` to show a problem next to it. It can do so because it first
  // runs when the player types, after the field has been assigned.
  const field: HTMLInputElement = textField({
    value: String(settings(path)),
    placeholder: String(usual),
    // Runs at each change and saves right away, so the setting never waits for a complete number.
    // The text in the field is left as typed, even while the usual size is saved in its place.
    onInput: text => {
      const size = Number(text)
      // `Number('')` is 0 and not NaN, so an empty text has to be ruled out before the range is
      // checked.
      const isSize = text.trim() !== '' && isInRange(path, size)
      void setSetting(path, isSize ? size : usual)
      // Empty and wrong texts both save the usual size, but only a wrong one gets a message. For
      // an empty field, the placeholder already shows the size that counts.
      const isEmpty = text.trim() === ''
      showProblem(
        field,
        isSize || isEmpty
          ? null
          : `${label} has to be a whole number up to ${SETTING_RANGES[path].max}. Until then, it’s ${usual}.`,
      )
    },
  })
  // The field has no visible label, and the × between the two doesn't tell which is which.
  field.setAttribute('aria-label', label)
  // Asks for a number keyboard where there is one. It doesn't keep other characters out, so the
  // check above is still needed.
  field.inputMode = 'numeric'
  return field
}

/**
 * `argumentProblem` checks the typed options here, and the Java section uses it for its own field
 * as well. A change to its rules affects both.
 */
function expertPanel(): HTMLElement {
  return sectionPanel('Options for experts', 'The game runs well without them.', [
    choiceRow('minecraft.jvmPreset', 'Preset', 'Performance suits big mod packs.', [
      { value: 'default', label: 'Default' },
      { value: 'performance', label: 'Performance' },
      { value: 'low-latency', label: 'Smooth' },
    ]),
    textRow(
      'minecraft.customJvmArgs',
      'Extra Java options',
      'Added after the preset. Put spaces between them.',
      {
        placeholder: '-XX:+UseStringDeduplication',
        check: argumentProblem,
        rows: 2,
      },
    ),
  ])
}
