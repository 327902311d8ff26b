import { type Child, el } from '../../core/dom.js'

/** What the steps and their frame tell each other. */
export interface WizardState {
  /** Place of the step on screen, from 0. */
  index: number
  /** The game version chosen so far. */
  version: string | null
}

export const state: WizardState = { index: 0, version: null }

interface StepLinks {
  /** Asked before the step is left by "Continue". Exactly false keeps the player on it. */
  gate: (() => Promise<unknown>) | null
  /** Called once when the step goes, whichever way. */
  leave: (() => void) | null
  /** Offers "Continue" as the next thing to do. */
  goOn: () => void
}

/** Of the step on screen. A new one starts without gate and `leave`. */
export const step: StepLinks = { gate: null, leave: null, goOn: () => {} }

/** What a step shows between its title and the buttons. */
export function stepBody(...children: readonly Child[]): HTMLElement {
  return el('div', { class: 'wizard__body soft-edge' }, children)
}
