/**
 * The sessions under which applications act for people.
 *
 * Each check reads the session, the account and the account's membership of the application again. Nothing is cached,
 * so every sign-out takes effect at the next request.
 */
import { randomUUID } from 'node:crypto'
import type { AccountService } from '../../accounts/account-service.ts'
import { query } from '../../database/query.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import type { Client } from '../clients/entries.ts'
import { AuthorityError } from '../common/authority-error.ts'

export interface Parent {
  tokenHash: string
  expiresAt: number
}

interface LiveParent extends Parent {
  accountId: string
  /** The generation of the membership that the client needs, or 0 when it needs none. */
  generation: number
}

export function createParentSessions(accounts: AccountService, store: CiphertextStore, now: () => number) {
  const findPublicId = query<{ parent_id: string }>(
    accounts.db,
    'SELECT parent_id FROM v1_parent_ids WHERE token_hash = ?',
  )
  const savePublicId = query(
    accounts.db,
    'INSERT INTO v1_parent_ids (token_hash, account_id, parent_id) VALUES (?, ?, ?) ON CONFLICT (token_hash) DO NOTHING',
  )

  /** Returns the session. Throws when the client may not act under it. */
  function live(tokenHash: string, client: Client): LiveParent {
    const session = accounts.findSession(tokenHash)
    if (!session || session.revoked || session.expiresAt <= now()) throw new AuthorityError('unauthorised')
    const { accountId, expiresAt } = session
    if (accounts.isDeleting(accountId)) throw new AuthorityError('account_deleting')
    if (client.membership === 'none') return { tokenHash, accountId, expiresAt, generation: 0 }

    const membership = store.appMembership(accountId, client.membership)
    if (membership?.state === 'suspended') throw new AuthorityError('account_deleting')
    if (membership?.state !== 'active') throw new AuthorityError('membership_required')
    return { tokenHash, accountId, expiresAt, generation: membership.generation }
  }

  const publicId = (tokenHash: string) => findPublicId.get(tokenHash)?.parent_id

  /** Returns the id by which applications tell sessions apart. It gives access to nothing. */
  function ensurePublicId(tokenHash: string, accountId: string): string {
    savePublicId.run(tokenHash, accountId, randomUUID())
    return publicId(tokenHash)!
  }

  return { live, publicId, ensurePublicId }
}
