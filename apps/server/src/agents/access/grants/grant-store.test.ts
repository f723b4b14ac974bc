/*
 * Runs the grant store on a fresh database with the accounts of Ada and Bob, and with a clock that
 * the tests move by hand. Owners write grants with put, which compares revisions, while what an
 * agent hands on goes through putChild inside a transaction. Revocations and counted uses then
 * change those records, and the tests read them back to see that a refused call left nothing
 * behind. Grants below a revoked one have to end with it, however long the chain is.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it } from 'vitest'
import { cpuMsOf } from '../../../../../../packages/local-agents/test/cpu-time.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { immediate } from '../../../database/transaction.ts'
import { finish } from '../../../lib/steps.ts'
import { adaAndBob } from '../../test/ada-and-bob.ts'
import { aGrant } from '../../test/records.ts'
import { createGrantStore, type GrantFilter, type GrantStore, revokeAllGrants } from './grant-store.ts'

const NOON = Date.parse('2027-01-01T12:00:00.000Z')

/**
 * The store reads this through the function it is given, so assigning to it moves the time of
 * later writes without a new store.
 */
let clock: number
let db: Database
let grants: GrantStore

beforeEach(() => {
  clock = NOON
  db = adaAndBob().db
  grants = createGrantStore(db, () => clock)
})

/**
 * Sets together the fields that mark a grant as handed on. The depth stays 1 even for a grant
 * further down, since the tests find their way by parentGrantId alone. A test can replace any
 * field through the last argument.
 */
const aChild = (id: string, parentGrantId: string, over: Partial<AccessGrant> = {}) =>
  aGrant({ id, parentGrantId, taskRunId: 'run-1', delegationDepth: 1, delegationReceiptId: `receipt-${id}`, ...over })

/**
 * Opens the transaction that putChild insists on, and stores all the children in that one.
 */
function handOn(...children: AccessGrant[]) {
  immediate(db, () => {
    for (const child of children) grants.putChild('ada', child)
  })
}

const statusOf = (id: string) => grants.get('ada', id)?.status

describe('a grant', () => {
  it('is stored as it was written and read by its owner alone', () => {
    expect(grants.put('ada', aGrant())).toEqual({ record: aGrant() })
    expect(grants.get('ada', 'grant-1')).toEqual(aGrant())
    expect(grants.get('bob', 'grant-1')).toBeNull()
    expect(grants.list('bob')).toEqual([])
  })

  // Each row changes an otherwise acceptable grant, so the message shows which check refused it. A
  // run without a parent is enough to be treated as handed on, and without the unmetered flag a
  // new grant needs an amount.
  it.each<[string, Partial<AccessGrant>, string]>([
    ['of somebody else', { ownerUserId: 'bob' }, 'access denied'],
    ["on another account's item", { target: { type: 'item', id: 'bobs-login' } }, 'grant target is unavailable'],
    ["on another account's vault", { target: { type: 'vault', id: 'bobs-home' } }, 'access denied'],
    ['on an internal vault', { target: { type: 'vault', id: '__sharing' } }, 'internal vaults cannot be shared'],
    ['on an item in one', { target: { type: 'item', id: 'sharing-keys' } }, 'internal vaults cannot be shared'],
    ['that has already been used', { usedCount: 1 }, 'new grant must start unused'],
    ['that says it was handed on', aChild('grant-1', 'grant-0'), 'child grants require delegation'],
    ['that only names a run', { taskRunId: 'run-1' }, 'child grants require delegation'],
    ['at revision 2', { revision: 2 }, 'revision conflict'],
    ['without an amount', { unmetered: undefined }, 'spendPerUseCents must be positive for a new grant'],
    ['with half a cent', { spendPerUseCents: 0.5 }, 'spend must be whole AUD cents between 0 and 1000000000'],
  ])('is refused when it is new and %s', (_case, over, refusal) => {
    expect(() => grants.put('ada', aGrant(over))).toThrow(refusal)
    expect(grants.list('ada')).toEqual([])
  })

  it('can be narrowed from its current revision only, and never counts its own uses', () => {
    grants.put('ada', aGrant())
    // A change has to carry the revision after the stored one, and the last argument of put names
    // the revision that the writer had read. Here that is 2 over 1.
    const next = aGrant({ revision: 2, maxUses: 3 })

    expect(() => grants.put('ada', next, null)).toThrow('revision conflict')
    expect(() => grants.put('ada', { ...next, usedCount: 1 }, 1)).toThrow('grant use count is server managed')
    expect(() => grants.put('ada', { ...next, maxUses: 6 }, 1)).toThrow('grant maxUses can only decrease')
    expect(grants.get('ada', 'grant-1')).toEqual(aGrant())

    grants.put('ada', next, 1)
    expect(grants.get('ada', 'grant-1')).toEqual(next)
    // The stored grant is at 2 by now, so a writer who still builds on 1 is refused instead of
    // overwriting the newer record.
    expect(() => grants.put('ada', { ...next, revision: 2 }, 1)).toThrow('revision conflict')
  })

  it("can't take the id of another account's grant", () => {
    grants.put('ada', aGrant())
    // The target is Bob's own, so only the id can be the reason for the refusal. Ids are unique
    // across accounts.
    const bobs = aGrant({ ownerUserId: 'bob', target: { type: 'item', id: 'bobs-login' } })

    expect(() => grants.put('bob', bobs)).toThrow('id is unavailable')
    expect(grants.get('ada', 'grant-1')).toEqual(aGrant())
  })

  it('can still be revoked when its item is deleted', () => {
    grants.put('ada', aGrant())
    // Marks the item as deleted behind the store's back. Ending access must not depend on whether
    // its target still exists, or the owner could no longer revoke the grant.
    db.exec(`UPDATE vault_items SET record_json = '{"deleted":true}' WHERE id = 'login-1'`)

    grants.put('ada', aGrant({ revision: 2, status: 'revoked' }), 1)
    expect(statusOf('grant-1')).toBe('revoked')
  })
})

