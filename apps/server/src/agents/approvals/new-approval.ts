import { randomUUID } from 'node:crypto'
import { type ApprovalBinding, inputDigest, type VaultApproval } from '@orvane-tavra/agent-broker'

/** Returns a request to the owner, for the store to keep. `now` is in milliseconds. */
export function newApproval(binding: Omit<ApprovalBinding, 'inputDigest'>, now: number): VaultApproval {
  return {
    kind: 'vaultApproval',
    id: randomUUID(),
    ...binding,
    inputDigest: inputDigest(binding.inputSummary),
    status: 'pending',
    createdAt: new Date(now).toISOString(),
    decidedAt: null,
    consumedAt: null,
    decidedBy: null,
  }
}
