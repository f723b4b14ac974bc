/** The accounts site's routes for deletion across applications. The site's cookie says who asks. */
import { DELETION_TARGETS } from '../../accounts/deletion/deletion-targets.ts'
import { ANYBODY, route } from '../../http/routes.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { assertCsrf } from '../common/same-site.ts'
import { cookieOf, findSiteSession, siteSession } from '../common/session-cookie.ts'
import { siteJson } from '../common/site-answers.ts'
import { SIGNED_IN, type SignedIn, type SiteRequest, type SiteRoute } from '../common/site-request.ts'
import { readVersionedJson } from '../common/versioned-json.ts'
import type { DeletionConfig } from './assemble-deletion.ts'
import { statusTokenOf } from './deletion-routes.ts'

interface DeletionServices {
  deletion: DeletionConfig
}

/**
 * What the handlers here receive: the site's request together with the deletion services that the
 * route table requires.
 */
type DeletionRequest = SiteRequest & DeletionServices

// biome-ignore format: a table reads by its columns
export const siteDeletionRoutes: readonly SiteRoute<DeletionServices>[] = [
  route('POST', '/v1/deletion-intents/start',   SIGNED_IN,  startProof),
  route('POST', '/v1/deletion-intents/finish',  SIGNED_IN,  finishProof),
  route('POST', '/v1/deletions',                ANYBODY,    commit),
  route('GET',  '/v1/deletions/:uuid',          ANYBODY,    readStatus),
]

/**
 * The session and the body come in as arguments, because the route is SIGNED_IN. The handlers
 * under ANYBODY have to find both for themselves.
 */
function startProof({ accounts, address, session, body }: DeletionRequest & SignedIn) {
  return siteJson(200, accounts.deletionIntentStart(session, body, DELETION_TARGETS, address))
}

/**
 * The signer is passed in, so the account service can issue the signed intent without holding the
 * key itself.
 */
function finishProof({ accounts, deletion, session, body }: DeletionRequest & SignedIn) {
  return siteJson(200, accounts.deletionIntentFinish(session, body, deletion.sign))
}

/** The session may have ended: a commit ends it, and the client repeats the commit if the answer got lost. */
async function commit(site: DeletionRequest) {
  const token = cookieOf(site.request)
  // The route lets anybody in, so this is where a request without the cookie is stopped. The
  // cookie's session need not be live.
  if (token === undefined) throw new AuthorityError('unauthorised')
  const sessionTokenHash = sha256Hex(token)
  // The check is tied to the digest of the cookie's token and not to a session, so it works for a
  // repeated commit too. It comes before the body is read.
  assertCsrf(site, sessionTokenHash)
  const body = await readVersionedJson(site.request)
  // Looked up after the body has arrived, so it reflects the session at that moment. Without a
  // session the account is null, and the commit goes on with the token's digest alone.
  const accountId = findSiteSession(site)?.accountId ?? null
  return siteJson(202, site.deletion.coordinator.commit({ accountId, sessionTokenHash }, body))
}

function readStatus(site: DeletionRequest, operationId = '') {
  const statusToken = statusTokenOf(site.request)
  // With a status token the cookie is not consulted. Without one the reader has to be somebody
  // signed in, named by the account of their session.
  const reader = statusToken === undefined ? { accountId: siteSession(site).accountId } : { statusToken }
  return siteJson(200, site.deletion.coordinator.status(operationId, reader))
}
