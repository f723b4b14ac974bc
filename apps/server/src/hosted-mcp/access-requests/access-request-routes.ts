/**
 * The routes by which the owner answers the access requests of hosted agents.
 *
 * While no agent can connect through the hosted endpoint, the list is empty, since the web vault keeps reading it. The
 * other paths don't exist then.
 */

import { withoutLabels } from '../../agents/access/overview/grant-view.ts'
import type { ApprovalPosture } from '../../agents/access/posture/agent-shield-approval.ts'
import type { AgentStore } from '../../agents/uses/agent-store.ts'
import { json } from '../../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../../http/api-request.ts'
import { USER_ONLY } from '../../http/callers.ts'
import { route } from '../../http/routes.ts'
import { writeRequest } from '../../http/write-request.ts'
import { NotFoundError } from '../../lib/refusals.ts'
import { assertAgentGrantRecord } from '../../validate/agent-records/grant-record.ts'
import { assertOpaqueId, isPlainObject } from '../../validate/checks.ts'
import type { AccessRequests } from './access-requests.ts'

interface AccessRequestServices {
  /** Null while the hosted endpoint is off. */
  remoteMcp: { accessRequests: AccessRequests } | null
  store: AgentStore
  posture: ApprovalPosture
}

type OwnerRequest = CallerRequest & AccessRequestServices

// biome-ignore format: a table reads by its columns
export const accessRequestRoutes: readonly ApiRoute<AccessRequestServices>[] = [
  route('GET',  '/api/agent/v1/access-requests',             USER_ONLY, listRequests),
  route('GET',  '/api/agent/v1/access-requests/:id',         USER_ONLY, readRequest),
  route('POST', '/api/agent/v1/access-requests/:id/approve', USER_ONLY, approveRequest),
  route('POST', '/api/agent/v1/access-requests/:id/deny',    USER_ONLY, denyRequest),
]

function listRequests({ principal, remoteMcp }: OwnerRequest) {
  return json(200, { version: 1, records: remoteMcp?.accessRequests.listPending(principal.userId) ?? [] })
}

function readRequest(asked: OwnerRequest, requestId: string) {
  return json(200, { version: 1, record: requestsOf(asked).get(asked.principal.userId, requestId) })
}

/** The owner's client makes the grant in the form in which it also gives access unasked. */
async function approveRequest(asked: OwnerRequest, requestId: string) {
  const accessRequests = requestsOf(asked)
  const { principal, store, posture } = asked
  const { userId } = principal
  const { record, ifRevision } = writeRequest(await readCallerJson(asked))
  const grant = withoutLabels(record)
  const grantId = isPlainObject(grant) ? grant.id : undefined
  assertOpaqueId(grantId, 'grant id')
  assertAgentGrantRecord(grant, userId, grantId, store.getAgentGrant(userId, grantId), posture)
  return json(200, { version: 1, ...accessRequests.approve(userId, requestId, grant, ifRevision) })
}

function denyRequest(asked: OwnerRequest, requestId: string) {
  return json(200, { version: 1, record: requestsOf(asked).deny(asked.principal.userId, requestId) })
}

function requestsOf({ remoteMcp }: AccessRequestServices): AccessRequests {
  if (!remoteMcp) throw new NotFoundError()
  return remoteMcp.accessRequests
}
