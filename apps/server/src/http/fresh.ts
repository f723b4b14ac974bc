import { AuthError } from './auth-error.ts'

/** Refuses unless the person has just signed in. */
export function requireFresh(session: { fresh: boolean } | null, message = 'sign in again to change this') {
  if (!session?.fresh) throw new AuthError(message, 401, 'reauth_required')
}
