/** What the API answers when a use is refused. */
import type { IncomingMessage } from 'node:http'
import { type Answer, json } from '../../../http/answers.ts'
import { failure } from '../../../http/failures.ts'
import { optsInToApprovalContract } from '../../access/decision/approval-contract.ts'
import { ChildGrantError } from '../../access/lineage/child-grants.ts'
import { AccountCapRefusal } from '../caps/account-cap-refusal.ts'
import { ApprovalRequiredError, UseRefusal } from '../reservation/reserve-decided.ts'
import { SignedUseRefusal } from '../reservation/signed-use-refusal.ts'

const USE_PATHS = ['/api/agent/v1/use', '/api/agent/v2/use']

export const useFailures = [
  failure(AccountCapRefusal, ({ status, code, receiptId, approval }) => {
    const awaiting = approval && { status: 'awaiting_approval', approval }
    return json(status, { version: 1, error: code, receiptId, ...awaiting })
  }),
  failure(SignedUseRefusal, ({ code }) => json(403, { version: 2, error: code })),
  failure(ChildGrantError, ({ status, code }) => json(status, { version: 1, error: code })),
]

/**
 * Returns the answer when the owner's rules refuse a use or ask for an approval, and undefined for any other failure.
 * Only a caller that knows approvals learns that one is needed. Why a use is refused stays on the server.
 */
export function refusedUseAnswer(error: unknown, request: IncomingMessage): Answer | undefined {
  if (error instanceof ApprovalRequiredError && optsInToApprovalContract(request)) {
    return json(403, { error: 'approval_required', reason: error.reason })
  }
  if (!(error instanceof ApprovalRequiredError || error instanceof UseRefusal)) return undefined
  const [path = ''] = (request.url ?? '').split('?', 1)
  if (!USE_PATHS.includes(path)) return json(403, { error: 'forbidden' })
  return json(403, { version: 1, error: 'use_refused', message: 'grant unavailable' })
}