it('lists what changed last first, and grants of the same moment by their ids', () => {
  for (const id of ['b', 'a', 'c']) grants.put('ada', aGrant({ id }))
  clock += 1
  // Only b is written a millisecond later, so it leads the list. The other two share one moment,
  // and their ids decide.
  grants.put('ada', aGrant({ id: 'b', revision: 2, maxUses: 1 }), 1)

  expect(grants.list('ada').map(({ id }) => id)).toEqual(['b', 'a', 'c'])
})

describe('what an agent hands on', () => {
  it('is stored only inside the transaction that checks it, and only once', () => {
    grants.put('ada', aGrant())
    const child = aChild('child', 'grant-1')

    expect(() => grants.putChild('ada', child)).toThrow('delegation transaction required')
    // Being inside a transaction isn't enough: a grant that doesn't name a parent is refused here
    // as well.
    expect(() => handOn(aGrant({ id: 'child' }))).toThrow('delegation transaction required')
    handOn(child)
    expect(() => handOn(child)).toThrow('grant already exists')
    expect(grants.get('ada', 'child')).toEqual(child)
  })

  it.each<[string, () => unknown]>([
    ['revokes the grant', () => grants.revoke('ada', 'grant-1')],
    ['writes it as revoked', () => grants.put('ada', aGrant({ revision: 2, status: 'revoked', updatedAt: ONE }), 1)],
  ])('ends in the same moment when the owner %s', (_how, revoke) => {
    grants.put('ada', aGrant())
    grants.put('ada', aGrant({ id: 'other' }))
    // The active grant below the revoked child shows that the walk down doesn't stop at a grant
    // that has already ended. The tree under the other grant has to stay as it is.
    handOn(
      aChild('child', 'grant-1'),
      aChild('revoked-child', 'grant-1', { status: 'revoked' }),
      aChild('below-revoked', 'revoked-child'),
      aChild('others-child', 'other'),
    )
    // Revoking takes its time from the clock, while the written record brings its own, so both
    // cases end up with the same updatedAt.
    clock = Date.parse(ONE)
    revoke()

    expect(statusOf('grant-1')).toBe('revoked')
    expect(grants.get('ada', 'child')).toEqual(aChild('child', 'grant-1', { ...revokedAt(ONE), revision: 2 }))
    expect(statusOf('below-revoked')).toBe('revoked')
    // It had ended before, so it isn't written again and keeps its first revision.
    expect(grants.get('ada', 'revoked-child')?.revision).toBe(1)
    expect(statusOf('other')).toBe('active')
    expect(statusOf('others-child')).toBe('active')
  })
})

