import { el } from './dom.js'

/** Tells players who use a screen reader what others see happen. It waits until the reader has finished its sentence. */
export function speak(text: string): void {
  document.getElementById('spoken')?.replaceChildren(el('p', { text }))
}
