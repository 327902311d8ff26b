/*
 * Shows the dialog for editing one instance. The fields write into a draft copy, and pressing Save
 * checks the name and window size, sends the draft's editable fields to the API and puts the
 * returned list into the store. Changing the version and deleting work differently: they open
 * dialogs of their own and take effect without Save. That is why the version field is drawn from
 * the store instead of the draft, and why the store is read again once the dialog has closed.
 */
import type { InstanceResolution, InstanceView } from '../../../../shared/records/instances.js'
import {
  button,
  el,
  field,
  instanceTile,
  launcherMark,
  progress,
  slider,
  statusLine,
  textField,
} from '../../components/widgets/index.js'
import { accentPresets, colourName } from '../../core/appearance.js'
import { confirmOnEnter } from '../../core/confirm-on-enter.js'
import { esc, formatMemory, setChildren, setText } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import * as toast from '../../core/toast.js'
import { memoryOf, memoryRange } from '../instances.js'
import { hasEnded, jobFraction, jobPhaseLabel } from '../job-progress.js'
import { attempt, instance as instanceOf, patch, settings, store } from '../state.js'
import { context } from './current.js'
import { instanceDelete } from './instance-delete.js'
import { versionPicker } from './version-picker.js'

const NAME_LENGTH = 60
const ADDRESS_LENGTH = 200

/** Edits an instance. Nothing is saved until the player presses Save. */
export async function instanceManager(instance?: InstanceView | null): Promise<void> {
  if (!instance) return
  // A shallow copy: `resolution` is still the same object as in the store's record, so fields have
  // to replace it and not change it in place.
  const draft = { ...instance }
  const name = textField({ value: instance.name, onInput: text => (draft.name = text) })
  name.maxLength = NAME_LENGTH

  const usual = settings('minecraft.autoConnect')
  // Gets the instance and not the draft, since a version change isn't part of what Save sends.
  const version = versionField(instance)
  const size = sizeField(draft)
  const body = el('div', { class: 'manager' }, [
    lookEditor(draft),
    field({ label: 'Name', control: name }),
    field({
      label: 'Note',
      control: textField({
        value: instance.note,
        placeholder: 'Optional, shown on its card',
        onInput: text => (draft.note = text),
      }),
    }),
    version.node,
    memoryField(draft),
    // Only instances from elsewhere have some. The others follow the settings.
    instance.customJvmArgs && optionsField(draft),
    size.node,
    field({
      label: 'Join on launch',
      hint: usual
        ? `Leave empty to join ${usual}, as the settings say.`
        : 'Leave empty to start on the title screen.',
      control: textField({
        value: instance.autoConnect,
        placeholder: 'play.example.com',
        // Only the draft gets the trimmed and shortened address. The text in the field stays as
        // typed.
        onInput: text => (draft.autoConnect = text.trim().slice(0, ADDRESS_LENGTH)),
      }),
    }),
    shortcuts(instance),
  ])

  const closed = modal.open({
    name: 'instance',
    title: `Edit “${instance.name}”`,
    icon: launcherMark('logo-mark--night'),
    width: 'wide',
    confirmLabel: 'Save',
    body: confirmOnEnter(body),
    // Throwing here stops before `save`, so nothing is sent. The name is checked first, and each
    // check focuses its field before it throws.
    onConfirm: () => {
      if (!draft.name.trim()) {
        name.focus()
        throw new Error('Give it a name first.')
      }
      size.check()
      return save(draft)
    },
  })
  name.focus()
  // `closed` is awaited only after this, so the version and its progress keep up to date while the
  // dialog is open. Unsubscribing has to wait until it has closed.
  const stop = store.subscribe(['instances', 'downloads'], version.render)
  const isSaved = await closed
  stop()
  // Read afresh, because the instance may have got another version meanwhile, or been deleted from
  // this very dialog. In the latter case there is nothing to report.
  const now = instanceOf(instance.id)
  // "Cancel" only takes back what was changed in this dialog.
  if (!isSaved && now && instance.version && now.version !== instance.version)
    toast.info(
      'The version has changed',
      `${esc(now.name)} has ${esc(now.version)} now, no longer ${esc(instance.version)}.`,
    )
}

