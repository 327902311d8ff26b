/** What players lose of their own because somebody else has had the world since. */
import * as accounts from '../../../accounts/index.js'
import { lastPlayerOf, markOf, savedAt } from '../../../world-data.js'
import { modsOf, openHereAt } from '../mod-list.js'
import { hasOtherThings, hasThings } from '../player-items.js'
import type { Risk } from './agreed.js'
import { stakeOf, worldNames, worthOf } from './wording.js'

/** The game gives whoever opens a world the place and the things of the player who did so last. */
export function playerRisk(all: readonly string[]): Risk | false {
  const player = activePlayer()
  const worlds = all.filter(world => {
    const last = lastPlayerOf(world)
    const noted = modsOf(world)
    // An earlier launcher hasn't noted who has opened it.
    const isKnown = !noted?.savedAt || noted.players !== undefined
    return player && last && last !== player && isKnown && hasThings(world, player, noted?.players?.[player])
  })
  if (worlds.length === 0) return false
  return {
    reason: `Another player had ${worldNames(worlds)} open last. If you open ${worlds.length > 1 ? 'one of them' : 'it'} now, you go on with their things, and lose what you had there yourself. As their guest, put that into a chest there first, also what is in your ender chest.`,
    // Whoever agrees on two days isn't asked any more, and may play on there as a guest.
    stake: stakeOf('player', worlds.map(worthOf), []),
    isMinor: true,
  }
}

/** Friends play a world of one of them on a server, and the owner takes it home again. */
export function returnRisk(all: readonly string[]): Risk | false {
  const player = activePlayer()
  const worlds = all.filter(
    world =>
      player &&
      lastPlayerOf(world) === player &&
      // Players also bring back an older `level.dat` if the last one is damaged.
      openHereAt(world) < savedAt(world) &&
      hasOtherThings(world, player),
  )
  if (worlds.length === 0) return false
  const [it, them] = worlds.length > 1 ? ['one of them', 'them'] : ['it', 'it']
  return {
    reason: `You’ve played ${worldNames(worlds)} on a server. If you open ${it} now, you go on with what you had with you before that, and lose what you had there. Put that into a chest on the server first, also what is in your ender chest. Then copy ${them} again.`,
    // Each time, there are new things.
    stake: stakeOf(
      'player',
      worlds.map(world => `${markOf(world)} from ${savedAt(world)}`),
      [],
    ),
    isMinor: true,
  }
}

/** By their id without hyphens, as worlds note it. */
export function activePlayer(): string | undefined {
  return accounts.active()?.uuid.replaceAll('-', '')
}
