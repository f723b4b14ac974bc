import { AuthError } from '../../http/auth-error.ts'

/** Refuses what only somebody who has just signed in may do. */
export function requireFresh(session: { fresh: boolean } | null, message = 'sign in again to change this') {
  if (!session?.fresh) throw new AuthError(message, 401, 'reauth_required')
}
