/** Takes the place of the game services for accounts: login, profile and skins. */
import type { Answer, WorldRequest } from '../file-server.js'
import { demand, demandSame, type Ledger, type Player, Refusal, readableToken, readJson } from './ledger.js'
import { skinPicture } from './skin-picture.js'
import { userHash } from './xbox.js'

const SERVICES = 'https://api.minecraftservices.com'
/**
 * Profiles list addresses with `http:`, whereas the route for the pictures is registered with
 * `https:`.
 */
const TEXTURES = 'http://textures.minecraft.net/texture/'

export interface GameAccounts {
  /** How long a new token for the game is valid, in seconds. */
  tokenLifetime: number
  /** A token that the player could paste. */
  tokenFor(player: Player): string
}

interface Skin {
  variant: 'CLASSIC' | 'SLIM'
  texture: string
}

export function playGameAccounts(ledger: Ledger): GameAccounts {
  // The key is the player object itself, not its id. Players without an entry get a classic skin
  // whose texture is named after their id.
  const skins = new Map<Player, Skin>()
  const accounts: GameAccounts = {
    tokenLifetime: 86_400,
    tokenFor(player) {
      // The claims count in seconds, the ledger in milliseconds. Both use the services' clock, so
      // `exp` agrees with the ledger's expiry to within a second. A changed `tokenLifetime`
      // affects later tokens only.
      const now = Math.floor(ledger.now() / 1000)
      const claims = { sub: player.id, nbf: now, exp: now + accounts.tokenLifetime, iss: 'authentication' }
      return ledger.grant('game-token', accounts.tokenLifetime, { player }, readableToken(claims))
    },
  }

  function login(identity: unknown, path: string): Answer {
    // `XBL3.0 x=123;abc` gives the hash `123` and the token `abc`. Without a match both are
    // undefined, no player is found, and the next check refuses the request.
    const [, hash, token] = /^XBL3\.0 x=(\d+);(.+)$/.exec(String(identity)) ?? []
    const player = ledger.find('xsts-token', token)?.player
    // The hash must belong to the same player as the token. A failure here is recorded as a
    // mistake.
    demand(player && hash === userHash(player), 'the identity is not known')
    if (player.trouble === 'not-approved') {
      // Has no text for the ledger, so this refusal isn't recorded as a mistake: the request was
      // right, the player has a problem.
      throw new Refusal({ status: 403, body: { path, errorMessage: 'Invalid app registration' } })
    }
    return {
      body: {
        username: 'fc60ac2e-ba03-4f67-af33-e8e3da4cdf2d',
        roles: [],
        access_token: accounts.tokenFor(player),
        token_type: 'Bearer',
        expires_in: accounts.tokenLifetime,
      },
    }
  }

  // Unknown, revoked and expired tokens all end in the same 401, which isn't recorded as a
  // mistake.
  function bearer({ headers, path }: WorldRequest): Player {
    const token = /^Bearer (\S+)$/.exec(headers.authorization ?? '')?.[1]
    const player = ledger.find('game-token', token)?.player
    if (player) return player
    const errorMessage = 'Unauthorized'
    throw new Refusal({
      status: 401,
      body: { path, error: 'UnauthorizedOperationException', errorMessage },
    })
  }

  function profile(player: Player): Answer {
    // Login doesn't look at this problem, so such a player still gets a token and fails only here.
    if (player.trouble === 'no-game') {
      return { status: 404, body: { path: '/minecraft/profile', error: 'NOT_FOUND' } }
    }
    const { variant, texture } = skins.get(player) ?? { variant: 'CLASSIC', texture: player.id }
    const skin = { id: 'cfbeb4ba-d04f-4364-9340-545365954fa3', state: 'ACTIVE', url: TEXTURES + texture }
    const cape = { id: 'cee6494a-3595-4185-9181-c978acdb2525', url: `${TEXTURES}cape`, alias: 'Migrator' }
    return {
      body: {
        id: player.id,
        name: player.name,
        skins: [{ ...skin, textureKey: texture, variant }],
        capes: [{ ...cape, state: 'INACTIVE' }],
        profileActions: {},
      },
    }
  }

  ledger.route(`${SERVICES}/authentication/login_with_xbox`, request =>
    login(readJson(request).identityToken, '/authentication/login_with_xbox'),
  )
  ledger.route(`${SERVICES}/launcher/login`, request => {
    const { platform, xtoken } = readJson(request)
    demandSame(platform, 'PC_LAUNCHER', 'the platform')
    return login(xtoken, '/launcher/login')
  })
  ledger.route(`${SERVICES}/minecraft/profile`, request => profile(bearer(request)))
  ledger.route(`${SERVICES}/minecraft/profile/skins`, request => {
    const player = bearer(request)
    const { variant, url } = readJson(request)
    // Requests name the variant in lower case; profiles give it in upper case.
    demand(variant === 'classic' || variant === 'slim', `the variant is ${variant}`)
    const address = String(url)
    demand(/^https:/.test(address), `the skin comes from ${address}`)
    // Lets a test provoke a refusal by its choice of address. The previous skin stays.
    if (address.includes('broken')) throw new Refusal({ status: 400, body: { errorMessage: 'Not a skin' } })
    const texture = address.split('/').pop() ?? ''
    skins.set(player, { variant: variant === 'slim' ? 'SLIM' : 'CLASSIC', texture })
    return profile(player)
  })
  ledger.route('https://textures.minecraft.net/texture/*', ({ path }) => ({
    headers: { 'content-type': 'image/png' },
    body: skinPicture(path.split('/').pop() ?? ''),
  }))
  return accounts
}
