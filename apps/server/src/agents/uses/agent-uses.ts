import type { AgentUseResult } from '@orvane-tavra/web-core/records'
import type { AccountSession, AgentPrincipal } from '../../http/callers.ts'
import type { AgentCredentials, AgentIdentity } from '../access/credentials/agent-credentials.ts'
import type { PassportRules } from '../access/decision/use-decision.ts'
import { AgentIntentKeys } from '../access/intent-keys/agent-intent-keys.ts'
import { createApprovalPosture } from '../access/posture/agent-shield-approval.ts'
import { createAuditWriter } from '../evidence/audit/audit-writer.ts'
import type { ReceiptSigner } from '../evidence/receipts/receipt-signer.ts'
import { createReceiptWriter } from '../evidence/receipts/receipt-writer.ts'
import type { AgentStore } from './agent-store.ts'
import { GrantDelegation } from './delegation/grant-delegation.ts'
import { AgentUseProofExports } from './proof-export/agent-use-proof-exports.ts'
import { createUseResults } from './results/use-results.ts'
import { assertSignedUses, type SignedUses } from './signed-uses/intent-audience.ts'
import { createSignedUses } from './signed-uses/signed-uses.ts'
import { createUsedIntents } from './signed-uses/used-intents.ts'
import { stopAllAgents } from './stop-all/stop-all-agents.ts'
import { createUseTable } from './use-table.ts'
import { createUseTransaction, type UseHooks } from './use-transaction.ts'

export interface AgentUsesOptions {
  store: AgentStore
  credentials: AgentCredentials
  /** Null where there are no passports. */
  passports?: PassportRules | null
  /** Milliseconds. */
  now?: () => number
  /** Without it, receipts aren't signed. */
  signer?: ReceiptSigner | null
  /** Keeps what proves why each use was allowed. Only for trying such proofs out. */
  localProofValidation?: boolean
  /** The owner has to approve every use. */
  requireAgentShieldApproval?: boolean
  /** The owner has to approve every use whose category isn't "read". */
  approvalCategories?: boolean
  /** Signed uses are off unless this turns them on. */
  useIntentV2?: SignedUses
}

/**
 * How agents use saved logins and API secrets, and what comes with it: grants that they hand on, keys with which they
 * sign, and the owner's emergency stop.
 *
 * The class only puts the parts together and calls them. Their rules are beside it:
 *
 * - A use, and the result that closes it: `use-transaction.ts`, `results/`
 * - Uses that the agent has signed: `signed-uses/`, and the keys for them: `../access/intent-keys/`
 * - A grant that one agent hands to another: `delegation/`
 * - "Stop all agents": `stop-all/`
 */
export class AgentUses {
  readonly delegation: GrantDelegation
  readonly intentKeys: AgentIntentKeys
  readonly #store
  readonly #now
  readonly #use
  readonly #signedUses
  readonly #results

  constructor({
    store,
    credentials,
    passports = null,
    now = Date.now,
    signer = null,
    localProofValidation = false,
    requireAgentShieldApproval = false,
    approvalCategories = false,
    useIntentV2 = { enabled: false, audience: null },
  }: AgentUsesOptions) {
    const posture = createApprovalPosture({
      strictMode: requireAgentShieldApproval,
      categoriesMode: approvalCategories,
    })
    if (typeof localProofValidation !== 'boolean') throw new TypeError('localProofValidation must be boolean')
    if (localProofValidation && !signer) throw new Error('local proof validation requires signed receipts')
    assertSignedUses(useIntentV2)
    this.delegation = new GrantDelegation({ store, credentials, passports, now, signer, ...posture })
    this.intentKeys = new AgentIntentKeys(store.db, now)
    const uses = createUseTable(store.db)
    const parts = {
      store,
      credentials,
      passports,
      now,
      signer,
      posture,
      delegation: this.delegation,
      proofExports: localProofValidation ? new AgentUseProofExports(store) : null,
      uses,
      usedIntents: createUsedIntents(store.db, { intentKeys: this.intentKeys, uses, now }),
      audit: createAuditWriter(store, now),
      writeReceipt: createReceiptWriter({ receipts: store, signer }),
    }
    this.#store = store
    this.#now = now
    this.#use = createUseTransaction(parts)
    this.#results = createUseResults(parts)
    this.#signedUses = createSignedUses({
      ...parts,
      setting: { ...useIntentV2 },
      intentKeys: this.intentKeys,
      makeUse: this.#use,
    })
  }

  /** Reserves one use. `body` is what the agent sent. */
  use(principal: AgentPrincipal, body: unknown, hooks?: UseHooks) {
    return this.#use(principal, body, null, hooks)
  }

  /** Like `use`, for an agent that signs what it uses. */
  useV2(principal: AgentPrincipal, body: unknown) {
    return this.#signedUses.use(principal, body)
  }

  /** Asks the owner to approve a use that the agent has signed. */
  requestApprovalV2(principal: AgentPrincipal, body: unknown) {
    return this.#signedUses.requestApproval(principal, body)
  }

  assertIntentV2Enabled() {
    this.#signedUses.assertEnabled()
  }

  /** Closes a use with its receipt. The credential of `agent` may have been revoked since. */
  result(agent: AgentIdentity, handle: string, body: unknown) {
    return this.#results.record(agent, handle, body)
  }

  /**
   * Like `result`, for a caller that keeps only the digest of the handle and has checked what is reported. Takes part in
   * the transaction that the caller has open.
   */
  resultByHash(agent: Omit<AgentIdentity, 'channel'>, handleHash: string, result: AgentUseResult) {
    return this.#results.close(agent, handleHash, result)
  }

  /** Returns null unless the principal's own credential has made the use. */
  status(principal: AgentPrincipal, handle: string) {
    return this.#results.status(principal, handle)
  }

  /** Like `status`, for a caller that keeps only the digest of the handle. */
  statusByHash(principal: AgentPrincipal, handleHash: string) {
    return this.#results.statusByHash(principal, handleHash)
  }

  /** Returns the receipt of a use by the digest of its handle, or null while it has none. */
  receiptByHash(principal: AgentPrincipal, handleHash: string) {
    return this.#results.receiptByHash(principal, handleHash)
  }

  stopAll(session: Pick<AccountSession, 'accountId' | 'fresh'>) {
    return stopAllAgents(this.#store.db, session, this.#now())
  }
}
