import { syncBuiltinESMExports } from 'node:module'
import type { TestContext } from 'node:test'

/**
 * Replaces a function of one of Node's own modules, also for those who have imported it by name. It returns at the end
 * of the test, or when the returned function is called.
 */
export function replace(
  t: TestContext,
  module: object,
  name: string,
  standIn: (...args: never[]) => unknown,
): () => void {
  const own: unknown = Reflect.get(module, name)
  const put = (value: unknown): void => {
    Reflect.set(module, name, value)
    syncBuiltinESMExports()
  }
  const restore = () => put(own)
  t.after(restore)
  put(standIn)
  return restore
}
