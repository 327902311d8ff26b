const SIGNS: Readonly<Record<string, string>> = { Comma: ',', Period: '.', Slash: '/' }

/**
 * The key as shortcuts name it, in lower case. On keyboards with other letters, such as Cyrillic or Greek ones, it
 * is named after the Latin letter in its place.
 */
export function shortcutKey({ key, code }: { readonly key: string; readonly code: string }): string {
  if (key.length > 1) return key.toLowerCase()
  const isForeign = /^\p{L}$/u.test(key) && !/^\p{Script=Latin}$/u.test(key)
  const latin = isForeign ? (/^Key([A-Z])$/.exec(code)?.[1] ?? SIGNS[code]) : undefined
  return (latin ?? key).toLowerCase()
}
