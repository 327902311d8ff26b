const NAMES: Readonly<Record<string, string>> = {
  neoforge: 'NeoForge',
  liteloader: 'LiteLoader',
  modloader: 'ModLoader',
}

/** The name of a mod loader for the player. */
export function loaderName(loader?: string | null): string {
  const id = (loader ?? '').trim().toLowerCase()
  if (id === '' || id === 'unknown') return 'Unknown loader'
  return Object.hasOwn(NAMES, id) ? (NAMES[id] ?? id) : id.charAt(0).toUpperCase() + id.slice(1)
}
