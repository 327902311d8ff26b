export interface Signature {
  /** Types as written in the descriptor, such as `I` or `Ljava/lang/String;`. */
  parameters: readonly string[]
  result: string
}

const known = new Map<string, Signature>()
const MAX_KNOWN = 50_000

export function signatureOf(descriptor: string): Signature {
  const found = known.get(descriptor)
  if (found) return found
  const end = descriptor.lastIndexOf(')')
  const signature = {
    parameters: descriptor.slice(1, end).match(/\[*(?:[BCDFIJSZ]|L[^;]*;)/g) ?? [],
    result: descriptor.slice(end + 1),
  }
  if (known.size >= MAX_KNOWN) known.clear()
  known.set(descriptor, signature)
  return signature
}

/** Whether a type is a number that takes two slots. */
export function isWide(type: string): boolean {
  return type === 'J' || type === 'D'
}