async function save(draft: InstanceView): Promise<void> {
  // The version is left out on purpose of this pick: the draft still holds the one from when the
  // dialog opened, and sending it could undo a change made since.
  const { id, name, note, icon, iconColor, color, memory, resolution, autoConnect, customJvmArgs } = draft
  const { instance, list } = await context().api.instances.update({
    id,
    patch: { name, note, icon, iconColor, color, memory, resolution, autoConnect, customJvmArgs },
  })
  patch({ instances: { list } })
  toast.success('Saved', esc(instance.name))
}

function lookEditor(draft: InstanceView): HTMLElement {
  const tile = instanceTile('manager__mark')
  const caption = el('span', { class: 'field__hint' })
  const swatches = accentPresets().map(colour =>
    el('button', {
      type: 'button',
      class: 'swatch',
      'aria-label': colourName(colour),
      dataset: { colour },
      style: { '--swatch': colour },
      onClick: () => {
        // Both are set, because `draw` prefers `iconColor` and falls back to `color`. Setting only
        // `color` would leave an older `iconColor` showing.
        draft.iconColor = colour
        draft.color = colour
        draw()
      },
    }),
  )
  const choose = button({
    label: 'Choose a picture…',
    icon: 'upload',
    size: 'sm',
    busy: true,
    onClick: async () => {
      const pick = await attempt(context().api.instances.pickIcon(), { title: 'Couldn’t use the picture' })
      // Without a picture the draft keeps the one it had.
      if (!pick.ok || !pick.value.url) return
      draft.icon = pick.value.url
      draw()
    },
  })
  const remove = button({
    label: 'Remove picture',
    tone: 'quiet',
    size: 'sm',
    onClick: () => {
      draft.icon = ''
      // The focus moves before `draw` disables this button, as keyboard users would otherwise be
      // left on a control that no longer responds.
      choose.focus()
      draw()
    },
  })

  function draw(): void {
    const colour = draft.iconColor || draft.color
    tile.show(draft)
    caption.textContent = draft.icon ? 'Your picture' : 'Our mark'
    remove.disabled = !draft.icon
    for (const swatch of swatches) {
      // A colour that isn't among the presets leaves all swatches unpressed.
      swatch.setAttribute('aria-pressed', String(swatch.dataset.colour === colour))
    }
  }
  draw()
  return el('div', { class: 'manager__look' }, [
    el('div', {}, [tile.node, caption]),
    el('div', {}, [
      el('div', { class: 'row' }, [choose, remove]),
      el('div', { class: 'swatches', role: 'group', 'aria-label': 'Colour' }, swatches),
    ]),
  ])
}

/**
 * Choosing a version opens another dialog above this one, so what was typed here stays. The progress of the
 * installation is shown here, since the home page is hidden.
 */
function versionField({ id }: InstanceView) {
  const present = el('div')
  const change = button({
    label: 'Change version…',
    icon: 'download',
    size: 'sm',
    // Looked up at the click, so the picker starts from the current version and not from the one
    // at opening.
    onClick: () => versionPicker({ instance: instanceOf(id) }),
  })
  const bar = progress({ striped: true })
  const doing = el('span', { class: 'field__hint' })
  const installing = el('div', { role: 'status' }, [bar, doing])
  const render = (): void => {
    const version = instanceOf(id)?.version
    // Ended jobs may still be in the list, so they are skipped. Without a running job the progress
    // is hidden and the bar isn't touched.
    const job = Object.values(store.state.downloads).find(job => job.instanceId === id && !hasEnded(job))
    setChildren(
      present,
      statusLine([version ? { text: version, data: true } : { text: 'None chosen yet', tone: 'warn' }]),
    )
    installing.hidden = !job
    if (!job) return
    bar.setValue(jobFraction(job))
    setText(doing, jobPhaseLabel(job))
  }
  render()
  const node = field({
    label: 'Game version',
    control: el('div', { class: 'grid grid--tight' }, [
      el('div', { class: 'row' }, [present, el('span', { class: 'spacer' }), change]),
      installing,
    ]),
  })
  return { node, render }
}

