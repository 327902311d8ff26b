import { existsSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { dialogs } from '../../../platform/index.js'
import type { IconPick } from '../../../shared/records/instances.js'
import { paths } from '../../services/paths.js'
import { writeWhole } from '../../util/files.js'
import { hashBuffer } from '../../util/hash.js'
import { imageSize } from '../../util/image-size.js'
import { define } from '../registry.js'

const MAX_ICON_BYTES = 8 * 1024 * 1024
/** A file that is much smaller can ask for gigabytes of memory, and at every start. */
const MAX_ICON_POINTS = 25_000_000
const PICTURES = [{ name: 'Pictures', extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp'] }]

define('instances:pickIcon', pickIcon)

/**
 * Copies the chosen picture, so that the original may be deleted. The page itself then changes the instance.
 */
async function pickIcon(): Promise<IconPick> {
  const file = await dialogs.openFile({ title: 'Choose a picture for this instance', filters: PICTURES })
  if (!file) return { url: null }
  const status = await stat(file)
  if (!status.isFile()) throw new Error('This is not a file.')
  if (status.size > MAX_ICON_BYTES) throw new Error('This picture is too large. Choose one of up to 8 MB.')
  const picture = await readFile(file)
  const type = sniffImageType(picture)
  const size = imageSize(picture)
  if (!type || !size)
    throw new Error('This is not a picture that the launcher can show. Choose a PNG, JPEG, GIF or WebP.')
  if (size.width * size.height > MAX_ICON_POINTS) {
    throw new Error('This picture has too many pixels. Choose one of up to 5000 × 5000.')
  }
  // Named after its content, so that the same picture is stored only once.
  const name = `${hashBuffer(picture)}.${type}`
  const target = join(paths.branding, name)
  if (!existsSync(target)) await writeWhole(target, picture)
  return { url: `app://branding/${name}`, name: basename(file) }
}

/** The file extension that fits the picture's content. */
function sniffImageType(bytes: Buffer): string | undefined {
  if (bytes.length < 12) return undefined
  const text = (from: number, to: number) => bytes.toString('latin1', from, to)
  if (text(0, 4) === '\x89PNG') return 'png'
  if (text(0, 3) === '\xff\xd8\xff') return 'jpg'
  if (text(0, 3) === 'GIF') return 'gif'
  if (text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP') return 'webp'
  return undefined
}
