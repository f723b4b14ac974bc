/** What an application's backend learns about a handle. It asks again for every request that comes with the handle. */
import type { AccountService } from '../../accounts/account-service.ts'
import { query } from '../../database/query.ts'
import { savepoint } from '../../database/transaction.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import type { Client } from '../clients/entries.ts'
import { type CompanyClaim, createCompanyClaims } from '../companies/company-claims.ts'
import { readScopes } from './stored-scopes.ts'

/**
 * When active is false the answer holds only a reason. Callers must check active before they read
 * anything about the person.
 */
export type Introspection = ActiveHandle | InactiveHandle

interface ActiveHandle {
  version: 1
  active: true
  iss: string
  aud: string
  accountId: string
  parentSessionId: string
  generation?: number
  scope?: string[]
  expiresAt: string
  email?: string
  displayName: null
  orgs?: CompanyClaim[]
}

interface InactiveHandle {
  version: 1
  active: false
  reason: 'revoked' | 'expired' | 'deleting' | 'missing_membership' | 'generation_mismatch'
}

interface HandleRow {
  client_id: string
  account_id: string
  parent_token_hash: string
  /**
   * The membership's generation at the time of issue, or 0 when the client needed no membership.
   */
  generation: number
  expires_at: number
  revoked_at: number | null
  /**
   * The granted scopes as JSON text, which readScopes parses.
   */
  scope: string
}

/**
 * A longer address is left out of the answer, but the handle stays active.
 */
const MAX_EMAIL_LENGTH = 320

interface IntrospectionOptions {
  accounts: AccountService
  store: CiphertextStore
  clients: ReadonlyMap<string, Client>
  /**
   * Gives undefined when no public id is stored for the session. In that case the handle counts as
   * revoked.
   */
  publicIdOf: (tokenHash: string) => string | undefined
  issuer: string
  now: () => number
}

export function createHandleIntrospection({ accounts, store, clients, publicIdOf, issuer, now }: IntrospectionOptions) {
  const findHandle = query<HandleRow>(accounts.db, 'SELECT * FROM v1_delegations WHERE handle_hash = ?')
  const companiesOf = createCompanyClaims(accounts.db)

  /** Returns only the first reason why a handle isn't valid, and then nothing about the person. */
  function read(handle: string, aud: string): Introspection {
    const row = findHandle.get(sha256Hex(handle))
    const client = clients.get(aud)
    // An unknown handle, a revoked one, one issued to another client and a client that isn't
    // registered all get the same answer, so a caller can't find out that another client's handle
    // exists.
    if (!row || row.revoked_at !== null || row.client_id !== aud || !client) return inactive('revoked')
    const { account_id: accountId, parent_token_hash: parentTokenHash, generation } = row
    const parent = accounts.findSession(parentTokenHash)
    if (!parent || parent.revoked) return inactive('revoked')
    // The earlier of the two times counts, and the end is exclusive: with a handle until 5000 and
    // a session until 4000, the answer at 4000 is already expired.
    if (Math.min(row.expires_at, parent.expiresAt) <= now()) return inactive('expired')
    if (accounts.isDeleting(accountId)) return inactive('deleting')

    // The remaining membership checks run only for clients that need one. For the others the
    // stored generation is 0 and is never compared.
    if (client.membership !== 'none') {
      const membership = store.appMembership(accountId, client.membership)
      // A suspended membership is reported like an account in deletion, just as the check of the
      // parent session does when a code is issued.
      if (membership?.state === 'suspended') return inactive('deleting')
      if (membership?.state !== 'active') return inactive('missing_membership')
      // An active membership isn't enough. If the row was saved under generation 1 and the
      // membership is now at 2, the old handle stays invalid.
      if (membership.generation !== generation) return inactive('generation_mismatch')
    }

    const email = accounts.emailOf(accountId)
    const parentSessionId = publicIdOf(parentTokenHash)
    const scope = readScopes(row.scope)
    // Without one of these the answer would be incomplete, so the handle is refused as a whole. An
    // empty list of scopes is truthy and passes.
    if (!email || !parentSessionId || !scope) return inactive('revoked')
    return {
      version: 1,
      active: true,
      iss: issuer,
      aud,
      accountId,
      parentSessionId,
      ...(client.membership !== 'none' && { generation }),
      ...(client.scopes.length > 0 && { scope }),
      expiresAt: new Date(row.expires_at).toISOString(),
      ...(email.length <= MAX_EMAIL_LENGTH && { email }),
      displayName: null,
      ...(client.orgClaim && { orgs: companiesOf(accountId) }),
    }
  }

  // Inside the savepoint, all queries see the database as it is at one moment.
  return (handle: string, aud: string) => savepoint(accounts.db, () => read(handle, aud))
}

function inactive(reason: InactiveHandle['reason']): InactiveHandle {
  return { version: 1, active: false, reason }
}