function memoryField(draft: InstanceView): HTMLElement {
  const amount = slider({
    ...memoryRange(),
    value: memoryOf(draft),
    format: formatMemory,
    onInput: value => choose(value),
  })
  const note = el('span', { class: 'field__hint' })
  const reset = button({
    label: 'Use the default',
    size: 'sm',
    tone: 'quiet',
    onClick: () => {
      // The order matters: `memoryOf` can only give the default once the draft's own amount is
      // gone. The focus then goes to the slider, because `choose` has just hidden this button.
      choose(null)
      amount.setValue(memoryOf(draft))
      amount.querySelector('input')?.focus()
    },
  })
  function choose(memory: number | null): void {
    // Null means that the instance follows the settings, and then there is nothing to reset.
    draft.memory = memory
    note.textContent = memory ? 'Half of what your computer has is plenty.' : 'Follows the settings.'
    reset.hidden = !memory
  }
  // Runs only now because `choose` needs both `note` and `reset`, which are constants declared
  // above.
  choose(draft.memory)
  return field({
    label: 'Memory',
    control: el('div', {}, [amount, el('div', { class: 'row manager__note' }, [note, reset])]),
  })
}

function optionsField(draft: InstanceView): HTMLElement {
  return field({
    label: 'Extra Java options',
    hint: 'Leave empty to follow the settings.',
    control: textField({
      value: draft.customJvmArgs,
      onInput: text => (draft.customJvmArgs = text.trim()),
    }),
  })
}

/** Sizes that the player doesn't change, or clears, follow the settings. */
function sizeField(draft: InstanceView) {
  const dimension = (key: 'width' | 'height', label: string, fallback: number): HTMLInputElement => {
    const input = textField({
      value: String(draft.resolution?.[key] ?? fallback),
      placeholder: String(fallback),
      onInput: text => {
        delete input.dataset.invalid
        // Builds a new object without this side, so the record in the store stays untouched and
        // the other side is kept.
        const { [key]: _, ...others }: InstanceResolution = draft.resolution ?? {}
        // Empty text gives 0 and letters give NaN. Neither is above 0, so that side is dropped.
        // From 1280 × 720, clearing the height leaves only the width, and clearing the width as
        // well gives null. A short entry such as 12 does reach the draft, but `check` stops it on
        // saving.
        const pixels = Math.round(Number(text))
        const size = pixels > 0 ? { ...others, [key]: pixels } : others
        draft.resolution = Object.keys(size).length > 0 ? size : null
      },
    })
    // This value comes from the settings, which have checked it.
    input.defaultValue = input.value
    input.inputMode = 'numeric'
    input.setAttribute('aria-label', label)
    return input
  }
  const width = dimension('width', 'Width', settings('minecraft.width'))
  const height = dimension('height', 'Height', settings('minecraft.height'))

  function check(): void {
    // An untouched value passes whatever it is. A changed one must be blank or have three to five
    // digits without a leading zero, so 100 to 99999: 1280 passes, while 99, 0720 and 1280.5
    // don't. Only the first wrong field is marked and focused.
    const wrong = [width, height].find(
      ({ value, defaultValue }) => value !== defaultValue && !/^\s*([1-9]\d{2,4})?\s*$/.test(value),
    )
    if (!wrong) return
    wrong.dataset.invalid = 'true'
    wrong.focus()
    throw new Error('The window size needs whole numbers of 100 or more, like 1280 × 720.')
  }
  const node = field({
    label: 'Window size',
    control: el('div', { class: 'row' }, [width, el('span', { text: '×' }), height]),
  })
  return { node, check }
}

function shortcuts(instance: InstanceView): HTMLElement {
  return el('div', { class: 'row' }, [
    button({
      label: 'Open folder',
      icon: 'folder-open',
      size: 'sm',
      onClick: () =>
        attempt(context().api.app.openPath({ target: instance.gameDir }), {
          title: 'Couldn’t open the folder',
        }),
    }),
    button({
      label: 'Delete…',
      icon: 'trash',
      size: 'sm',
      tone: 'danger',
      busy: true,
      onClick: async () => {
        // Gets the saved instance, so the question shows the saved name even if another has been
        // typed here.
        await instanceDelete(instance)
        // `instanceDelete` doesn't report whether the player agreed, so the store has to tell.
        // Once the instance is gone, this editor has nothing left to save and closes too.
        if (!instanceOf(instance.id)) modal.closeAll()
      },
    }),
  ])
}
