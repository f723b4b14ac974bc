/*
 * Answers the tool calls that one connection makes within one request, for the principal and call
 * given to the constructor. A method that takes a grant id from the agent checks it with #owns
 * first or leaves the check to the part it calls, and access requests and uses are passed on with
 * the principal. Grants, audit events and receipts go back to the agent only in the form that the
 * safe functions of agent-view give them. The one state that is written here is stepUp.pending on
 * the call, which useCredential sets when the owner has to decide.
 */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import { hostedRefusal } from '@orvane-tavra/tavra-mcp/hosted-refusals'
import {
  type AccessRequestStatusInput,
  type DelegateInput,
  type DelegateResult,
  type ListAccessInput,
  type RecentActivityInput,
  type RequestAccessInput,
  type RevokeAccessInput,
  type ToolService,
  type UseCredentialInput,
  type UseCredentialResult,
  waitsForOwner,
} from '@orvane-tavra/tavra-mcp/tools'
import { ChildGrantError } from '../../agents/access/lineage/child-grants.ts'
import type { AccessSources } from '../../agents/access/overview/access-context.ts'
import { readOwnReceipts } from '../../agents/evidence/receipts/agent-receipts.ts'
import type { AgentStore } from '../../agents/uses/agent-store.ts'
import type { GrantDelegation } from '../../agents/uses/delegation/grant-delegation.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { inTurns } from '../../http/in-turns.ts'
import { remember } from '../../lib/remember.ts'
import type { AccessRequests } from '../access-requests/access-requests.ts'
import type { HostedCall } from '../endpoint/mcp-endpoint.ts'
import type { HostedUses } from '../uses/hosted-uses.ts'
import { safeAuditEvent, safeGrant, safeReceipt } from './agent-view.ts'
import { type CloudRoutes, cloudTicketStatus } from './cloud-tickets.ts'
import { listConnectionGrants } from './connection-grants.ts'

export interface ToolParts {
  sources: AccessSources & { store: AgentStore }
  accessRequests: AccessRequests
  delegation: GrantDelegation
  uses: HostedUses
  /** Whether a grant of the agent's name is the connection's own. */
  ownsGrant: (principal: AgentPrincipal, grantId: string) => boolean
  /** Null where agents can't come through the relay. Then they have no tool that asks about it. */
  cloudRoutes: CloudRoutes | null
}

/**
 * What answers the tool calls of one request to the hosted endpoint.
 *
 * A connection has what its agent's install has, except for grants that the owner gave to another connection of the same
 * install. It can ask for access, and give its own access up or hand it on, but never widen it.
 */
export class RemoteMcpService implements ToolService {
  readonly cloudTicketStatus?: ToolService['cloudTicketStatus']
  readonly #parts
  readonly #principal
  readonly #call

  constructor(parts: ToolParts, principal: AgentPrincipal, call: HostedCall) {
    this.#parts = parts
    this.#principal = principal
    this.#call = call
    const { cloudRoutes, sources } = parts
    if (cloudRoutes) {
      // The account comes from the principal, so the route's id is all that the agent can choose.
      this.cloudTicketStatus = ({ routeId }) => cloudTicketStatus(cloudRoutes, sources, principal.userId, routeId)
    }
  }

