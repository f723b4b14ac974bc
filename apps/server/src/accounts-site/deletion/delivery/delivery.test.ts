/*
 * Runs the delivery worker against a database and pretended applications, and follows deletions
 * from the commit to the end. A test commits a deletion, creates a worker with functions that
 * answer for the applications, wakes it, and reads the state back through the coordinator. Time
 * passes only when a test moves it, so retries and alerts over many hours can be checked exactly.
 * The later tests close the worker, wake it during its work, or make the database refuse writes,
 * to show that the stored state is enough to go on from.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { runSteps } from '../../../accounts/account-steps.ts'
import { accountSteps } from '../../../api/all-account-steps.ts'
import { query } from '../../../database/query.ts'
import { immediate } from '../../../database/transaction.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { aKeyBundle, aVault } from '../../../store/test/records.ts'
import { rowsNaming } from '../../../store/test/two-friends.ts'
import type { DeletionReceipt } from '../receipts.ts'
import { type Application, type Deletions, deletes, deletions } from '../test/deletions.ts'
import type { DeletionDelivery } from './delivery.ts'

const SECOND = 1000
const HOUR = 60 * 60 * SECOND

let service: Deletions
let ada: Awaited<ReturnType<Deletions['member']>>
let worker: DeletionDelivery
let logged: ReturnType<typeof vi.spyOn>
beforeEach(async () => {
  // Only the timers are faked. The worker compares due times with the clock of the service, which
  // has to be moved as well.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  logged = vi.spyOn(console, 'error').mockReturnValue()
  service = deletions()
  ada = await service.member('ada')
})
afterEach(async () => {
  // The worker is closed before the database, since close waits for work that may still use it. A
  // test may have closed it already; a second close merely waits for the same work.
  await worker.close()
  service.close()
  logged.mockRestore()
  vi.useRealTimers()
})

/**
 * The clock moves before the timers fire. In the other order the woken worker would read the old
 * time and find nothing due. The clock jumps the whole step at once, so tests that measure seconds
 * call this once per second.
 */
async function pass(ms: number) {
  service.clock.advance(ms)
  await vi.advanceTimersByTimeAsync(ms)
}
const operation = (id: string) => service.coordinator.operation(id)!
const isGone = () => service.service.emailOf(ada.accountId) === undefined

it('deletes the account when every application has confirmed, and keeps a digest of who it was', async () => {
  service.store.enrolApp(ada.accountId, 'kol', 1)
  const { operation: begun, statusToken } = service.commit(ada)
  const accountThen: boolean[] = []
  const noting: Application = (receipt) => {
    accountThen.push(isGone())
    return deletes(receipt)
  }
  worker = service.worker({ mirel: noting, kol: noting })
  await worker.wake()
  // Two applications were asked, and the account still existed both times: it goes only when the
  // last receipt is in.
  expect(accountThen).toEqual([false, false])
  expect(isGone()).toBe(true)
  expect(rowsNaming(service.store, ada.accountId)).toEqual({})
  // With the "@" of the address, since a digest may happen to contain "ada".
  expect(rowsNaming(service.store, 'ada@')).toEqual({})

  // The account and its sessions are gone by now, so only the status token can still read the
  // result.
  const status = service.coordinator.status(begun.operationId, { statusToken })
  expect(status.state).toBe('complete')
  expect(Object.values(status.apps).map((app) => app.receipt?.result)).toEqual(['deleted', 'deleted', 'deleted'])
  expect(query(service.db, 'SELECT * FROM account_deletion_tombstones').all()).toHaveLength(1)
  // The address is free again, but a new account gets a new id.
  expect((await service.signUp('ada@example.org')).accountId).not.toBe(ada.accountId)
})

