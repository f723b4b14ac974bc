/** How a sign-in becomes the session of the accounts site, and how that ends. */
import { bearerOf } from '../../http/bearer.ts'
import { exactObject } from '../../http/bodies.ts'
import { ANYBODY, route } from '../../http/routes.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import type { Client } from '../clients/entries.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { assertSameSite, csrfTokenOf } from '../common/same-site.ts'
import { sessionCookie, siteSession } from '../common/session-cookie.ts'
import { noContent, siteJson } from '../common/site-answers.ts'
import { SIGNED_IN, type SignedIn, type SiteRequest, type SiteRoute } from '../common/site-request.ts'
import { readVersionedJson } from '../common/versioned-json.ts'

/** How old a sign-in may be when it becomes the cookie. A session token that somebody finds later is useless here. */
const ESTABLISH_MAX_AGE_MS = 120_000

/**
 * What the handlers need beyond the request itself. Only reading the session uses these, to list
 * the memberships.
 */
interface SessionServices {
  store: CiphertextStore
  clients: ReadonlyMap<string, Client>
}

// biome-ignore format: a table reads by its columns
export const siteSessionRoutes: readonly SiteRoute<SessionServices>[] = [
  route('POST', '/v1/session/establish',  ANYBODY,    establishSession),
  route('GET',  '/v1/session',            ANYBODY,    readSession),
  route('POST', '/v1/logout',             SIGNED_IN,  signOut),
]

/**
 * The route is open to ANYBODY, as there is no cookie yet, so this handler checks the origin and
 * reads the body itself. signOut, behind SIGNED_IN, is handed a session and a body instead.
 */
async function establishSession(site: SiteRequest) {
  assertSameSite(site)
  exactObject(await readVersionedJson(site.request), ['version'], 'unexpected members')
  const { accounts } = site
  const token = bearerOf(site.request)
  const { expiresAt } = accounts.establishSession(token, ESTABLISH_MAX_AGE_MS)
  // A session with 1_999 ms left gives a cookie of 1 second, and one that has just run out gives 0
  // and not a negative number.
  const secondsLeft = Math.max(0, Math.floor((expiresAt - accounts.now()) / 1000))
  console.info('authority v1: a session was established as the browser cookie')
  return noContent({ 'set-cookie': sessionCookie(token, secondsLeft) })
}

/**
 * An account under deletion is refused before anything about it is gathered. The CSRF token is
 * computed from the key of the site and the hash of the session token, which ties it to this one
 * session.
 */
function readSession(site: SiteRequest & SessionServices) {
  const { accountId, tokenHash } = siteSession(site)
  if (site.accounts.isDeleting(accountId)) throw new AuthorityError('account_deleting')
  const csrfToken = csrfTokenOf(site.csrfKey, tokenHash)
  return siteJson(200, { version: 1, accountId, memberships: membershipsOf(site, accountId), csrfToken })
}

function signOut({ accounts, session, body }: SiteRequest & SignedIn) {
  const { scope } = exactObject(body, ['version', 'scope'], 'a scope is needed')
  if (scope === 'parent') accounts.logout(session)
  else if (scope === 'account') accounts.logoutAccount(session)
  else throw new AuthorityError('invalid_request')
  // A lifetime of 0 makes the browser drop its cookie at once. This is reached only after one of
  // the two logouts has returned.
  return noContent({ 'set-cookie': sessionCookie('', 0) })
}

function membershipsOf({ store, clients }: SessionServices, accountId: string) {
  // 'kol' is listed only where a client of that name is registered; the other two are always
  // listed.
  const apps = clients.has('kol') ? (['mirel', 'tavra', 'kol'] as const) : (['mirel', 'tavra'] as const)
  return Object.fromEntries(
    apps.map((app) => {
      const membership = store.appMembership(accountId, app)
      // Where there is no membership, the empty result is passed on under the name of the app, so
      // the app is not left out of the object.
      return [app, membership && { generation: membership.generation, state: membership.state }]
    }),
  )
}
