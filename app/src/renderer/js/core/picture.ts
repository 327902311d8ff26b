/** More than any picture needs that the launcher shows. */
const MAX_SIDE = 2048

/**
 * Rejects if a picture can't be loaded, or is so large that drawing it would fill the memory. A file of a few KB can be,
 * so don't draw a stranger's picture before that is known.
 */
export async function loaded(picture: HTMLImageElement): Promise<HTMLImageElement> {
  await new Promise((resolve, reject) => {
    picture.addEventListener('load', resolve, { once: true })
    picture.addEventListener('error', reject, { once: true })
  })
  if (Math.max(picture.naturalWidth, picture.naturalHeight) > MAX_SIDE) {
    throw new Error('The picture is too large.')
  }
  return picture
}