// The state is noted at the moment the other application is asked. By then this server's own part
// must be complete, since due deliveries are sorted with tavra first.
it('deletes the vault before it waits for another application', async () => {
  const { operationId } = service.commit(ada).operation
  let vaultThen: string | undefined
  worker = service.worker({
    mirel(receipt) {
      vaultThen = operation(operationId).apps.tavra?.state
      return deletes(receipt)
    },
  })
  await worker.wake()
  expect(vaultThen).toBe('complete')
})

it('deletes the data of one application, and nobody loses the account', async () => {
  const { operationId } = service.commit(ada, { action: 'tavra-data-delete' }).operation
  worker = service.worker()
  await worker.wake()
  // Only an account-delete removes the account at the end, so the session and the other membership
  // below live on.
  expect(operation(operationId)).toMatchObject({ state: 'complete', apps: { mirel: { state: 'not_targeted' } } })
  expect(service.store.sync(ada.accountId).changes).toEqual([])
  expect(service.service.describeSession(service.service.authenticate(ada.sessionToken))).toMatchObject({
    vaultInitialized: false,
  })
  expect(service.store.appMembership(ada.accountId, 'mirel')).toMatchObject({ state: 'active' })
})

it.each(['mirel-data-delete', 'tavra-data-delete', 'account-delete'] as const)(
  'comes to an end (%s) when the owner deletes the account in the ordinary way meanwhile',
  async (action) => {
    const { operationId } = service.commit(ada, { action }).operation
    // Runs the ordinary deletion steps after the commit but before any delivery, so the worker
    // meets an account that no longer exists.
    immediate(service.db, () => runSteps(accountSteps.deletion, service.db, ada.accountId, service.clock.now()))
    worker = service.worker()
    await worker.wake()
    expect(operation(operationId).state).toBe('complete')
    expect(service.alerts).toEqual([])
    expect(rowsNaming(service.store, ada.accountId)).toEqual({})
  },
)

it('comes to an end for somebody without memberships, who can no longer store a vault', async () => {
  const { accountId: userId, sessionToken } = await service.signUp('bob@example.org')
  const bob = { accountId: userId, sessionTokenHash: sha256Hex(sessionToken) }
  const { operationId } = service.commit(bob, { generations: { mirel: null, tavra: null } }).operation
  // The commit alone blocks new data; no worker exists yet.
  expect(() => service.store.putKeyBundle(userId, aKeyBundle({ userId }))).toThrow('being deleted')
  expect(() => service.store.putVault(userId, 'new', aVault({ id: 'new', userId }))).toThrow('being deleted')
  worker = service.worker()
  await worker.wake()
  expect(operation(operationId).state).toBe('complete')
})

