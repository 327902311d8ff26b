import { el } from './dom.js'

const KEPT = 5000 // ms

/** Tells players who use a screen reader what others see happen. It waits until the reader has finished its sentence. */
export function speak(text: string): void {
  const place = document.getElementById('spoken')
  // Several parts of the page may have the same news.
  if (!place || place.textContent === text) return
  const message = el('p', { text })
  place.replaceChildren(message)
  // Whoever explores the page later shouldn't come across old news.
  setTimeout(() => message.remove(), KEPT)
}
