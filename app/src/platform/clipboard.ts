import { currentEngine } from './engine.js'

/** Rejects if no window is open, because its page does the writing. */
export async function writeText(text: string): Promise<void> {
  const engine = currentEngine()
  if (!engine) throw new Error('The clipboard needs an open window')
  const { sessionId } = await engine.page
  // A page may only write to the clipboard while it has the keyboard focus, or believes that it has.
  await engine.send('Emulation.setFocusEmulationEnabled', { enabled: true }, sessionId)
  try {
    const { exceptionDetails } = await engine.send(
      'Runtime.evaluate',
      {
        expression: `navigator.clipboard.writeText(${JSON.stringify(text)})`,
        awaitPromise: true,
        userGesture: true,
      },
      sessionId,
    )
    if (exceptionDetails) {
      throw new Error('The clipboard can’t be used now. Try again in a moment.', { cause: exceptionDetails })
    }
  } finally {
    void engine.send('Emulation.setFocusEmulationEnabled', { enabled: false }, sessionId)
  }
}
