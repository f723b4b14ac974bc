/*
 * Turns the headers of a request into a user principal, or throws. With accounts, the bearer leads
 * to a session, and the session says who the user is; otherwise the bearer must equal the
 * configured token, and the user header names the user. No state is kept between calls, so
 * `readCallerJson` can ask again after a slow body.
 */
import type { IncomingMessage } from 'node:http'
import { AuthError } from '../accounts/errors.ts'
import { hasReservedPrefix, MACHINE_TOKEN_PREFIX } from '../accounts/sessions/bearer-prefixes.ts'
import { sameText } from '../lib/tokens.ts'
import type { AuthConfig } from '../settings/auth.ts'
import { assertOpaqueId } from '../validate/checks.ts'
import type { Principal } from './callers.ts'

/** Says who is calling, or refuses. */
export function authenticate(request: IncomingMessage, auth: AuthConfig): Principal {
  const userId = request.headers['x-orvane-tavra-user']
  if (auth.mode === 'accounts') {
    const bearer = bearerOf(request)
    // Agents and machines: never tried as a session.
    if (hasReservedPrefix(bearer)) throw new AuthError()
    const session = auth.accounts.authenticate(bearer)
    // The header may be missing here, but it can't name anybody except the session's own account.
    if (userId !== undefined && userId !== session.accountId) throw new AuthError()
    return { kind: 'user', userId: session.accountId, session }
  }
  if (!sameText(request.headers.authorization ?? '', `Bearer ${auth.token}`)) throw new AuthError()
  assertOpaqueId(userId, 'x-orvane-tavra-user')
  return { kind: 'user', userId, session: null }
}

/** The token that the request carries; none reads as the empty text. */
export function bearerOf(request: IncomingMessage): string {
  const { authorization = '' } = request.headers
  // The match is exact: `bearer x` in small letters reads as no token.
  return authorization.startsWith('Bearer ') ? authorization.slice('Bearer '.length) : ''
}

export function hasMachineToken(request: IncomingMessage): boolean {
  return bearerOf(request).startsWith(MACHINE_TOKEN_PREFIX)
}
