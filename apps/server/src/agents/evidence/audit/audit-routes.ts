/** The routes of the audit log. Older clients also write to it, under a person's session. */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../database/open-database.ts'
import { type Answer, json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../../../http/api-request.ts'
import { type AgentPrincipal, LEGACY_USER, USER_AND_OWN_AGENT } from '../../../http/callers.ts'
import { inTurns } from '../../../http/in-turns.ts'
import { route } from '../../../http/routes.ts'
import type { Steps } from '../../../lib/steps.ts'
import { AUDIT_STATUSES, assertVaultAuditEvent } from '../../../validate/agent-records/audit-event.ts'
import { assertOneOf, assertOpaqueId, isPlainObject, ValidationError } from '../../../validate/checks.ts'
import { AGENT_CHANNELS, type AgentCredentials } from '../../access/credentials/agent-credentials.ts'
import { assertMayStoreMore, OWNER } from '../../access/growth-refusal.ts'
import { type AgentAudit, type AuditFilter, DEFAULT_LIMIT, MAX_LIMIT } from './audit-log.ts'

interface AuditServices {
  store: AgentAudit & { readonly db: Database }
  /** Null with the development token: then only people call. */
  agentCredentials: AgentCredentials | null
}

type AuditRequest = CallerRequest & AuditServices

const CHANNELS: readonly VaultAuditEvent['channel'][] = [...AGENT_CHANNELS, 'machine']
/** A date, which stands for its beginning in UTC, or a time with its zone. */
const ISO_DATE = /^\d{4}-\d\d-\d\d(?:T\d\d:\d\d:\d\d(?:\.\d{1,3})?(?:Z|[+-]\d\d:\d\d))?$/

export const auditRoutes: readonly ApiRoute<AuditServices>[] = [
  route('GET', '/api/agent/audit', USER_AND_OWN_AGENT, listEvents),
  route('POST', '/api/agent/audit', LEGACY_USER, appendEvent),
]

function listEvents(asked: AuditRequest) {
  return inTurns(asked.request, answerEvents(asked))
}

function* answerEvents({ principal, query, store, agentCredentials }: AuditRequest): Steps<Answer> {
  const { userId } = principal
  const filter = auditFilter(query)
  if (principal.kind !== 'agent') return json(200, { records: yield* store.readAgentAudit(userId, filter) })

  const { agentId } = principal
  if (filter.agent && filter.agent !== agentId) return json(200, { records: [] })
  // Among the newest events of all agents, gaps would tell the agent how much the others do.
  const isOwn = isOwnEvent(principal, (grantId) => agentCredentials?.grantBoundTo(userId, grantId) ?? null)
  const events = yield* store.readAgentAudit(userId, { ...filter, agent: agentId, isOwn })
  return json(200, { records: events.map(withoutReason) })
}

/**
 * Whether the install itself has caused the event. Where the event names no install, that of the grant counts. An agent's
 * refused try counts as its own whatever grant it named: otherwise the agent would learn which grants there are.
 */
function isOwnEvent({ agentUid: own }: AgentPrincipal, grantBoundTo: (grantId: string) => string | null) {
  return ({ agentUid, grantId }: VaultAuditEvent) => (agentUid ?? grantBoundTo(grantId) ?? own) === own
}

/** Why a use was refused depends on what else the owner has, so all refusals look alike to the agent. */
function withoutReason(event: VaultAuditEvent): VaultAuditEvent {
  if (event.status !== 'denied') return event
  const { category, ...seen } = event
  return { ...seen, detail: 'use_refused' }
}

async function appendEvent(asked: AuditRequest) {
  const { principal, store } = asked
  const body = await readCallerJson(asked)
  const record = isPlainObject(body) ? body.record : undefined
  assertVaultAuditEvent(record, principal.userId)
  assertMayStoreMore(store.db, principal.userId, OWNER, { isUnderWay: true })
  return json(200, store.appendAgentAudit(principal.userId, record, OWNER))
}

function auditFilter(query: URLSearchParams): AuditFilter {
  const { agent, agentUid, channel, result, from, to, limit = DEFAULT_LIMIT } = Object.fromEntries(query)
  if (agent !== undefined) assertOpaqueId(agent, 'agent')
  if (agentUid !== undefined) assertOpaqueId(agentUid, 'agentUid')
  if (channel !== undefined) assertOneOf<unknown>(channel, CHANNELS, 'invalid audit channel')
  if (result !== undefined) assertOneOf<unknown>(result, AUDIT_STATUSES, 'invalid audit result')
  if (from !== undefined) assertIsoDate(from, 'from')
  if (to !== undefined) assertIsoDate(to, 'to')
  if (from && to && Date.parse(from) > Date.parse(to)) throw new ValidationError('audit from must not be after to')
  const count = Number(limit)
  if (!Number.isInteger(count) || count < 1 || count > MAX_LIMIT) {
    throw new ValidationError(`audit limit must be between 1 and ${MAX_LIMIT}`)
  }
  return { agent, agentUid, channel, result, from, to, limit: count }
}

function assertIsoDate(value: string, name: string) {
  if (!ISO_DATE.test(value) || Number.isNaN(Date.parse(value))) throw new ValidationError(`${name} must be an ISO date`)
}
