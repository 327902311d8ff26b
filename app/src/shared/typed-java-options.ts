/** Java options as players type them: in one line, with quotes around anything that contains spaces. */

/** These options take the next word as their value. */
const WITH_VALUE =
  /^(-cp|-classpath|--class-path|-p|--module-path|--upgrade-module-path|--add-(modules|opens|exports|reads)|--patch-module|--limit-modules)$/

/** Splits a line of options at its spaces, except inside quotes. */
export function splitArguments(text: string): string[] {
  const words = text.match(/(?:"[^"]*"|'[^']*'|\S)+/g) ?? []
  return words.map(word => word.replace(/"([^"]*)"|'([^']*)'/g, (_, double, single) => double ?? single))
}

/** Tells the player what would keep the game from starting; null if the options are fine. */
export function argumentProblem(text: string): string | null {
  const words = splitArguments(text)
  const stray = words.find((word, at) => !/^[-@]/.test(word) && !WITH_VALUE.test(words[at - 1] ?? ''))
  return stray === undefined ? null : `“${stray}” isn’t an option. Options start with “-”.`
}
