/**
 * Computing time of this process in ms. A busy computer doesn't change it, so a limit on it only finds work
 * that takes too much.
 */
export function workTime(): number {
  const { user, system } = process.cpuUsage()
  return (user + system) / 1000
}
