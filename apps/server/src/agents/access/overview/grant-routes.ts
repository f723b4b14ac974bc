/**
 * The routes of grants. The owner writes and revokes them, and an agent reads its own.
 *
 * Everybody reads a grant with what it is worth at that moment. These labels come back with a grant that a client writes,
 * and are dropped.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { AgentGrantView } from '@orvane-tavra/web-core/records'
import { type Answer, json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../../../http/api-request.ts'
import { type Principal, USER_AND_OWN_AGENT, USER_ONLY } from '../../../http/callers.ts'
import { inTurns } from '../../../http/in-turns.ts'
import { largeJson } from '../../../http/json-in-pieces.ts'
import { route } from '../../../http/routes.ts'
import { writeRequest } from '../../../http/write-request.ts'
import { NotFoundError } from '../../../lib/refusals.ts'
import type { Steps } from '../../../lib/steps.ts'
import { assertAgentGrantRecord } from '../../../validate/agent-records/grant-record.ts'
import type { AgentCredentials } from '../credentials/agent-credentials.ts'
import { optsInToApprovalContract } from '../decision/approval-contract.ts'
import type { PassportRules } from '../decision/decision-lookups.ts'
import { ownRecords } from '../own-records.ts'
import type { ApprovalPosture } from '../posture/agent-shield-approval.ts'
import { type AccessContext, type AccessSources, contextOfGrant, readAccessContext } from './access-context.ts'
import { describeAccessInSteps } from './access-rows.ts'
import { grantViews, withoutLabels } from './grant-view.ts'

interface GrantServices {
  store: AccessSources['store']
  /** Null with the development token: then only people call, and no grant belongs to an install. */
  agentCredentials: AgentCredentials | null
  passports: PassportRules | null
  posture: ApprovalPosture
  now: () => number
}

type GrantRequest = CallerRequest & GrantServices

// biome-ignore format: a table reads by its columns
export const grantRoutes: readonly ApiRoute<GrantServices>[] = [
  route('GET',  '/api/agent/grants',                   USER_AND_OWN_AGENT, listGrants),
  route('GET',  '/api/agent/grants/:id',               USER_AND_OWN_AGENT, readGrant),
  route('PUT',  '/api/agent/grants/:id',               USER_ONLY,          putGrant),
  route('POST', '/api/agent/grants/:id/revoke',        USER_ONLY,          revokeGrant),
  route('GET',  '/api/agent/v1/passports/:id/access',  USER_ONLY,          readInstallAccess),
]

function listGrants(asked: GrantRequest) {
  return inTurns(asked.request, answerGrants(asked))
}

function* answerGrants(asked: GrantRequest): Steps<Answer> {
  const { principal, agentCredentials } = asked
  const agentId = principal.kind === 'agent' ? principal.agentId : undefined
  const context = yield* readAccessContext(sourcesOf(asked), principal.userId, { agentId })
  const grants = ownRecords(principal, context.grants, context.grantBoundTo)
  const views = yield* viewAll(asked, context, grants)
  // Agents never learn which other installs there are.
  const bindings = principal.kind === 'user' && agentCredentials ? Object.fromEntries(context.bindings) : undefined
  return yield* largeJson(200, { bindings, records: grants.map((grant) => views.get(grant)) })
}

/** Takes the grants of one install after the other, so that what they share is worked out once. */
function* viewAll(
  asked: GrantRequest,
  context: AccessContext,
  grants: readonly AccessGrant[],
): Steps<Map<AccessGrant, AgentGrantView>> {
  const viewOf = viewsOf(asked, context)
  const views = new Map<AccessGrant, AgentGrantView>()
  const holderOf = ({ id, agentId }: AccessGrant) => context.grantBoundTo(id) ?? agentId
  for (const ofHolder of Map.groupBy(grants, holderOf).values()) {
    for (const grant of ofHolder) {
      views.set(grant, yield* viewOf(grant))
      yield
    }
  }
  return views
}

function readGrant(asked: GrantRequest, grantId: string) {
  const { principal, store, agentCredentials, request } = asked
  const grant = store.getAgentGrant(principal.userId, grantId)
  // Another agent's grant looks like one that doesn't exist.
  if (!grant || !isShownTo(principal, grant, agentCredentials)) throw new NotFoundError()
  return inTurns(request, answerGrant(asked, grant))
}

function* answerGrant(asked: GrantRequest, grant: AccessGrant): Steps<Answer> {
  const sources = sourcesOf(asked)
  const { target, ownerUserId, agentId } = grant
  // Agents read a grant before each use. One for an item is decided by itself, without the other grants of its agent.
  const isAlone = target.type === 'item'
  const context = isAlone ? contextOfGrant(sources, grant) : yield* readAccessContext(sources, ownerUserId, { agentId })
  return json(200, { record: yield* viewsOf(asked, context)(grant) })
}

/** An agent that reads a grant under its name keeps it: no other install of that name sees it from then on. */
function isShownTo(principal: Principal, grant: AccessGrant, agentCredentials: AgentCredentials | null): boolean {
  if (principal.kind !== 'agent') return principal.kind === 'user'
  const { userId, agentId, agentUid } = principal
  return grant.agentId === agentId && agentCredentials?.bindGrant(userId, grant.id, agentUid) === true
}

async function putGrant(asked: GrantRequest, grantId: string) {
  const { principal, store, posture } = asked
  const { record, ifRevision } = writeRequest(await readCallerJson(asked))
  const grant = withoutLabels(record)
  assertAgentGrantRecord(grant, principal.userId, grantId, store.getAgentGrant(principal.userId, grantId), posture)
  return json(200, store.putAgentGrant(principal.userId, grant, ifRevision))
}

function revokeGrant({ principal, store }: GrantRequest, grantId: string) {
  return json(200, store.revokeAgentGrant(principal.userId, grantId))
}

function readInstallAccess(asked: GrantRequest, agentUid: string) {
  return inTurns(asked.request, answerInstallAccess(asked, agentUid))
}

function* answerInstallAccess(asked: GrantRequest, agentUid: string): Steps<Answer> {
  const accountId = asked.principal.userId
  const sources = sourcesOf(asked)
  const { agentId = '' } = asked.agentCredentials?.install(accountId, agentUid) ?? {}
  const context = yield* readAccessContext(sources, accountId, { agentId })
  const records = yield* describeAccessInSteps(sources, { accountId, agentUid, context })
  return yield* largeJson(200, { version: 1, records })
}

function viewsOf(asked: GrantRequest, context: AccessContext) {
  const { principal, request } = asked
  return grantViews(sourcesOf(asked), context, { principal, knowsApprovals: optsInToApprovalContract(request) })
}

function sourcesOf({ store, agentCredentials, passports, posture, now }: GrantServices): AccessSources {
  return { store, credentials: agentCredentials, passports, now, ...posture }
}