  /** The agent learns neither the owner's name nor their address. */
  profile() {
    return { id: this.#principal.userId, name: 'Orvane Tavra account' }
  }

  async listAccess({ includeInactive = false }: ListAccessInput) {
    // The listing goes by the agent, whose grants may belong to several connections, so isOwn has
    // to tell this connection's grants from the rest.
    const asked = { withRevoked: includeInactive, isOwn: (grantId: string) => this.#owns(grantId) }
    const listing = listConnectionGrants(this.#parts.sources, this.#principal, asked)
    return { grants: await inTurns(this.#call.request, listing) }
  }

  requestAccess({ site, purpose }: RequestAccessInput) {
    return this.#parts.accessRequests.create(this.#principal, { site, purpose })
  }

  accessRequestStatus({ requestId }: AccessRequestStatusInput) {
    return this.#parts.accessRequests.status(this.#principal, requestId)
  }

  delegate(input: DelegateInput): DelegateResult {
    // The parent's id comes from the agent, so ownership is settled before anything is delegated.
    if (!this.#owns(input.parentGrantId)) {
      throw hostedRefusal('ACCESS_DENIED', 'That grant does not belong to this connection.')
    }
    try {
      // The version stands after the spread, so it is 1 whatever the input holds.
      const { grant, receipt } = this.#parts.delegation.delegate(this.#principal, { ...input, version: 1 })
      return {
        status: 'delegated',
        grant: safeGrant(grant),
        receiptId: receipt.id,
        parentGrantId: input.parentGrantId,
        taskRunId: input.runId,
        depth: Number(grant.delegationDepth),
      }
    } catch (error) {
      // Missing consent is an ordinary answer for the agent. Other errors, also those of
      // ChildGrantError with another code, go on to the caller.
      if (error instanceof ChildGrantError && error.code === 'consent_required') return { status: 'consent_required' }
      throw error
    }
  }

  async useCredential(input: UseCredentialInput): Promise<UseCredentialResult> {
    const answer = await this.#use(input)
    // Only a use that waits for the owner is noted on the call. One that waits for the browser has
    // the same status but isn't noted, and in both cases the agent gets the answer unchanged.
    if (waitsForOwner(answer)) this.#call.stepUp.pending = answer
    return answer
  }

  async #use(input: UseCredentialInput): Promise<UseCredentialResult> {
    const { uses } = this.#parts
    const principal = this.#principal
    try {
      // A handle takes precedence over a grant or site in the same input. The await matters in
      // both returns: without it a rejected promise would leave the try block, and errorFor would
      // never see the error.
      if (input.operationHandle !== undefined) return await uses.resume(principal, input.operationHandle)
      return await uses.start(principal, uses.resolveStart(principal, input))
    } catch (error) {
      throw uses.errorFor(principal, input, error)
    }
  }

  async recentActivity({ limit = 20 }: RecentActivityInput) {
    const { store } = this.#parts.sources
    const { userId, agentId } = this.#principal
    const { request } = this.#call
    const ownsGrant = remember((grantId: string) => this.#owns(grantId))
    const isOwn = ({ grantId }: VaultAuditEvent) => ownsGrant(grantId)
    const events = await inTurns(request, store.readAgentAudit(userId, { agent: agentId, limit, isOwn }))
    // The limit holds for each list by itself, so the default of 20 allows 20 events and 20
    // receipts.
    const receipts = await inTurns(request, readOwnReceipts(store.db, userId, { agentId, limit, ownsGrant }))
    // An entry for which the safe function returns null or undefined is dropped, so a list can be
    // shorter than the limit.
    return {
      auditEvents: events.flatMap((event) => safeAuditEvent(event) ?? []),
      executionReceipts: receipts.flatMap((receipt) => safeReceipt(receipt) ?? []),
    }
  }

  revokeAccess({ grantId }: RevokeAccessInput) {
    const { store } = this.#parts.sources
    const { userId, agentId } = this.#principal
    // An unknown grant has no agentId and fails the first comparison, so it gets the same refusal
    // as a grant of someone else. The second check is needed because another connection of the
    // same agent passes the first.
    if (store.getAgentGrant(userId, grantId)?.agentId !== agentId || !this.#owns(grantId)) {
      throw new OrvaneTavraMcpError(
        'ACCESS_DENIED',
        'That grant does not belong to this agent. Call tavra_list_access to see your own grants.',
      )
    }
    return { revoked: true as const, grant: safeGrant(store.revokeAgentGrant(userId, grantId).record) }
  }

  #owns(grantId: string): boolean {
    return this.#parts.ownsGrant(this.#principal, grantId)
  }
}
