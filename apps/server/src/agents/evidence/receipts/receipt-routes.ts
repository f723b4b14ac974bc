/** The routes of receipts, and of the key with which anybody can check them. */
import type { Database } from '../../../database/open-database.ts'
import { json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../../../http/api-request.ts'
import { LEGACY_USER, USER_AND_OWN_AGENT } from '../../../http/callers.ts'
import { failure } from '../../../http/failures.ts'
import { ANYBODY, route } from '../../../http/routes.ts'
import { assertVaultExecutionReceipt } from '../../../validate/agent-records/execution-receipt.ts'
import { isPlainObject } from '../../../validate/checks.ts'
import type { AgentCredentials } from '../../access/credentials/agent-credentials.ts'
import { assertMayStoreMore, OWNER } from '../../access/growth-refusal.ts'
import { ownRecords } from '../../access/own-records.ts'
import { ReceiptChainError } from './receipt-chain.ts'
import type { ReceiptSigner } from './receipt-signer.ts'
import type { AgentReceipts } from './receipt-store.ts'

export interface ReceiptServices {
  store: AgentReceipts & { readonly db: Database }
  /** Null with the development token: then only people call. */
  agentCredentials: AgentCredentials | null
  receiptSigner: ReceiptSigner | null
}

type ReceiptRequest = CallerRequest & ReceiptServices

// biome-ignore format: a table reads by its columns
export const receiptRoutes: readonly ApiRoute<ReceiptServices>[] = [
  route('GET',  '/api/agent/v1/receipt-keys', ANYBODY,            readReceiptKeys),
  route('GET',  '/api/agent/receipts',        USER_AND_OWN_AGENT, listReceipts),
  route('POST', '/api/agent/receipts',        LEGACY_USER,        saveReceipt),
]

export const receiptFailures = [
  failure(ReceiptChainError, ({ status, code, firstBreak }) => json(status, { version: 1, error: code, firstBreak })),
]

function readReceiptKeys({ receiptSigner }: Pick<ReceiptServices, 'receiptSigner'>) {
  return json(200, { version: 1, keys: receiptSigner ? [receiptSigner.publicKeyInfo] : [] })
}

function listReceipts({ principal, query, store, agentCredentials }: ReceiptRequest) {
  const { userId } = principal
  const limit = query.get('limit')
  if (principal.kind !== 'agent') {
    const agentId = query.get('agent') ?? undefined
    return json(200, { records: store.listAgentReceipts(userId, limit, agentId) })
  }
  // Among the newest receipts of all agents, gaps would tell the agent how much the others do.
  const receipts = store.listAgentReceipts(userId, limit, principal.agentId)
  const grantBoundTo = (grantId: string) => agentCredentials?.grantBoundTo(userId, grantId) ?? null
  return json(200, { records: ownRecords(principal, receipts, grantBoundTo) })
}

/** Takes the receipt of a use that a person's client has carried out itself. It is neither signed nor chained. */
async function saveReceipt(asked: ReceiptRequest) {
  const { principal, store } = asked
  const body = await readCallerJson(asked)
  const record = isPlainObject(body) ? body.record : undefined
  assertVaultExecutionReceipt(record, principal.userId)
  assertMayStoreMore(store.db, principal.userId, OWNER, { isUnderWay: true })
  return json(200, store.saveAgentReceipt(principal.userId, record, OWNER))
}
