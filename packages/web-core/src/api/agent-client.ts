import type {
  AccessGrant,
  AgentCredentialRecord,
  ApprovalStatus,
  ExecutionReceipt,
  VaultApproval,
  VaultAuditEvent,
} from '@orvane-tavra/agent-broker'
import type {
  AccountGrantLimits,
  AgentAccessRequest,
  AgentAccessRow,
  AgentApprovalView,
  AgentAuditFilters,
  AgentGrantView,
  AgentShieldStatus,
  AgentUse,
  AgentUseRequest,
  AgentUseReservation,
  AgentUseReservationRequest,
  AgentUseResult,
  GrantBindings,
  NewAgentCredential,
  PassportRow,
  PassportVersion,
  RelayRoute,
  SavedPassport,
  StopEpoch,
  StoppedAgents,
} from '../records/index.ts'
import { ApiRequests, pathTo, recordOf } from './api-requests.ts'
import { assertFromServer } from './from-server.ts'

/** Tells the server that the caller knows approvals. A use that needs one then fails with the code "approval_required". */
const APPROVAL_CONTRACT = { 'x-orvane-tavra-approval-contract': '2' }

/** In the order in which they are sent. */
const AUDIT_FILTERS = ['agent', 'agentUid', 'channel', 'result', 'from', 'to'] as const

/**
 * The calls of the vault server's API that are about agents. An owner makes them with a session, an agent makes its own
 * with its credential as the token.
 */
export class AgentApi extends ApiRequests {
  // Grants

  listAgentGrants(): Promise<AgentGrantView[]> {
    return this.records('/api/agent/grants')
  }

  async listAgentGrantsWithBindings(): Promise<{ records: AgentGrantView[]; bindings: GrantBindings }> {
    const { records, bindings = {} } = await this.read<{ records: AgentGrantView[]; bindings?: GrantBindings }>(
      '/api/agent/grants',
    )
    assertFromServer(Array.isArray(records))
    return { records, bindings }
  }

  getAgentGrant(grantId: string): Promise<AgentGrantView | null> {
    return this.recordOrNull(pathTo`/api/agent/grants/${grantId}`)
  }

  putAgentGrant(record: AccessGrant, ifRevision: number | null = null): Promise<{ record: AccessGrant }> {
    return this.send('PUT', pathTo`/api/agent/grants/${record.id}`, { record, ifRevision })
  }

  revokeAgentGrant(grantId: string): Promise<{ record: AccessGrant }> {
    return this.send('POST', pathTo`/api/agent/grants/${grantId}/revoke`)
  }

  // Uses. An owner's companion reserves one and writes down by itself what became of it. An agent's own credential gets
  // a handle with each use, and reports the result with that.

  reserveAgentGrantUse(grantId: string, request: AgentUseReservationRequest): Promise<AgentUseReservation> {
    return this.send('POST', pathTo`/api/agent/grants/${grantId}/reserve`, request, APPROVAL_CONTRACT)
  }

  useAgentGrant(request: AgentUseRequest): Promise<AgentUse> {
    return this.send('POST', '/api/agent/v1/use', request, APPROVAL_CONTRACT)
  }

  reportAgentUseResult(handle: string, result: AgentUseResult): Promise<{ version: 1; receipt: ExecutionReceipt }> {
    return this.send('POST', pathTo`/api/agent/v1/use/${handle}/result`, result)
  }

  // Approvals

  /** The newest first, and all of them unless there is a `limit`. */
  listAgentApprovals(status: ApprovalStatus | null = null, limit?: number): Promise<AgentApprovalView[]> {
    const query = new URLSearchParams({ ...(status && { status }), ...(limit && { limit: String(limit) }) })
    return this.records(query.size > 0 ? `/api/agent/approvals?${query}` : '/api/agent/approvals')
  }

  /** What an agent has asked in one run. An older server returns more. */
  listApprovalsOfRun(grantId: string, runId: string): Promise<AgentApprovalView[]> {
    return this.records(`/api/agent/approvals?${new URLSearchParams({ grantId, runId })}`)
  }

  requestAgentApproval(record: VaultApproval): Promise<{ record: VaultApproval }> {
    return this.send('POST', '/api/agent/approvals', { record })
  }

  decideAgentApproval(approvalId: string, decision: 'approve' | 'deny'): Promise<{ record: VaultApproval }> {
    return this.send('PUT', pathTo`/api/agent/approvals/${approvalId}`, { decision })
  }

  consumeAgentApproval(approvalId: string): Promise<{ record: VaultApproval }> {
    return this.send('POST', pathTo`/api/agent/approvals/${approvalId}/consume`, {})
  }

  // What agents asked for and did

  listAgentAudit(limit = 100, filters: AgentAuditFilters = {}): Promise<VaultAuditEvent[]> {
    const query = new URLSearchParams({ limit: String(limit) })
    for (const name of AUDIT_FILTERS) {
      const value = filters[name]
      if (value) query.append(name, value)
    }
    return this.records(`/api/agent/audit?${query}`)
  }

  appendAgentAudit(record: VaultAuditEvent): Promise<{ record: VaultAuditEvent }> {
    return this.send('POST', '/api/agent/audit', { record })
  }

  /** The newest, of all agents or of one. An older server returns those of all. */
  listAgentReceipts(limit = 100, agent?: string): Promise<ExecutionReceipt[]> {
    const query = new URLSearchParams({ limit: String(limit), ...(agent && { agent }) })
    return this.records(`/api/agent/receipts?${query}`)
  }

