/**
 * How long this process has been computing, in ms. Unlike a clock it says the same on a busy computer, so a limit on it
 * finds only work that got out of hand.
 */
export function workTime(): number {
  const { user, system } = process.cpuUsage()
  return (user + system) / 1000
}
