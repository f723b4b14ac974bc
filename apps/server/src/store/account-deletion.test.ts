/*
 * Deletes one of two befriended accounts and compares what the database holds before and after.
 * The deletion steps run inside one immediate transaction, which the last test relies on. Each
 * test starts from a new store.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { accountDeletionSteps, runSteps } from '../accounts/account-steps.ts'
import { immediate } from '../database/transaction.ts'
import { sha256Hex } from '../lib/tokens.ts'
import type { CiphertextStore } from './ciphertext-store.ts'
import { rowsNaming, twoFriends } from './test/two-friends.ts'

let store: CiphertextStore

beforeEach(() => {
  store = twoFriends()
})

const deleteAda = (deletedAt = 1000) =>
  immediate(store.db, () => runSteps(accountDeletionSteps, store.db, 'ada', deletedAt))
const tombstones = () => store.db.prepare('SELECT * FROM account_deletion_tombstones').all()

describe("an account's deletion", () => {
  it('leaves no row that names the account, and a digest of its id', () => {
    deleteAda()
    expect(rowsNaming(store, 'ada')).toEqual({})
    expect(tombstones()).toEqual([{ account_id_hash: sha256Hex('ada'), deleted_at: 1000 }])
  })

  it("keeps everything of other people's but the deleted account's access to it", () => {
    // The result holds a count of rows for each table that names the account.
    const before = rowsNaming(store, 'bob')
    deleteAda()
    // These three tables held what gave bob access to ada's data: two rows each, all gone
    // afterwards. The other counts must stay the same.
    const { vault_memberships, vault_key_envelopes, item_shares, ...others } = before
    expect(rowsNaming(store, 'bob')).toEqual(others)
    expect([vault_memberships, vault_key_envelopes, item_shares]).toEqual([2, 2, 2])
  })

  it('keeps the time of the first one when it is repeated', () => {
    deleteAda()
    deleteAda(2000)
    expect(tombstones()).toMatchObject([{ deleted_at: 1000 }])
  })

  it('happens whole or not at all', () => {
    const before = rowsNaming(store, 'ada')
    // The trigger makes the deletion fail at the account's own row, and whatever other steps had
    // done by then has to be rolled back.
    store.db.exec("CREATE TRIGGER keep BEFORE DELETE ON accounts BEGIN SELECT RAISE(ABORT, 'kept'); END")
    expect(deleteAda).toThrow('kept')
    expect(rowsNaming(store, 'ada')).toEqual(before)
    expect(tombstones()).toEqual([])
  })
})
