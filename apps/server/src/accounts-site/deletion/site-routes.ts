/** The same on the accounts site, for somebody whom its cookie names. */
import { sha256Hex } from '../../lib/tokens.ts'
import { UUID } from '../../validate/checks.ts'
import { siteJson } from '../answers.ts'
import { readVersionedJson } from '../bodies.ts'
import type { SiteHandler, SiteRequest } from '../context.ts'
import { AuthorityError } from '../errors.ts'
import { assertCsrf, type SiteChange } from '../same-site.ts'
import { cookieOf, findSiteSession, siteSession } from '../session-cookie.ts'
import type { DeletionConfig } from './assemble-deletion.ts'
import { capabilityOf } from './routes.ts'
import { DELETION_TARGETS } from './targets.ts'

const COMMIT = 'POST /v1/deletions'
const STATUS = new RegExp(`^GET /v1/deletions/(${UUID})$`)

/** The route for a request like this, if it is one of these and deletions reach across applications. */
export function findDeletionRoute({ deletion }: SiteRequest, asked: string): SiteHandler | undefined {
  if (!deletion) return undefined
  if (asked === COMMIT) return (site) => commit(site, deletion)
  const operationId = STATUS.exec(asked)?.[1]
  return operationId ? (site) => readStatus(site, deletion, operationId) : undefined
}

export function startSiteDeletionProof({ accounts, deletion, address }: SiteRequest, { session, body }: SiteChange) {
  if (!deletion) throw new AuthorityError('not_found')
  return siteJson(200, accounts.deletionIntentStart(session, body, DELETION_TARGETS, address))
}

export function finishSiteDeletionProof({ accounts, deletion }: SiteRequest, { session, body }: SiteChange) {
  if (!deletion) throw new AuthorityError('not_found')
  return siteJson(200, accounts.deletionIntentFinish(session, body, deletion.sign))
}

/** The session may be over: a commit ends it, and is repeated when its answer has got lost. */
async function commit(site: SiteRequest, { coordinator }: DeletionConfig) {
  const token = cookieOf(site.request)
  if (token === undefined) throw new AuthorityError('unauthorised')
  const sessionTokenHash = sha256Hex(token)
  assertCsrf(site, sessionTokenHash)
  const body = await readVersionedJson(site.request)
  const accountId = findSiteSession(site)?.accountId ?? null
  return siteJson(202, coordinator.commit({ accountId, sessionTokenHash }, body))
}

function readStatus(site: SiteRequest, { coordinator }: DeletionConfig, operationId: string) {
  const statusToken = capabilityOf(site.request)
  const reader = statusToken === undefined ? { accountId: siteSession(site).accountId } : { statusToken }
  return siteJson(200, coordinator.status(operationId, reader))
}
