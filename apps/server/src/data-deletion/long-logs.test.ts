/*
 * Checks that long agent logs disappear in parts small enough for one transaction, both when the
 * account goes and when it stays. Two accounts get equally long logs, so one of them shows whether
 * the deletion touches anything but its target. Fake timers drive the leftover deletion one part
 * at a time, and each step is measured by the rows that it removes.
 */
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { runSteps } from '../accounts/account-steps.ts'
import { createReceiptWriter } from '../agents/evidence/receipts/receipt-writer.ts'
import { aReceipt, aSigner } from '../agents/evidence/receipts/test/sample-receipts.ts'
import { anAuditEvent } from '../agents/test/records.ts'
import { accountSteps } from '../api/all-account-steps.ts'
import { query } from '../database/query.ts'
import { immediate } from '../database/transaction.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import { rowsNaming, twoFriends } from '../store/test/two-friends.ts'
import { createLeftoverDeletion } from './leftover-deletion.ts'
import { LongLogError } from './long-logs.ts'

/**
 * More events than `MOST_ROWS`, so deleting one account's log at once would fail the check in
 * `inSmallSteps`.
 */
const EVENTS = 5000
const RECEIPTS = 2000
/** Takes some 30 ms. */
const MOST_ROWS = 3000

let store: CiphertextStore
beforeEach(() => {
  store = twoFriends()
  const write = createReceiptWriter({ receipts: store, signer: aSigner() })
  immediate(store.db, () => {
    for (const ownerUserId of ['ada', 'bob']) {
      for (let n = 0; n < EVENTS; n++) {
        store.appendAgentAudit(ownerUserId, anAuditEvent({ id: randomUUID(), ownerUserId }))
      }
      for (let n = 0; n < RECEIPTS; n++) write(aReceipt(randomUUID(), { ownerUserId }))
    }
  })
})

const rowsLeft = () =>
  query<{ rows: number }>(
    store.db,
    `SELECT (SELECT count(*) FROM vault_agent_audit) + (SELECT count(*) FROM vault_agent_receipts)
     + (SELECT count(*) FROM vault_agent_receipt_chain) AS rows`,
  ).get()!.rows

/** Does `work`, and fails when it deletes too much for one transaction. */
function inSmallSteps<T>(work: () => T): T {
  const before = rowsLeft()
  const result = work()
  expect(before - rowsLeft()).toBeLessThan(MOST_ROWS)
  return result
}

describe('a long log is deleted in small steps', () => {
  let deletion: ReturnType<typeof createLeftoverDeletion>
  beforeEach(() => {
    // The fake timers must be in place before `start`, which sets the first timer at once.
    vi.useFakeTimers()
    deletion = createLeftoverDeletion(store.db).start()
  })
  afterEach(() => {
    deletion.stop()
    vi.useRealTimers()
  })
  // Each timer deletes one part and sets the next timer, so one call is one step, whether the
  // pause is 30 or 1000 ms.
  const goOn = () => inSmallSteps(() => vi.advanceTimersToNextTimer())

  it('after its account', () => {
    const before = rowsLeft()
    inSmallSteps(() => immediate(store.db, () => runSteps(accountSteps.deletion, store.db, 'ada', 1000)))
    expect(rowsNaming(store, 'ada')).not.toHaveProperty('accounts')
    for (let steps = 0; steps < 50; steps++) goOn()
    // Exactly half is left: ada's rows are gone and bob's are all there.
    expect(rowsLeft()).toBe(before / 2)
    expect(store.listAgentAudit('ada')).toEqual([])
    expect(rowsNaming(store, 'ada')).not.toHaveProperty('deleted_vaults')
  })

  it("before the account's vault, where the account stays", () => {
    const before = rowsLeft()
    const order = { operationId: 'op-1', deletedAt: 1000, generation: 1 }
    // The throw rolls back whatever this call deleted. That ada's log is to be emptied is
    // remembered in memory, outside the transaction, so the timers carry on with it.
    expect(() => inSmallSteps(() => store.deleteTavraData('ada', order))).toThrow(LongLogError)
    expect(store.holdsVault('ada')).toBe(true)
    for (let steps = 0; steps < 50; steps++) goOn()
    // The repetition passes because no part finds any log left, and only now does the vault go.
    expect(inSmallSteps(() => store.deleteTavraData('ada', order))).toMatchObject({ removed: true })
    expect(rowsLeft()).toBe(before / 2)

    // Once the log was empty, ada was taken off the list of accounts to empty. Later events must
    // therefore survive further steps.
    store.appendAgentAudit('ada', anAuditEvent())
    for (let steps = 0; steps < 50; steps++) goOn()
    expect(store.listAgentAudit('ada')).toHaveLength(1)
  })
})
