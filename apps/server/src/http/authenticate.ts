import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { AuthError } from '../accounts/errors.ts'
import type { AuthConfig } from '../settings/auth.ts'
import { assertOpaqueId } from '../validate/checks.ts'
import type { Principal } from './callers.ts'

const MACHINE_TOKEN_PREFIX = 'ot_tok_'

/** Says who is calling, or refuses. */
export function authenticate(request: IncomingMessage, auth: AuthConfig): Principal {
  if (!sameText(request.headers.authorization ?? '', `Bearer ${auth.token}`)) throw new AuthError()
  const userId = request.headers['x-orvane-tavra-user']
  assertOpaqueId(userId, 'x-orvane-tavra-user')
  return { kind: 'user', userId, session: null }
}

/** The token that the request carries; none reads as the empty text. */
export function bearerOf(request: IncomingMessage): string {
  const { authorization = '' } = request.headers
  return authorization.startsWith('Bearer ') ? authorization.slice('Bearer '.length) : ''
}

export function hasMachineToken(request: IncomingMessage): boolean {
  return bearerOf(request).startsWith(MACHINE_TOKEN_PREFIX)
}

/** Takes the same time wherever two texts of one length differ. */
function sameText(given: string, expected: string): boolean {
  const [givenBytes, expectedBytes] = [Buffer.from(given), Buffer.from(expected)]
  return givenBytes.length === expectedBytes.length && timingSafeEqual(givenBytes, expectedBytes)
}
