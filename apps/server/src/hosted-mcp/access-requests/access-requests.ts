import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import { assertPurpose } from '@orvane-tavra/tavra-mcp/input-rules'
import type { RequestAccessInput } from '@orvane-tavra/tavra-mcp/tools'
import type { AgentAccessRequest } from '@orvane-tavra/web-core/records'
import { AgentUseError } from '../../agents/access/agent-use-error.ts'
import type { AgentCredentials } from '../../agents/access/credentials/agent-credentials.ts'
import type { AgentGrants } from '../../agents/access/grants/grant-store.ts'
import { countRecord, growsTooFast } from '../../database/daily-growth.ts'
import { immediate } from '../../database/transaction.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { assertOpaqueId, ValidationError } from '../../validate/checks.ts'
import { type AccessRequestRow, createAccessRequestRows, requestView } from './access-request-rows.ts'
import { normaliseSite } from './normalise-site.ts'

interface AccessRequestsOptions {
  store: AgentGrants
  credentials: AgentCredentials
  /** Milliseconds. */
  now: () => number
}

type Connection = Pick<AgentPrincipal, 'userId' | 'agentId' | 'agentUid' | 'credentialId'>

const MINUTE_MS = 60_000
const LIFETIME_MS = 15 * MINUTE_MS
const MAX_PER_MINUTE = 6
const MAX_PENDING = 5
/** Thousands of connections can ask. Nobody reads more than the newest, some of which may have ended. */
export const MAX_PENDING_OF_ACCOUNT = 500
const MAX_LISTED = 50

/**
 * How hosted agents ask their owner for access to a site.
 *
 * A request gives nothing by itself, and waits 15 minutes for the owner. The owner answers it with a grant of their own
 * making, which belongs to the connection that asked. Only the owner can choose the login: the server can't read for
 * which sites the saved ones are.
 */
export class AccessRequests {
  readonly #store
  readonly #credentials
  readonly #now
  readonly #rows

  constructor({ store, credentials, now }: AccessRequestsOptions) {
    this.#store = store
    this.#credentials = credentials
    this.#now = now
    this.#rows = createAccessRequestRows(store.db)
  }

  // For the agent

