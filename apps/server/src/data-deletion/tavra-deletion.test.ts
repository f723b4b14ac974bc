/*
 * Checks the deletion of one account's vault data: what goes, what stays, and what a repetition
 * does. Each deletion leaves a receipt under its operation ID, and a later call with that ID is
 * answered from the receipt, or refused if another account asks. The tests therefore change the
 * operation ID wherever a second deletion should really run.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { OperationConflictError } from '../lib/refusals.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { aVault } from '../store/test/records.ts'
import { rowsNaming, twoFriends } from '../store/test/two-friends.ts'

let store: CiphertextStore

beforeEach(() => {
  store = twoFriends()
})

const deletion = { operationId: 'op-1', deletedAt: 1000, generation: 1 }

describe("the deletion of an account's vault data", () => {
  it('keeps the account, which counts as not set up, and its membership of other applications', () => {
    store.enrolApp('ada', 'mirel', 1)
    expect(store.deleteTavraData('ada', deletion)).toEqual({ removed: true, completedAt: 1000 })

    // The two memberships are the ended one of `tavra`, whose row stays with the state `deleted`,
    // and the active one of `mirel`.
    expect(rowsNaming(store, 'ada')).toEqual({ accounts: 1, account_app_memberships: 2, privacy_pass_daily_counts: 1 })
    const account = store.db.prepare("SELECT vault_initialized, recovery_record FROM accounts WHERE id = 'ada'").get()
    expect(account).toEqual({ vault_initialized: 0, recovery_record: null })
    expect(store.appMembership('ada', 'tavra')).toEqual({ generation: 1, state: 'deleted', operationId: 'op-1' })
    expect(store.appMembership('ada', 'mirel')).toMatchObject({ state: 'active' })
  })

  it("keeps other people's vaults", () => {
    const before = store.sync('bob')
    store.deleteTavraData('ada', deletion)
    expect(store.sync('bob')).toEqual(before)
    expect(rowsNaming(store, 'bob-home')).toEqual({ vaults: 1, vault_items: 1, sync_changes: 2 })
  })

  it('returns what its receipt says when it is repeated, and deletes nothing new', () => {
    store.deleteTavraData('ada', deletion)
    store.putVault('ada', 'ada-home', aVault())
    // The time is still 1000, not 2000, because the receipt is returned before anything is
    // deleted. The vault stored in between stays for the same reason.
    expect(store.deleteTavraData('ada', { ...deletion, deletedAt: 2000 })).toEqual({ removed: true, completedAt: 1000 })
    expect(store.sync('ada').changes).toHaveLength(1)
  })

  it('serves one account only', () => {
    store.deleteTavraData('ada', deletion)
    const before = rowsNaming(store, 'bob')
    // The receipt of `op-1` holds the digest of ada's ID, so bob's call fails before it deletes
    // anything.
    expect(() => store.deleteTavraData('bob', deletion)).toThrow(OperationConflictError)
    expect(rowsNaming(store, 'bob')).toEqual(before)
  })

  it('leaves a receipt also for an account without vault data, and ends only the membership that it names', () => {
    store.enrolApp('eve', 'tavra', 1)
    const nothing = { removed: false, completedAt: 1000 }
    // Eve was enrolled with generation 1, so a deletion that names generation 2 leaves her
    // membership active, yet still writes its receipt.
    expect(store.deleteTavraData('eve', { ...deletion, generation: 2 })).toEqual(nothing)
    expect(store.appMembership('eve', 'tavra')).toMatchObject({ state: 'active' })
    // This needs a new operation ID: under `op-1`, the earlier receipt would be returned and the
    // membership would stay active.
    expect(store.deleteTavraData('eve', { ...deletion, operationId: 'op-2' })).toEqual(nothing)
    expect(store.appMembership('eve', 'tavra')).toMatchObject({ state: 'deleted' })
    expect(store.deleteTavraData('eve', deletion)).toEqual(nothing)
  })

  it('works on a server without sign-in', () => {
    const alone = new CiphertextStore()
    alone.putVault('ada', 'ada-home', aVault())
    // Without a generation, the deletion leaves memberships alone, so it needs none to exist.
    expect(alone.deleteTavraData('ada', { operationId: 'op-1', deletedAt: 1000 })).toMatchObject({ removed: true })
  })

  // Each case breaks one condition of the same check, which runs before the transaction opens.
  // `NaN` is a number to the type checker, but not a safe integer.
  it.each([
    ['account', '', deletion],
    ['operation', 'ada', { ...deletion, operationId: '' }],
    ['time', 'ada', { ...deletion, deletedAt: Number.NaN }],
  ])('is refused without its %s', (_what, accountId, incomplete) => {
    expect(() => store.deleteTavraData(accountId, incomplete)).toThrow(
      new TypeError('deleteTavraData needs an account ID, an operation ID and a time'),
    )
  })
})
