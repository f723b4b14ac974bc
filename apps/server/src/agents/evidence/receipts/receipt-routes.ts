/** The routes of receipts, and of the key with which anybody can check them. */
import type { Database } from '../../../database/open-database.ts'
import { type Answer, json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../../../http/api-request.ts'
import { LEGACY_USER, USER_AND_OWN_AGENT } from '../../../http/callers.ts'
import { failure } from '../../../http/failures.ts'
import { inTurns } from '../../../http/in-turns.ts'
import { ANYBODY, route } from '../../../http/routes.ts'
import type { Steps } from '../../../lib/steps.ts'
import { assertVaultExecutionReceipt } from '../../../validate/agent-records/execution-receipt.ts'
import { isPlainObject } from '../../../validate/checks.ts'
import type { AgentCredentials } from '../../access/credentials/agent-credentials.ts'
import { assertMayStoreMore, OWNER } from '../../access/growth-refusal.ts'
import { readOwnReceipts } from './agent-receipts.ts'
import { ReceiptChainError } from './receipt-chain.ts'
import type { ReceiptSigner } from './receipt-signer.ts'
import type { AgentReceipts } from './receipt-store.ts'

export interface ReceiptServices {
  /**
   * `db` is here beside the receipt methods because the search for an agent's own receipts and the
   * growth check read the database directly.
   */
  store: AgentReceipts & { readonly db: Database }
  /** Null with the development token: then only people call. */
  agentCredentials: AgentCredentials | null
  /**
   * Null when the server has no signing key. The list of keys is then empty.
   */
  receiptSigner: ReceiptSigner | null
}

type ReceiptRequest = CallerRequest & ReceiptServices

// biome-ignore format: a table reads by its columns
export const receiptRoutes: readonly ApiRoute<ReceiptServices>[] = [
  route('GET',  '/api/agent/v1/receipt-keys', ANYBODY,            readReceiptKeys),
  route('GET',  '/api/agent/receipts',        USER_AND_OWN_AGENT, listReceipts),
  route('POST', '/api/agent/receipts',        LEGACY_USER,        saveReceipt),
]

/**
 * Status and code come from the error itself. `firstBreak` is passed on so that the caller learns
 * where the chain fails.
 */
export const receiptFailures = [
  failure(ReceiptChainError, ({ status, code, firstBreak }) => json(status, { version: 1, error: code, firstBreak })),
]

/**
 * Takes nothing but the signer, so the answer can't depend on who asks.
 */
function readReceiptKeys({ receiptSigner }: Pick<ReceiptServices, 'receiptSigner'>) {
  return json(200, { version: 1, keys: receiptSigner ? [receiptSigner.publicKeyInfo] : [] })
}

/**
 * The search for an agent's own receipts is done in parts, so the answer is a generator, which
 * `inTurns` runs for this request.
 */
function listReceipts(asked: ReceiptRequest) {
  return inTurns(asked.request, answerReceipts(asked))
}

/**
 * Only the branch for agents yields. A person's list is one query and is answered at once.
 */
function* answerReceipts({ principal, query, store, agentCredentials }: ReceiptRequest): Steps<Answer> {
  const { userId } = principal
  // Still the raw text, or null. For a person's list the store turns it into a number from 1 to
  // 500: null gives 100, and `1000` gives 500.
  const limit = query.get('limit')
  if (principal.kind !== 'agent') {
    // Null has to become undefined here. The store takes only undefined as "all agents", and would
    // look for null as a name and find nothing.
    const agentId = query.get('agent') ?? undefined
    return json(200, { records: store.listAgentReceipts(userId, limit, agentId) })
  }
  // The name comes from the credential, not from the query, so an agent can't ask for another
  // one's receipts with `?agent=`.
  const { agentId, agentUid } = principal
  // An earlier install may have had the same name.
  const ownsGrant = (grantId: string) => (agentCredentials?.grantBoundTo(userId, grantId) ?? agentUid) === agentUid
  // `ownsGrant` goes into the search instead of filtering its result, so that receipts of other
  // installs don't use up the limit.
  return json(200, { records: yield* readOwnReceipts(store.db, userId, { agentId, limit, ownsGrant }) })
}

/** Takes the receipt of a use that a person's client has carried out itself. It is neither signed nor chained. */
async function saveReceipt(asked: ReceiptRequest) {
  const { principal, store } = asked
  const body = await readCallerJson(asked)
  const record = isPlainObject(body) ? body.record : undefined
  // Also refuses the undefined of a body without a record. It has to come first, as the store
  // relies on the fields that are checked here.
  assertVaultExecutionReceipt(record, principal.userId)
  // Comes before the insert, so that a refusal leaves nothing stored.
  assertMayStoreMore(store.db, principal.userId, OWNER, { isUnderWay: true })
  // `OWNER` replaces the store's default, which would count the growth against the agent that the
  // record names.
  return json(200, store.saveAgentReceipt(principal.userId, record, OWNER))
}