describe('an application', () => {
  /** When the application was asked, in seconds since the commit. */
  let asked: number[]
  let operationId: string
  function answering(status: number, body?: unknown): Application {
    const start = service.clock.now()
    return () => {
      asked.push((service.clock.now() - start) / SECOND)
      // The worker treats a thrown error like status 0, so both count as unreachable.
      if (status === 0) throw new Error('unreachable')
      return { status, body }
    }
  }
  beforeEach(() => {
    asked = []
    operationId = service.commit(ada, { action: 'mirel-data-delete' }).operation.operationId
  })

  it.each([
    ['that needs time', 202, null],
    ['that is busy', 429, 'adapter_unavailable'],
    ['that is down', 503, 'adapter_unavailable'],
    ["that can't be reached", 0, 'adapter_unavailable'],
  ])('%s is asked later each time', async (_about, status, error) => {
    worker = service.worker({ mirel: answering(status) })
    await worker.wake()
    for (let passed = 0; passed < 156; passed++) await pass(SECOND)
    // The wait doubles from 5 seconds: 5, 10, 20, 40 and 80 add up to 5, 15, 35, 75 and 155. The
    // sums are exact only without random jitter. The next attempt would come at 315, long after
    // the 156 seconds.
    expect(asked).toEqual([0, 5, 15, 35, 75, 155])
    // An application that answered 202 is merely at work, so no error is kept for it.
    expect(operation(operationId)).toMatchObject({ state: 'retrying', apps: { mirel: { state: 'retrying', error } } })
    expect(service.alerts).toEqual([])
  })

  it('is asked every hour in the end, and an operator is told once', async () => {
    worker = service.worker({ mirel: answering(503) })
    await worker.wake()
    for (let passed = 0; passed < 30; passed++) await pass(HOUR)
    // The 11th wait would be 5 × 1024 = 5120 seconds and is cut to 3600. Without that limit the
    // last gaps would be longer than an hour. The first gap is 0 because the first entry of the
    // slice has nothing before it.
    const gaps = asked.slice(-5).map((at, index, all) => at - (all[index - 1] ?? at))
    expect(gaps).toEqual([0, 3600, 3600, 3600, 3600])
    // The alert is due after 24 hours, and the hours after it add no second one, since the
    // deletion is marked as alerted.
    expect(service.alerts).toEqual([{ operationId, reason: 'no_progress_24h' }])
  })

  it.each([
    ['refuses', 409, undefined, 'binding_conflict'],
    ['breaks', 500, undefined, 'binding_conflict'],
    ['answers with something else than a receipt', 200, { ok: true }, 'receipt_rejected'],
  ])('that %s is not asked again, and an operator is told', async (_about, status, body, reason) => {
    worker = service.worker({ mirel: answering(status, body) })
    await worker.wake()
    for (let passed = 0; passed < 30; passed++) await pass(HOUR)
    expect(asked).toEqual([0])
    // The stored error is binding_conflict even for a rejected receipt; only the alert tells the
    // two apart. The 30 hours also show that no_progress_24h doesn't follow for a deletion already
    // alerted.
    expect(operation(operationId)).toMatchObject({ state: 'retrying', apps: { mirel: { error: 'binding_conflict' } } })
    expect(service.alerts).toEqual([{ operationId, reason }])
  })

  // The receipt is stored before the answer arrives. The delivery is then complete, so neither the
  // postponement after 202 nor the giving up after 409 changes it, and no alert is raised.
  it.each([202, 409])('that has sent its receipt meanwhile can answer %i', async (status) => {
    worker = service.worker({
      mirel(receipt) {
        service.coordinator.submitReceipt('mirel', operationId, { version: 1, receipt })
        return { status }
      },
    })
    await worker.wake()
    expect(operation(operationId)).toMatchObject({ state: 'complete', apps: { mirel: { state: 'complete' } } })
    expect(service.alerts).toEqual([])
  })
})

it('looks for new deletions when it is woken while it waits for an application', async () => {
  const bob = await service.member('bob')
  let answer = () => {}
  const patience = new Promise<void>((resolve) => {
    answer = resolve
  })
  const first = service.commit(ada, { action: 'mirel-data-delete' }).operation.operationId
  worker = service.worker({ mirel: (receipt) => patience.then(() => deletes(receipt)) })
  const work = worker.wake()
  // The worker has already read its list of due deliveries and is held by the unanswered request.
  // Only the second look, which the next wake asks for, can find this deletion.
  const second = service.commit(bob, { action: 'tavra-data-delete' }).operation.operationId
  expect(worker.wake()).toBe(work)
  expect(operation(second).state).toBe('pending')
  answer()
  await work
  expect([operation(first).state, operation(second).state]).toEqual(['complete', 'complete'])
})

it('starts nothing once it is closed', async () => {
  service.store.enrolApp(ada.accountId, 'kol', 1)
  const { operationId } = service.commit(ada).operation
  worker = service.worker({
    mirel(receipt) {
      // Not awaited: close waits for the work under way, which itself waits for this answer.
      void worker.close()
      return deletes(receipt)
    },
    kol: deletes,
  })
  await worker.wake()
  await worker.wake()
  await pass(HOUR)
  // The answer under way was still recorded, but neither another wake nor an hour of waiting
  // started the next delivery.
  expect(operation(operationId).apps).toMatchObject({ mirel: { state: 'complete' }, kol: { state: 'pending' } })
})

