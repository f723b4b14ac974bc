/** How a sign-in becomes the session of the accounts site, and how that ends. */
import { bearerOf } from '../../http/authenticate.ts'
import { exactObject } from '../../http/bodies.ts'
import { noContent, siteJson } from '../answers.ts'
import { readVersionedJson } from '../bodies.ts'
import type { SiteHandler, SiteRequest } from '../context.ts'
import { AuthorityError } from '../errors.ts'
import { assertSameSite, csrfTokenOf, type SiteChange } from '../same-site.ts'
import { sessionCookie, siteSession } from '../session-cookie.ts'

/** Time between signing in and becoming the cookie. A token that somebody finds later is of no use here. */
const ESTABLISH_MAX_AGE_MS = 120_000

/**
 * The checks run from the outside in: the origin of the request first, then the shape of the body,
 * then the token. The accounts service comes last, so a request that fails an earlier check never
 * reaches it, and the cookie is only written once the service has accepted the token.
 */
export const establishSession: SiteHandler = async (site) => {
  assertSameSite(site)
  exactObject(await readVersionedJson(site.request), ['version'], 'unexpected members')
  const { accounts } = site
  const token = bearerOf(site.request)
  const { expiresAt } = accounts.establishSession(token, ESTABLISH_MAX_AGE_MS)
  // Both times are in milliseconds. Rounding down keeps the cookie from outlasting the session:
  // 90_500 ms left give 90 seconds. The lower bound of 0 avoids a negative lifetime.
  const secondsLeft = Math.max(0, Math.floor((expiresAt - accounts.now()) / 1000))
  console.info('authority v1: a session was established as the browser cookie')
  return noContent({ 'set-cookie': sessionCookie(token, secondsLeft) })
}

export const readSession: SiteHandler = (site) => {
  const { accountId, tokenHash } = siteSession(site)
  if (site.accounts.isDeleting(accountId)) throw new AuthorityError('account_deleting')
  const csrfToken = csrfTokenOf(site.csrfKey, tokenHash)
  return siteJson(200, { version: 1, accountId, memberships: membershipsOf(site, accountId), csrfToken })
}

/**
 * Exactly one of the two logouts runs, and an unknown scope throws before the cookie is cleared,
 * so a refused request leaves the browser signed in.
 */
export function signOut({ accounts }: SiteRequest, { session, body }: SiteChange) {
  const { scope } = exactObject(body, ['version', 'scope'], 'a scope is needed')
  if (scope === 'parent') accounts.logout(session)
  else if (scope === 'account') accounts.logoutAccount(session)
  else throw new AuthorityError('invalid_request')
  return noContent({ 'set-cookie': sessionCookie('', 0) })
}

function membershipsOf({ store, clients }: SiteRequest, accountId: string) {
  const apps = clients.has('kol') ? (['mirel', 'tavra', 'kol'] as const) : (['mirel', 'tavra'] as const)
  return Object.fromEntries(
    apps.map((app) => {
      const membership = store.appMembership(accountId, app)
      // Only these two fields are copied, so other fields of a membership stay on the server.
      return [app, membership && { generation: membership.generation, state: membership.state }]
    }),
  )
}