  saveAgentReceipt(record: ExecutionReceipt): Promise<{ record: ExecutionReceipt }> {
    return this.send('POST', '/api/agent/receipts', { record })
  }

  // What holds for all agents of the account

  getAccountGrantLimits(): Promise<AccountGrantLimits> {
    return this.read('/api/agent/v1/account-limits')
  }

  setAccountGrantLimits(
    limits: Pick<AccountGrantLimits, 'version' | 'dailySpendLimitCents' | 'agentUsesPerMinute'>,
  ): Promise<AccountGrantLimits> {
    return this.send('PUT', '/api/agent/v1/account-limits', limits)
  }

  getAgentShieldStatus(): Promise<AgentShieldStatus> {
    return this.read('/api/agent/v1/shield-status')
  }

  stopAllAgents(): Promise<StoppedAgents> {
    return this.send('POST', '/api/agent/v1/stop-all', { version: 1 })
  }

  /**
   * Returns how often all agents have been stopped. With `wait`, in seconds, the server answers as soon as that is more
   * than `since`, and at the latest after this time.
   */
  async getStopEpoch({
    since = 0,
    wait,
    signal,
  }: {
    since?: number
    wait?: number
    signal?: AbortSignal
  } = {}): Promise<StopEpoch> {
    const query = wait === undefined ? '' : `?wait=${wait}&since=${since}`
    const { version, epoch } = await this.request<StopEpoch>(`/api/agent/v1/stop-epoch${query}`, { signal })
    if (version !== 1 || !Number.isSafeInteger(epoch) || epoch < 0) throw new Error('bad_stop_epoch')
    return { version, epoch }
  }

  // Credentials

  /** The answer holds the credential itself, which no later call returns. */
  issueAgentCredential({
    agentId,
    label,
    channel,
    expiresInDays,
    replaces,
    overlapHours,
  }: NewAgentCredential): Promise<{ version: 1; credential: string; record: AgentCredentialRecord }> {
    return this.send('POST', '/api/agent/v1/credentials', {
      version: 1,
      agentId,
      label,
      channel,
      expiresInDays,
      replaces: replaces ?? undefined,
      overlapHours,
    })
  }

  listAgentCredentials(): Promise<AgentCredentialRecord[]> {
    return this.records('/api/agent/v1/credentials')
  }

  revokeAgentCredential(credentialId: string): Promise<{ version: 1; record: AgentCredentialRecord }> {
    return this.send('POST', pathTo`/api/agent/v1/credentials/${credentialId}/revoke`)
  }

  /** Revokes the credential that makes the call. */
  selfRevokeAgentCredential(): Promise<{ version: 1; revoked: true }> {
    return this.send('POST', '/api/agent/v1/self-revoke')
  }

  // Passports: the owner's rules for one install

  listAgentPassportVersions(agentUid: string): Promise<PassportVersion[]> {
    return this.records(pathTo`/api/agent/v1/passports/${agentUid}`)
  }

  listAgentPassportAccess(agentUid: string): Promise<AgentAccessRow[]> {
    return this.records(pathTo`/api/agent/v1/passports/${agentUid}/access`)
  }

  /** `baseVersion` is the version that the owner has changed; there is none before the first. */
  saveAgentPassport(
    agentUid: string,
    rows: readonly PassportRow[],
    baseVersion?: number,
  ): Promise<{ version: 1; record: SavedPassport }> {
    return this.send('POST', pathTo`/api/agent/v1/passports/${agentUid}`, { version: 1, rows, baseVersion })
  }

  // Requests of hosted agents for access

  listAgentAccessRequests(): Promise<AgentAccessRequest[]> {
    return this.records('/api/agent/v1/access-requests')
  }

  async getAgentAccessRequest(requestId: string): Promise<AgentAccessRequest> {
    return recordOf(await this.read(pathTo`/api/agent/v1/access-requests/${requestId}`))
  }

  /** `record` is the grant that the owner gives in answer. */
  approveAgentAccessRequest(
    requestId: string,
    record: AccessGrant,
    ifRevision: number | null = null,
  ): Promise<{ version: 1; request: AgentAccessRequest; grant: { record: AccessGrant } }> {
    return this.send('POST', pathTo`/api/agent/v1/access-requests/${requestId}/approve`, { record, ifRevision })
  }

  async denyAgentAccessRequest(requestId: string): Promise<AgentAccessRequest> {
    return recordOf(await this.send('POST', pathTo`/api/agent/v1/access-requests/${requestId}/deny`, {}))
  }

  // Ways through the relay to the owner's desktop

  /** The answer holds the route's token, which no later call returns. */
  async createRelayRoute({
    expiresAt,
    installId,
  }: {
    expiresAt: number | string | Date
    installId?: string
  }): Promise<RelayRoute> {
    // Fails on an invalid time.
    const isoTime = new Date(expiresAt).toISOString()
    return this.send('POST', '/api/agent/v1/relay-routes', { version: 1, expiresAt: isoTime, installId })
  }

  deleteRelayRoutesForInstall(installId: string): Promise<{ version: 1; deleted: number }> {
    return this.send('DELETE', pathTo`/api/agent/v1/relay-routes?installId=${installId}`)
  }

  deleteRelayRoute(routeId: string): Promise<{ version: 1; deleted: true }> {
    return this.send('DELETE', pathTo`/api/agent/v1/relay-routes/${routeId}`)
  }
}
