/**
 * What keeps the pages of other sites from changing anything in a person's name.
 *
 * Each change carries a token that only the site's own pages can read. The server computes it from the session, so the
 * token is stored nowhere and is valid as long as the session.
 */
import { createHmac } from 'node:crypto'
import { isJsonRequest } from '../../http/bodies.ts'
import { sameText } from '../../lib/tokens.ts'
import { AuthorityError } from './authority-error.ts'
import { siteSession } from './session-cookie.ts'
import type { SignedIn, SiteRequest } from './site-request.ts'
import { readVersionedJson } from './versioned-json.ts'

export function csrfTokenOf(csrfKey: Uint8Array, sessionTokenHash: string): string {
  return createHmac('sha256', csrfKey).update(`csrf:v1:${sessionTokenHash}`).digest('base64url')
}

export function assertSameSite({ request, origin }: SiteRequest) {
  const { headers } = request
  const isOwn = headers.origin === origin && headers['sec-fetch-site'] !== 'cross-site'
  if (!isOwn || !isJsonRequest(request)) throw new AuthorityError('csrf_failed')
}

export function assertCsrf(site: SiteRequest, sessionTokenHash: string) {
  assertSameSite(site)
  const given = String(site.request.headers['x-csrf-token'] ?? '')
  if (!sameText(given, csrfTokenOf(site.csrfKey, sessionTokenHash))) throw new AuthorityError('csrf_failed')
}

/** Returns the session and the body of a change. Refuses a request that the site's own page didn't send. */
export async function readChange(site: SiteRequest): Promise<SignedIn> {
  assertCsrf(site, siteSession(site).tokenHash)
  const body = await readVersionedJson(site.request)
  // A body can take minutes to arrive, and the session may have ended meanwhile.
  return { session: siteSession(site), body }
}
