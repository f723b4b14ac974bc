/**
 * What keeps the pages of other sites from changing anything in a person's name.
 *
 * Each change carries a token that only the site's own pages can read. It follows from the session alone, so it is
 * stored nowhere and holds for as long as the session.
 */
import { createHmac } from 'node:crypto'
import { sameText } from '../../lib/tokens.ts'
import { AuthorityError } from './authority-error.ts'
import { siteSession } from './session-cookie.ts'
import type { SignedIn, SiteRequest } from './site-request.ts'
import { isJsonRequest, readVersionedJson } from './versioned-json.ts'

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

/** Says who asks and reads what they ask, once it is sure that the site's own page does. */
export async function readChange(site: SiteRequest): Promise<SignedIn> {
  assertCsrf(site, siteSession(site).tokenHash)
  const body = await readVersionedJson(site.request)
  // A body can take minutes to arrive. What counts is the session as it is after that.
  return { session: siteSession(site), body }
}