describe('a use', () => {
  it('is counted on the grant that was read, as long as it has one left', () => {
    grants.put('ada', aGrant({ maxUses: 2 }))
    grants.put('ada', aGrant({ id: 'other' }))
    const used = grants.countUse(grants.get('ada', 'grant-1')!, ONE)
    expect(used).toEqual(aGrant({ maxUses: 2, usedCount: 1, revision: 2, updatedAt: ONE }))
    expect(grants.get('ada', 'grant-1')).toEqual(used)
    expect(grants.get('ada', 'other')).toEqual(aGrant({ id: 'other' }))

    // The stored grant is at revision 2 after the first use. A record read before that, or one
    // that names another owner, gets null and uses nothing up, so the second of the two uses is
    // still there afterwards.
    expect(grants.countUse({ ...used!, revision: 1 }, ONE)).toBeNull()
    expect(grants.countUse({ ...used!, ownerUserId: 'bob' }, ONE)).toBeNull()
    expect(grants.countUse(used!, ONE)?.usedCount).toBe(2)
    // This record is current, so what refuses it is the count, 2 of 2.
    expect(grants.countUse(grants.get('ada', 'grant-1')!, ONE)).toBeNull()
  })

  it('is not counted on a revoked grant', () => {
    grants.put('ada', aGrant())
    // Takes the record as the revocation returned it, with its current revision, so that null can
    // only come from the status and not from an outdated read.
    const { record } = grants.revoke('ada', 'grant-1')
    expect(grants.countUse(record, ONE)).toBeNull()
    expect(grants.get('ada', 'grant-1')).toEqual(record)
  })
})

it('finds the grants under an agent’s name, also revoked ones when asked', () => {
  for (const id of ['a', 'b', 'c']) grants.put('ada', aGrant({ id }))
  grants.put('ada', aGrant({ id: 'others', agentId: 'other' }))
  grants.put('bob', aGrant({ id: 'bobs', ownerUserId: 'bob', target: { type: 'vault', id: 'bobs-home' } }))
  clock += 1
  grants.revoke('ada', 'b')
  // Reading comes in steps, and finish runs them to the end and returns the grants. Leaving out
  // withRevoked includes revoked ones.
  const found = (filter: GrantFilter) => finish(grants.read('ada', filter)).map(({ id }) => id)
  expect(found({ agentId: 'bot', withRevoked: false })).toEqual(['a', 'c'])
  expect(found({ agentId: 'bot' })).toEqual(['b', 'a', 'c'])
  expect(found({})).toEqual(['b', 'a', 'c', 'others'])
})

it('counts what was handed on since then, without what was used and has ended', () => {
  const before = '2027-01-01T11:59:59.999Z'
  grants.put('ada', aGrant())
  grants.put('ada', aGrant({ id: 'other' }))
  handOn(
    aChild('child', 'grant-1'),
    aChild('below', 'child'),
    aChild('revoked', 'grant-1', { status: 'revoked' }),
    aChild('earlier', 'grant-1', { createdAt: before }),
    aChild('below-earlier', 'earlier'),
    aChild('others-child', 'other'),
  )
  // The time itself is excluded: the children were created at noon, so they count from a
  // millisecond earlier but not from noon. For Bob, Ada's grant has nothing below it, and he gets
  // 0 and no error.
  const count = (since = before) => grants.countBelow('ada', 'grant-1', since)
  expect([count(), count('2027-01-01T12:00:00.000Z'), grants.countBelow('bob', 'grant-1', before)]).toEqual([3, 0, 0])

  // One use changes nothing as long as more are left.
  grants.countUse(aChild('below', 'child'), ONE)
  expect(count()).toBe(3)
  for (const { id, revision } of grants.list('ada')) {
    // Lowers the limit to the one use already made, which leaves none, so the count falls from 3
    // to 2. That also shows that grants two levels down are counted. Unlike a new grant, one that
    // was handed on and is already stored may be changed through put.
    if (id === 'below') grants.put('ada', { ...grants.get('ada', id)!, maxUses: 1, revision: revision + 1 }, revision)
  }
  expect(count()).toBe(2)
})

