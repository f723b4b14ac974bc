import type { IncomingMessage } from 'node:http'
import { AuthError } from '../http/auth-error.ts'
import { bearerOf, hasReservedPrefix } from '../http/bearer.ts'
import type { Principal } from '../http/callers.ts'
import { sameText } from '../lib/tokens.ts'
import { assertOpaqueId } from '../validate/checks.ts'
import type { AuthConfig } from './auth-config.ts'

/** Returns who is calling, or throws when the request has no valid proof. */
export function authenticate(request: IncomingMessage, auth: AuthConfig): Principal {
  const userId = request.headers['x-orvane-tavra-user']
  if (auth.mode === 'accounts') {
    const bearer = bearerOf(request)
    // The tokens of agents and machines are never tried as a session.
    if (hasReservedPrefix(bearer)) throw new AuthError()
    const session = auth.accounts.authenticate(bearer)
    if (userId !== undefined && userId !== session.accountId) throw new AuthError()
    return { kind: 'user', userId: session.accountId, session }
  }
  if (!sameText(request.headers.authorization ?? '', `Bearer ${auth.token}`)) throw new AuthError()
  assertOpaqueId(userId, 'x-orvane-tavra-user')
  return { kind: 'user', userId, session: null }
}
