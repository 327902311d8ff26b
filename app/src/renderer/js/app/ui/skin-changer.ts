import type { SkinEntry } from '../../../../shared/records/accounts.js'
import { button, dropdown, el, field, panel, textField } from '../../components/widgets/index.js'
import { confirmOnEnter } from '../../core/confirm-on-enter.js'
import * as modal from '../../core/modal.js'
import { loaded } from '../../core/picture.js'
import * as toast from '../../core/toast.js'
import { activeAccount } from '../state.js'
import { accountOf } from './accounts.js'
import { context } from './current.js'
import { signIn } from './sign-in.js'

type Arms = 'classic' | 'slim'

const ARMS = [
  { value: 'classic', label: 'Classic' },
  { value: 'slim', label: 'Slim' },
] as const
/** Size of the preview in pixels. */
const SIZE = 96
/** Where the face and its outer layer are in a skin's picture, and their size. */
const FACE = { left: 8, hatLeft: 40, top: 8, size: 8 }

/** Changes the skin of the account with this id, or of the active one. */
export async function skinChanger(id?: string): Promise<void> {
  const account = accountOf(id) ?? activeAccount()
  if (!account) return signIn()
  const { api } = context()
  let address = account.activeSkin?.url ?? ''
  let arms = armsOf(account.activeSkin)

  const preview = facePreview()
  const input = textField({
    value: address,
    placeholder: 'https://…',
    onInput: text => {
      address = text.trim()
      preview.show(address)
    },
  })
  const model = dropdown({
    value: arms,
    options: ARMS,
    onChange: value => {
      arms = value
    },
  })
  const earlier = account.skins
    .filter(({ url }) => url)
    .map(skin =>
      button({
        label: armsOf(skin) === 'slim' ? 'Slim' : 'Classic',
        icon: 'user',
        size: 'sm',
        onClick: () => {
          address = skin.url
          arms = armsOf(skin)
          input.value = address
          model.refresh(arms)
          preview.show(address)
        },
      }),
    )
  preview.show(account.avatar || address)

  await modal.open({
    name: 'skin',
    title: 'Change skin',
    icon: 'palette',
    width: 'wide',
    confirmLabel: 'Wear this skin',
    body: confirmOnEnter(
      el('div', { class: 'skin' }, [
        panel({
          plain: true,
          className: 'skin__preview',
          body: [preview.node, el('span', { text: account.name })],
        }),
        el('div', { class: 'grid' }, [
          field({
            label: 'Link to the skin',
            hint: 'A PNG picture of 64 × 64 pixels. The face appears as you type.',
            control: input,
          }),
          field({ label: 'Arms', control: model }),
          earlier.length > 0 &&
            field({ label: 'Worn before', control: el('div', { class: 'row' }, earlier) }),
        ]),
      ]),
    ),
    onConfirm: async () => {
      if (!address) {
        input.focus()
        throw new Error('Paste a link to a skin first.')
      }
      await api.accounts.setSkin({ id: account.id, payload: { url: address, variant: arms } })
      toast.success('Skin changed', 'Others see it as soon as you join a server again.')
    },
  })
  api.accounts.refreshSkin({ id: account.id }).catch(() => {})
}

function armsOf(skin: SkinEntry | null): Arms {
  return skin?.variant.toLowerCase() === 'slim' ? 'slim' : 'classic'
}

/** Draws the face of a skin, or a plain square if there is no picture at the address. */
function facePreview() {
  const node = el('canvas', { width: SIZE, height: SIZE, role: 'img', 'aria-label': 'Face of the skin' })
  const brush = node.getContext('2d')
  /** Number of the latest request. Only its picture is drawn. */
  let asked = 0

  async function show(source: string): Promise<void> {
    const request = ++asked
    brush?.clearRect(0, 0, SIZE, SIZE)
    if (!source) return
    // Not every server lets other sites read its pictures, and drawing them is enough here.
    const picture = await load(source, 'anonymous').catch(() => load(source).catch(() => null))
    if (!brush || request !== asked) return
    if (!picture) {
      brush.fillStyle = getComputedStyle(node).color
      brush.globalAlpha = 0.16
      brush.fillRect(0, 0, SIZE, SIZE)
      brush.globalAlpha = 1
      return
    }
    brush.imageSmoothingEnabled = false
    for (const left of [FACE.left, FACE.hatLeft]) {
      brush.drawImage(picture, left, FACE.top, FACE.size, FACE.size, 0, 0, SIZE, SIZE)
    }
  }

  return { node, show }
}

async function load(source: string, access?: 'anonymous'): Promise<HTMLImageElement> {
  const picture = new Image()
  if (access) picture.crossOrigin = access
  picture.src = source
  return loaded(picture)
}