/**
 * An hour after the clock's start, so a record changed at this time can be told from one left as
 * it was created. The tests above read it only when they run, after the whole module has loaded.
 */
const ONE = '2027-01-01T13:00:00.000Z'
const revokedAt = (updatedAt: string) => ({ status: 'revoked' as const, updatedAt })

describe('a revocation', () => {
  it('answers with the grant, and changes it only the first time', () => {
    grants.put('ada', aGrant())
    clock = Date.parse(ONE)
    const revoked = aGrant({ ...revokedAt(ONE), revision: 2 })

    expect(grants.revoke('ada', 'grant-1')).toEqual({ record: revoked })
    clock += 1000
    // Although the clock has moved on, the answer keeps the time and revision of the first
    // revocation, so repeating the call is harmless.
    expect(grants.revoke('ada', 'grant-1')).toEqual({ record: revoked })
    expect(() => grants.revoke('bob', 'grant-1')).toThrow('grant unavailable')
  })

  it('repeated after a child was left active takes the child as well', () => {
    grants.put('ada', aGrant())
    grants.revoke('ada', 'grant-1')
    handOn(aChild('child', 'grant-1'))

    // The grant itself has nothing left to change, but the call must still look below it, or the
    // child would stay active.
    grants.revoke('ada', 'grant-1')
    expect(statusOf('child')).toBe('revoked')
  })

  it('keeps what the columns say equal to the record', () => {
    grants.put('ada', aGrant())
    grants.revoke('ada', 'grant-1')

    // The SQL that looks for ended grants reads the status column and not the record, so the two
    // must change together.
    const columns = query<object>(db, 'SELECT status, revision, updated_at FROM vault_access_grants').get()
    expect({ ...columns }).toEqual({ status: 'revoked', revision: 2, updated_at: '2027-01-01T12:00:00.000Z' })
  })

  it('of everything returns how many grants were active, and leaves those of other accounts', () => {
    for (const id of ['a', 'b', 'c']) grants.put('ada', aGrant({ id }))
    grants.put('bob', aGrant({ id: 'bobs', ownerUserId: 'bob', target: { type: 'vault', id: 'bobs-home' } }))
    grants.revoke('ada', 'a')

    // Only b and c count, since a had been revoked before.
    expect(revokeAllGrants(db, 'ada', ONE)).toBe(2)
    expect(grants.get('ada', 'b')).toEqual(aGrant({ id: 'b', ...revokedAt(ONE), revision: 2 }))
    expect(revokeAllGrants(db, 'ada', ONE)).toBe(0)
    expect(grants.get('bob', 'bobs')?.status).toBe('active')
  })

  it('follows a chain of 10,000 grants, and 10,000 revocations of single grants, in a moment', async () => {
    // One transaction holds all 20,000 grants, as putChild needs one anyway. Each link hangs under
    // the one before it, so revoking link-0 has to reach 9,999 grants, one level at a time.
    immediate(db, () => {
      grants.put('ada', aGrant({ id: 'link-0' }))
      for (let link = 1; link < 10_000; link += 1) grants.putChild('ada', aChild(`link-${link}`, `link-${link - 1}`))
      for (let single = 0; single < 10_000; single += 1) grants.put('ada', aGrant({ id: `single-${single}` }))
    })
    function revokeThem() {
      immediate(db, () => {
        for (let single = 0; single < 10_000; single += 1) grants.revoke('ada', `single-${single}`)
      })
      grants.revoke('ada', 'link-0')
    }

    // If each looked at all the others, this would take minutes.
    expect(await cpuMsOf(revokeThem)).toBeLessThan(10_000)
    // Nothing is left to revoke, so the calls above reached the last link and every single grant.
    expect(revokeAllGrants(db, 'ada', ONE)).toBe(0)
  })
})
