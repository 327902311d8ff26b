import { type Child, el } from '../../core/dom.js'

/** What the steps share with the dialog around them. */
export interface WizardState {
  /** Index of the current step, from 0. */
  index: number
  /** The game version chosen so far. */
  version: string | null
  /** The version that the instance had before the steps: its worlds may need it. */
  before: string | null
}

export const state: WizardState = { index: 0, version: null, before: null }

interface StepLinks {
  /** Called before "Continue" leaves the step. If it returns false, the player stays on it. */
  gate: (() => Promise<unknown>) | null
  /** Called once when the step is left in any way. */
  leave: (() => void) | null
  /** Moves the focus to "Continue". */
  goOn: () => void
}

/** The current step's functions. Each new step starts without `gate` and `leave`. */
export const step: StepLinks = { gate: null, leave: null, goOn: () => {} }

/** The part of a step between its title and the buttons. */
export function stepBody(...children: readonly Child[]): HTMLElement {
  return el('div', { class: 'wizard__body soft-edge' }, children)
}
