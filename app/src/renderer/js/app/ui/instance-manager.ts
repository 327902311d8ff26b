import type { InstanceResolution, InstanceView } from '../../../../shared/records/instances.js'
import {
  button,
  el,
  field,
  formatBytes,
  instanceTile,
  launcherMark,
  slider,
  statusLine,
  textField,
} from '../../components/widgets.js'
import { confirmOnEnter } from '../../core/confirm-on-enter.js'
import { clamp, esc } from '../../core/dom.js'
import * as modal from '../../core/modal.js'
import { accentPresets } from '../../core/theme.js'
import * as toast from '../../core/toast.js'
import { memoryOf } from '../instances.js'
import { attempt, patch, settings, store } from '../state.js'
import { context } from './current.js'
import { instanceDelete } from './instance-delete.js'
import { versionPicker } from './version-picker.js'

const MB = 1024 * 1024
const GB = 1024 // MB
const NAME_LENGTH = 60
const ADDRESS_LENGTH = 200
/** What the memory slider offers in MB, whatever the machine has. */
const MEMORY = { min: 1024, step: 512, lowestMax: 4096, highestMax: 32768 }

/** Edits an instance. Nothing is kept before the player saves. */
export async function instanceManager(instance?: InstanceView | null): Promise<void> {
  if (!instance) return
  const draft = { ...instance }
  const name = textField({ value: instance.name, onInput: text => (draft.name = text) })
  name.maxLength = NAME_LENGTH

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
    versionField(instance),
    memoryField(draft),
    sizeField(draft),
    field({
      label: 'Join on launch',
      hint: 'Leave it empty to start in the menu.',
      control: textField({
        value: instance.autoConnect,
        placeholder: 'play.example.net',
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
    onConfirm: () => save(draft),
  })
  name.focus()
  await closed
}

async function save(draft: InstanceView): Promise<void> {
  const { id, name, note, icon, iconColor, color, memory, resolution, autoConnect } = draft
  const { instance, list } = await context().api.instances.update({
    id,
    patch: { name, note, icon, iconColor, color, memory, resolution, autoConnect },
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
      'aria-label': colour,
      style: { '--swatch': colour },
      onClick: () => {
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
      const pick = await attempt(context().api.instances.pickIcon(), { title: 'The picture can’t be used' })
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
      swatch.setAttribute('aria-pressed', String(swatch.getAttribute('aria-label') === colour))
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

function versionField(instance: InstanceView): HTMLElement {
  const change = button({
    label: 'Change version…',
    icon: 'download',
    size: 'sm',
    onClick: () => {
      modal.closeAll()
      return versionPicker({ instance })
    },
  })
  const version = instance.version
    ? { text: instance.version, data: true }
    : ({ text: 'None chosen yet', tone: 'warn' } as const)
  return field({
    label: 'Game version',
    control: el('div', { class: 'row' }, [statusLine([version]), el('span', { class: 'spacer' }), change]),
  })
}

function memoryField(draft: InstanceView): HTMLElement {
  const { min, step, lowestMax, highestMax } = MEMORY
  return field({
    label: 'Memory',
    hint: 'Half of what your computer has is plenty.',
    control: slider({
      min,
      max: clamp(store.get('app.totalMemoryMb', 8192), lowestMax, highestMax),
      step,
      value: memoryOf(draft),
      format: value => formatBytes(value * MB, value % GB === 0 ? 0 : 1),
      onInput: value => (draft.memory = value),
    }),
  })
}

/** What the player leaves alone goes on following the settings. */
function sizeField(draft: InstanceView): HTMLElement {
  const dimension = (key: 'width' | 'height', label: string, fallback: number): HTMLInputElement => {
    const input = textField({
      value: String(draft.resolution?.[key] ?? fallback),
      placeholder: String(fallback),
      onInput: text => {
        const { [key]: _, ...others }: InstanceResolution = draft.resolution ?? {}
        const pixels = Math.round(Number(text))
        const size = pixels > 0 ? { ...others, [key]: pixels } : others
        draft.resolution = Object.keys(size).length > 0 ? size : null
      },
    })
    input.inputMode = 'numeric'
    input.setAttribute('aria-label', label)
    return input
  }
  return field({
    label: 'Window size',
    control: el('div', { class: 'row' }, [
      dimension('width', 'Width', settings('minecraft.width', 1280)),
      el('span', { text: '×' }),
      dimension('height', 'Height', settings('minecraft.height', 720)),
    ]),
  })
}

function shortcuts(instance: InstanceView): HTMLElement {
  return el('div', { class: 'row' }, [
    button({
      label: 'Open folder',
      icon: 'folder-open',
      size: 'sm',
      onClick: () =>
        attempt(context().api.app.openPath({ target: instance.gameDir }), {
          title: 'The folder didn’t open',
        }),
    }),
    button({
      label: 'Delete…',
      icon: 'trash',
      size: 'sm',
      tone: 'danger',
      onClick: () => {
        modal.closeAll()
        return instanceDelete(instance)
      },
    }),
  ])
}
