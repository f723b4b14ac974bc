/**
 * The session of the accounts site.
 *
 * The cookie holds the token of an ordinary account session, so whatever ends that session ends this one too.
 */

import type { IncomingMessage } from 'node:http'
import { AuthError } from '../../http/auth-error.ts'
import type { AccountSession } from '../../http/callers.ts'
import type { SiteRequest } from './site-request.ts'

export const SESSION_COOKIE = '__Host-orvane_account'

/** The value of the `Set-Cookie` header. An empty token with a maximum age of 0 removes the cookie. */
export function sessionCookie(token: string, maxAgeSeconds: number): string {
  return `${SESSION_COOKIE}=${token}; Path=/; Secure; HttpOnly; SameSite=Lax; Max-Age=${maxAgeSeconds}`
}

export function cookieOf({ headers }: IncomingMessage): string | undefined {
  for (const part of (headers.cookie ?? '').split(';')) {
    const separator = part.indexOf('=')
    if (separator > 0 && part.slice(0, separator).trim() === SESSION_COOKIE) return part.slice(separator + 1).trim()
  }
  return undefined
}

type Asked = Pick<SiteRequest, 'accounts' | 'request'>

/** Returns the session of the person who asks. Throws when they aren't signed in. */
export function siteSession({ accounts, request }: Asked): AccountSession {
  return accounts.authenticate(cookieOf(request))
}

/** Returns the session of the person who asks, or undefined when they aren't signed in. */
export function findSiteSession(site: Asked): AccountSession | undefined {
  try {
    return siteSession(site)
  } catch (error) {
    if (error instanceof AuthError) return undefined
    throw error
  }
}
