import type { IncomingMessage } from 'node:http'

const APPROVAL_CONTRACT_HEADER = 'x-orvane-tavra-approval-contract'

/** Whether the caller knows approvals: then it learns that one is needed, where others only learn of a refusal. */
export function optsInToApprovalContract({ headers }: Pick<IncomingMessage, 'headers'>): boolean {
  return headers[APPROVAL_CONTRACT_HEADER] === '2'
}
