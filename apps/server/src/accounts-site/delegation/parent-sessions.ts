/**
 * The sessions that delegation hangs on.
 *
 * Whether one still carries a client is read anew each time: the session itself, the account, and the account's
 * membership of the application. Nothing is remembered, so every sign-out takes effect with the next question.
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
  /** Of the membership that the client needs; 0 where it needs none. */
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

  /** The session, as long as it may carry this client. */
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

  /** The name by which applications tell sessions apart. It gives access to nothing. */
  function namePublicly(tokenHash: string, accountId: string): string {
    savePublicId.run(tokenHash, accountId, randomUUID())
    return publicId(tokenHash)!
  }

  return { live, publicId, namePublicly }
}
