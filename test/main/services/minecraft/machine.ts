/** Runs `fn` as if the launcher were running on another system and processor. */
export async function onMachine<T>(platform: string, arch: string, fn: () => T | Promise<T>): Promise<T> {
  const own = { platform: process.platform, arch: process.arch }
  pretend({ platform, arch })
  try {
    return await fn()
  } finally {
    pretend(own)
  }
}

function pretend(machine: { platform: string; arch: string }): void {
  for (const [name, value] of Object.entries(machine)) Object.defineProperty(process, name, { value })
}
