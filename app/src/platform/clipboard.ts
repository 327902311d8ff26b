import { currentEngine } from './engine.js'

/** Rejects without a window, whose page does the writing. */
export async function writeText(text: string): Promise<void> {
  const engine = currentEngine()
  if (!engine) throw new Error('The clipboard needs an open window')
  const { sessionId } = await engine.page
  // A page may only write while it has the keyboard, or believes so.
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
      throw new Error(exceptionDetails.exception?.description ?? 'The text could not be copied')
    }
  } finally {
    void engine.send('Emulation.setFocusEmulationEnabled', { enabled: false }, sessionId)
  }
}
