/**
 * Makes a world answer for every service in a sign-in: Microsoft, Xbox Live and the game services. It is as
 * strict as the real ones: wrong requests are refused and recorded in `mistakes`.
 *
 * const signIn = playSignIn(world)
 * startLauncher()
 * // … click the button, then:
 * await signIn.page.signIn(signIn.players[0])
 */
import type { World } from './file-server.js'
import { type GameAccounts, playGameAccounts } from './sign-in/game-account.js'
import { Ledger, type Player } from './sign-in/ledger.js'
import { type Microsoft, playMicrosoft } from './sign-in/microsoft.js'
import { Visitor } from './sign-in/visitor.js'
import { playXbox } from './sign-in/xbox.js'

export type { Player, Trouble } from './sign-in/ledger.js'
export { DIRECTORY_CLIENT, LIVE_CLIENT } from './sign-in/microsoft.js'

export interface SignIn {
  /** People with an account. A test may add more, or give one of them a problem. */
  players: [Player, Player, ...Player[]]
  /** The sign-in page in the launcher's window. */
  page: Visitor
  microsoft: Microsoft
  game: GameAccounts
  /** Secrets, recorded mistakes, and the services' clock. */
  ledger: Ledger
}

export function playSignIn(world: World): SignIn {
  const players: SignIn['players'] = [
    {
      email: 'alex@example.com',
      password: 'correct horse',
      id: '3a6f04e9a1b34571aa42ec932a5b0f02',
      name: 'ExamplePlayer',
    },
    {
      email: 'sam@example.com',
      password: 'battery staple',
      id: '8ac5efc1040a4f5c8e5c95994737935a',
      name: 'SnowySam',
    },
  ]
  const ledger = new Ledger(world, players)
  playXbox(ledger)
  return {
    players,
    page: new Visitor(world),
    microsoft: playMicrosoft(ledger),
    game: playGameAccounts(ledger),
    ledger,
  }
}