describe('a database', () => {
  // SQLite still answers reads in this mode, so the worker keeps finding the delivery due and
  // fails only when it stores something.
  const refuseWrites = (refuse: boolean) => service.db.exec(`PRAGMA query_only = ${refuse}`)

  it('that refuses writes for a while only delays the deletion, without a flood of requests', async () => {
    const { operationId } = service.commit(ada, { action: 'mirel-data-delete' }).operation
    let asked = 0
    worker = service.worker({
      mirel(receipt) {
        asked++
        return deletes(receipt)
      },
    })
    refuseWrites(true)
    await expect(worker.wake()).rejects.toThrow('readonly')
    for (let passed = 0; passed < 60; passed++) await pass(SECOND)
    // The first request and one every 5 seconds for a minute make 1 + 12 = 13. The wait doesn't
    // grow, because the failed attempts couldn't be counted in the database.
    expect(asked).toBe(13)
    expect(operation(operationId).apps.mirel).toMatchObject({ state: 'pending', error: null })
    expect(service.alerts).toEqual([])

    refuseWrites(false)
    await pass(5 * SECOND)
    expect(operation(operationId).state).toBe('complete')
  })

  it('lets the next process finish a deletion, whichever transaction the last process died at', async () => {
    let survived = false
    // Each round uses a new person and lets one more transaction through than the last. The loop
    // ends with the first round in which nothing was refused, so every transaction has been the
    // fatal one once.
    for (let transactions = 0; !survived; transactions++) {
      const person = await service.member(`person-${transactions}`)
      const intent = service.intentOf(person.accountId)
      const receipts: DeletionReceipt[] = []
      const mirel: Application = (receipt) => {
        receipts.push(receipt)
        return deletes(receipt)
      }

      worker = service.worker({ mirel })
      const life = dieAfter(transactions)
      try {
        service.coordinator.commit(person, { version: 1, intent })
        await worker.wake()
      } catch {
        // The process has died, so nobody sees its errors.
      }
      // Closed while writes are still refused, so that no timer of the dead process goes on with
      // the work afterwards.
      await worker.close()
      survived = life.end()

      worker = service.worker({ mirel })
      const ended = { accountId: null, sessionTokenHash: person.sessionTokenHash }
      // In round 0 the commit itself was refused, so the session still lives and has to commit
      // anew. From round 1 on the commit is stored, and the same intent with the ended session
      // finds it again.
      const by = transactions === 0 ? person : ended
      const { operation: found, statusToken } = service.coordinator.commit(by, { version: 1, intent })
      await worker.wake()
      await pass(5 * SECOND)
      const status = service.coordinator.status(found.operationId, { statusToken })
      // If storing a receipt was refused, the application is asked again, so the last receipt it
      // made is the one that counts.
      expect(status).toMatchObject({ state: 'complete', apps: { mirel: { receipt: receipts.at(-1) } } })
      expect(rowsNaming(service.store, person.accountId)).toEqual({})
      await worker.close()
    }
  })

  /** Lets this many transactions through, then refuses writes until `end`, which returns whether none was refused. */
  function dieAfter(transactions: number) {
    // Bound before the spy replaces it, so that the mock reaches the real method and not itself.
    const exec = service.db.exec.bind(service.db)
    let left = transactions
    const spy = vi.spyOn(service.db, 'exec').mockImplementation((sql) => {
      // With 2 transactions allowed, the first two see 2 and 1, and the third sees 0 and turns
      // writes off before it begins. The count is then -1, so end returns false. Had only two
      // begun, it would be 0 and end would return true.
      if (sql === 'BEGIN IMMEDIATE' && left-- === 0) exec('PRAGMA query_only = true')
      exec(sql)
    })
    function end() {
      spy.mockRestore()
      refuseWrites(false)
      return left >= 0
    }
    return { end }
  }
})