  /** Asks the owner. While the connection already waits for an answer about the site, that request is returned. */
  create(
    { userId, agentId, agentUid, credentialId }: Connection,
    { site: wanted, purpose }: Pick<RequestAccessInput, 'site' | 'purpose'>,
  ): { status: 'pending'; requestId: string } {
    const { site, host } = normaliseSite(wanted)
    assertPurpose(purpose)
    return immediate(this.#store.db, () => {
      const now = this.#expireOld(userId)
      const pending = this.#rows.findPending.all(userId, credentialId)
      const waiting = pending.find((request) => request.site === site)
      if (waiting) return { status: 'pending', requestId: waiting.id }

      const recent = this.#rows.countRecent.get(userId, now - MINUTE_MS, now + MINUTE_MS, credentialId)!.count
      const isFull = this.#rows.countPending.get(userId)!.count >= MAX_PENDING_OF_ACCOUNT
      const { db } = this.#store
      if (recent >= MAX_PER_MINUTE || pending.length >= MAX_PENDING || isFull || growsTooFast(db, userId, agentId)) {
        throw new OrvaneTavraMcpError(
          'RATE_LIMITED',
          'Too many access requests. Wait for the owner to answer the ones already open, then ask again.',
        )
      }
      const id = randomUUID()
      const expiresAt = now + LIFETIME_MS
      this.#rows.add.run(id, userId, agentId, agentUid, credentialId, site, host, purpose, now, expiresAt)
      countRecord(db, userId, agentId, site + host + purpose)
      return { status: 'pending', requestId: id }
    })
  }

  status(connection: Connection, requestId: string) {
    const row = this.ownedRow(connection, requestId)
    if (!row) {
      throw new OrvaneTavraMcpError(
        'ACCESS_DENIED',
        'Orvane Tavra has no such access request for this agent. Call tavra_request_access to ask again.',
      )
    }
    const { status, grant_id: grantId } = row
    return status === 'approved' ? { status, grantId: String(grantId) } : { status }
  }

  /** Returns the request, or null unless this very connection has asked it. */
  ownedRow({ userId, credentialId }: Connection, requestId: string): AccessRequestRow | null {
    this.#expireOld(userId)
    const row = this.#rows.find.get(requestId, userId)
    return row?.credential_id === credentialId ? row : null
  }

  // For a use

  /** Returns the request that led to the grant, or null when the owner gave the grant without being asked. */
  forGrant(accountId: string, grantId: string): AccessRequestRow | null {
    return this.#rows.findByGrant.get(accountId, grantId) ?? null
  }

  /** Returns the credential of the one connection that may use the grant, or null when no request led to it. */
  credentialFor(accountId: string, grantId: string): string | null {
    return this.forGrant(accountId, grantId)?.credential_id ?? null
  }

  // For the owner

  /** Returns the newest requests that wait for an answer, of connections that still work. */
  listPending(accountId: string): AgentAccessRequest[] {
    const waiting = this.#rows.listPending.all(accountId, this.#now())
    // What a connection had asked that doesn't exist any more would only be in the owner's way.
    const ofLive = waiting.filter(({ credential_id }) => this.#credentials.isLive(credential_id))
    return ofLive.slice(0, MAX_LISTED).map(requestView)
  }

  get(accountId: string, requestId: string): AgentAccessRequest {
    this.#expireOld(accountId)
    return requestView(this.#find(accountId, requestId))
  }

  /** Stores the grant with which the owner answers. It belongs to the install that asked from the start. */
  approve(accountId: string, requestId: string, grant: AccessGrant, ifRevision: number | null = null) {
    return immediate(this.#store.db, () => {
      const asked = this.#findPending(accountId, requestId)
      if (!isAnswerTo(asked, grant)) {
        throw new ValidationError('the grant must be USE-only access for the agent that asked, to one login')
      }
      const stored = this.#store.putAgentGrant(accountId, grant, ifRevision)
      const request = this.#decide(asked, 'approved', `user:${accountId}`, grant.id)
      if (!this.#credentials.bindGrant(accountId, grant.id, asked.agent_uid))
        throw new AgentUseError('grant_unavailable', 409)
      return { request, grant: stored }
    })
  }

  deny(accountId: string, requestId: string, decidedBy = `user:${accountId}`): AgentAccessRequest {
    return immediate(this.#store.db, () => this.#decide(this.#findPending(accountId, requestId), 'denied', decidedBy))
  }

  /** Returns how many requests waited. */
  denyAll(accountId: string, decidedBy = 'system:stop_all'): number {
    return this.#rows.denyAll.run(this.#now(), decidedBy, accountId).changes
  }

  /** Returns the time by which it has decided. */
  #expireOld(accountId: string): number {
    const now = this.#now()
    this.#rows.expire.run(now, accountId)
    return now
  }

  #find(accountId: string, requestId: string): AccessRequestRow {
    assertOpaqueId(requestId, 'requestId')
    const row = this.#rows.find.get(requestId, accountId)
    if (!row) throw new AgentUseError('not_found', 404)
    return row
  }

  #findPending(accountId: string, requestId: string): AccessRequestRow {
    this.#expireOld(accountId)
    const row = this.#find(accountId, requestId)
    const { status } = row
    if (status !== 'pending') throw new AgentUseError(`request_${status}`, 409, `this request is ${status}`)
    return row
  }

  #decide(
    { id, account_id }: AccessRequestRow,
    status: 'approved' | 'denied',
    decidedBy: string,
    grantId: string | null = null,
  ): AgentAccessRequest {
    this.#rows.decide.run(status, grantId, this.#now(), decidedBy, id)
    return requestView(this.#find(account_id, id))
  }
}

/** A request is about one login, and the answer can't be for another agent or give more than its use. */
function isAnswerTo({ account_id, agent_id }: AccessRequestRow, grant: AccessGrant): boolean {
  const { ownerUserId, agentId, target, operations } = grant
  const isTheirs = ownerUserId === account_id && agentId === agent_id
  return isTheirs && target.type === 'item' && operations.length === 1 && operations[0] === 'USE'
}
