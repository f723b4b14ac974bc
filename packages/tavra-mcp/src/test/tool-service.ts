import type { SafeApproval, SafeAuditEvent, SafeGrant, SafeReceipt } from '../tools/tool-results.ts'
import type { ToolService } from '../tools/tool-service.ts'

const AT = '2026-03-01T10:00:00.000Z'

export const grant: SafeGrant = {
  id: 'grant-1',
  target: { type: 'item', id: 'item-1' },
  operations: ['USE'],
  purpose: 'Read the invoices',
  expiresAt: null,
  maxUses: 5,
  usedCount: 1,
  approvalMode: 'per_use',
  status: 'active',
  revision: 2,
  createdAt: AT,
  updatedAt: AT,
}

/**
 * The const assertion keeps values such as 'USE' as literal types; as plain strings they might not
 * fit the record types.
 */
const use = {
  grantId: 'grant-1',
  runId: 'run-1',
  operation: 'USE',
  targetType: 'item',
  targetId: 'item-1',
  purpose: 'Read the invoices',
  createdAt: AT,
} as const

const trail = { agentId: 'agent-1', traceId: 'trace-1', authorityRevision: null, approvalId: null, useOrdinal: 2 }

export const receipt: SafeReceipt = {
  ...use,
  ...trail,
  id: 'receipt-1',
  grantRevision: 2,
  status: 'succeeded',
  runtimeAdapterId: null,
  plaintextDisclosed: false,
  error: null,
}

/**
 * Its receiptId names the receipt above, so the two can be matched.
 */
export const auditEvent: SafeAuditEvent = {
  ...use,
  ...trail,
  id: 'event-1',
  eventType: 'execution.succeeded',
  status: 'succeeded',
  receiptId: 'receipt-1',
}

export const approval: SafeApproval = {
  ...use,
  id: 'approval-1',
  grantRevision: 2,
  inputSummary: {},
  status: 'pending',
  decidedAt: null,
}

/** A service that answers every tool with a record of each kind. */
export function aToolService(over: Partial<ToolService> = {}): ToolService {
  // The given methods are spread last and so replace these. Passing undefined for one takes it
  // away, and the MCP server then leaves out a tool that needs it.
  return {
    profile: () => ({ id: 'account-1', name: 'Orvane Tavra account' }),
    listAccess: () => ({ grants: [grant] }),
    requestAccess: () => ({ status: 'pending', requestId: 'request-1' }),
    accessRequestStatus: () => ({ status: 'approved', grantId: 'grant-1' }),
    delegate: () => ({
      status: 'delegated',
      grant,
      receiptId: 'receipt-1',
      parentGrantId: 'grant-0',
      taskRunId: 'run-1',
      depth: 1,
    }),
    useCredential: () => ({
      status: 'succeeded',
      output: { used: true, kind: 'login', status: 'filled' },
      receipt,
    }),
    recentActivity: () => ({ auditEvents: [auditEvent], executionReceipts: [receipt] }),
    // A copy, so the shared grant stays active for other tests.
    revokeAccess: () => ({ revoked: true, grant: { ...grant, status: 'revoked' } }),
    cloudTicketStatus: () => ({ status: 'active' }),
    ...over,
  }
}
