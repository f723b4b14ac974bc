/*
 * Searches at random for a sequence of store operations that leaves a grant with more power than
 * it had, or than its parent has. Every round empties the table, stores two grants without a
 * parent and runs a series of steps through the real store and database. Each step lists the
 * grants before and after one operation, and `findWider` compares the two lists; a refusal is a
 * normal outcome, any other error fails the test. All choices draw on one seeded generator, so a
 * failing sequence comes back on the next run, while an added or removed draw changes everything
 * after it.
 */
import { inspect } from 'node:util'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { immediate } from '../../../database/transaction.ts'
import { AccessDeniedError, RevisionConflictError } from '../../../lib/refusals.ts'
import { itemIsInVault } from '../../../records/targets.ts'
import { ValidationError } from '../../../validate/checks.ts'
import { adaAndBob } from '../../test/ada-and-bob.ts'
import { aGrant } from '../../test/records.ts'
import { assertLineageLive, buildChildGrant, ChildGrantError, grantLineage } from '../lineage/child-grants.ts'
import { createGrantStore } from './grant-store.ts'
import { MOMENTS, NOW, powersOf, RUNS, SITES, spendingOf } from './test/grant-powers.ts'

const SEED = 20_270_101
const ROUNDS = 150
/**
 * With 150 rounds this makes 9,000 steps in all.
 */
const STEPS = 60

/** What is sent in each field, good or bad. */
const VALUES: Record<string, readonly unknown[]> = {
  agentId: ['bot', 'eve'],
  target: [
    { type: 'item', id: 'login-1' },
    { type: 'item', id: 'login-2' },
    { type: 'vault', id: 'home' },
  ],
  operations: [['USE'], ['EDIT'], ['USE', 'EDIT'], ['EDIT', 'USE', 'SHARE']],
  purpose: ['Read the invoices', 'Pay the invoices'],
  expiresAt: [null, ...MOMENTS],
  maxUses: [1, 2, 3, 5, 8],
  usedCount: [0, 1],
  approvalMode: ['none', 'per_use'],
  status: ['active', 'active', 'active', 'revoked'],
  category: [undefined, 'read', 'money'],
  allowedHosts: [undefined, ['example.org'], ['*.example.org'], ['*.a.example.org'], ['a.example.org', 'example.com']],
  allowedOrigins: [undefined, ...SITES.map((site) => [site]), SITES],
  spendPerUseCents: [undefined, 0, 10, 20, 50],
  unmetered: [undefined, true, false],
  dailySpendLimitCents: [undefined, 0, 10, 20, 50],
  signedUse: [undefined, true, false],
  missionBudgetCents: [undefined, 0, 10, 20, 50],
  parentGrantId: [undefined, 'grant-0', 'grant-1'],
  taskRunId: [undefined, ...RUNS],
  delegationDepth: [undefined, 1, 2],
  delegationReceiptId: [undefined, 'receipt-1'],
}

/**
 * These are the only fields besides the run that a request for a child varies; the values come
 * from `VALUES` as well.
 */
const ASKED_FOR_A_CHILD = ['target', 'operations', 'expiresAt', 'maxUses', 'approvalMode', 'allowedHosts']

const FIRST_LIMITS: readonly Partial<AccessGrant>[] = [
  {},
  { allowedHosts: ['*.example.org', 'example.com'], maxUses: 8 },
  { allowedOrigins: SITES, approvalMode: 'per_use', expiresAt: MOMENTS[2] },
  { unmetered: undefined, spendPerUseCents: 20, dailySpendLimitCents: 50 },
  { unmetered: undefined, spendPerUseCents: 10, signedUse: true, missionBudgetCents: 20 },
]

const { db } = adaAndBob()
/**
 * The clock stands still, so no grant expires merely because the test takes time.
 */
const grants = createGrantStore(db, () => NOW)
const itemInVault = (itemId: string, vaultId: string) => itemIsInVault(db, 'ada', itemId, vaultId)

const random = randomNumbers(SEED)
/**
 * The generator stays below 1, so the index stays below the length; the list must not be empty. A
 * repeated value is drawn more often: `status` gives 'active' three times in four.
 */
const oneOf = <T>(values: readonly T[]): T => values[Math.floor(random() * values.length)]!
/**
 * Draws two names, and then a value for each. If both names are the same, the later value wins and
 * just one field changes.
 */
const randomFields = (names: readonly string[]) =>
  Object.fromEntries([oneOf(names), oneOf(names)].map((name) => [name, oneOf(VALUES[name]!)]))

/** Each tries one change of a grant and returns what it has sent. */
const STEP = {
  update(grant: AccessGrant, all: AccessGrant[]) {
    // Sometimes the record of another grant is sent under this one's id.
    const record = random() < 0.1 ? oneOf(all) : grant
    // Revision and use count come from the grant being updated, even when the other fields are
    // those of another grant. Otherwise many updates would fail on these two and never reach the
    // rules about narrowing.
    const { id, revision, usedCount } = grant
    const fields = randomFields(Object.keys(VALUES))
    grants.put('ada', { ...record, id, usedCount, ...fields, revision: revision + 1 } as AccessGrant, revision)
    return { recordOf: record.id, ...fields }
  },
  handOn(grant: AccessGrant, all: AccessGrant[]) {
    // In about three of ten cases only the run is sent; spreading `false` adds nothing.
    const fields = { runId: oneOf(RUNS), ...(random() < 0.7 && randomFields(ASKED_FOR_A_CHILD)) }
    const request = { version: 1, parentGrantId: grant.id, expectedRevision: 1, childAgentUid: 'sub', ...fields }
    // Rows are not deleted within a round and the list includes revoked grants, so its length
    // gives an unused id: after grant-0 and grant-1 comes grant-2.
    const names = { id: `grant-${all.length}`, receiptId: `receipt-${all.length}`, agentId: 'sub' }
    const child = buildChildGrant(grant, request, { ...names, now: NOW, itemInVault })
    // `putChild` refuses to work outside an open transaction.
    immediate(db, () => grants.putChild('ada', child))
    return { child: child.id, ...fields }
  },
  // A grant that is revoked or used up gives null here, not an error, so the step then returns
  // undefined.
  use: (grant: AccessGrant) => grants.countUse(grant, grant.updatedAt)?.usedCount,
  revoke: (grant: AccessGrant) => grants.revoke('ada', grant.id).record.status,
}

it('no sequence of updates, delegations, uses and revocations widens a grant', () => {
  const accepted = { update: 0, handOn: 0, use: 0, revoke: 0 }

  for (let round = 0; round < ROUNDS; round += 1) {
    // The rounds share one database, and the ids start again at grant-0.
    db.exec('DELETE FROM vault_access_grants')
    for (const id of ['grant-0', 'grant-1']) {
      const target = oneOf(VALUES.target!) as AccessGrant['target']
      grants.put('ada', aGrant({ id, target, operations: ['USE', 'EDIT'], ...oneOf(FIRST_LIMITS) }))
    }
    // Kept as text, so that a failure can print the start and the steps that led to it.
    const history = [inspect(grants.list('ada'))]

    for (let step = 0; step < STEPS; step += 1) {
      const before = grants.list('ada')
      const grant = oneOf(before)
      // Revocation is final and spreads to children, so it is kept rare, or a round would soon
      // have nothing left to try. Of the other steps three in five are updates. About 270
      // revocations are to be expected in 9,000 steps.
      const kind = random() < 0.03 ? 'revoke' : oneOf(['update', 'update', 'update', 'handOn', 'use'] as const)
      try {
        // The step runs while the text is being built. If it is refused, nothing is added to the
        // history and nothing is counted.
        history.push(`${kind} ${grant.id}: ${inspect(STEP[kind](grant, before), { breakLength: Infinity })}`)
        accepted[kind] += 1
      } catch (error) {
        if (!isRefusal(error)) throw error
      }
      // This also runs after a refusal, which must not have left a wider grant behind.
      const finding = findWider(before, grants.list('ada'))
      if (finding) expect.fail([finding, ...history].join('\n'))
    }
  }
  // The search means nothing unless it gets somewhere.
  expect(Math.min(...Object.values(accepted))).toBeGreaterThan(100)
})

function findWider(before: AccessGrant[], after: AccessGrant[]): string | undefined {
  for (const grant of after) {
    const former = before.find(({ id }) => id === grant.id)
    // The parent is taken from the later list, so a child is measured against what its parent
    // allows now.
    const parent = after.find(({ id }) => id === grant.parentGrantId)
    if (!former && !parent) return `${grant.id} is new and has no parent`

    // A child that is new in this step has no former state and is only compared with its parent.
    const gained = former ? [...beyond(powersOf, grant, former), ...beyond(spendingOf, grant, former)] : []
    if (gained.length > 0) return `${grant.id} has gained: ${gained}`
    // A child that its lineage no longer lets anyone use may keep wider fields on record, so only
    // a live one is compared.
    const more = parent && isLive(grant) ? beyond(powersOf, grant, parent) : []
    if (more.length > 0) return `${grant.id} can be used for more than its parent: ${more}`
  }
  return undefined
}

/**
 * Powers are strings and can be compared by value. An empty result means that the grant allows
 * nothing beyond the limit; allowing less is fine.
 */
function beyond(powers: (grant: AccessGrant) => string[], grant: AccessGrant, limit: AccessGrant): string[] {
  const allowed = powers(limit)
  return powers(grant).filter((power) => !allowed.includes(power))
}

/**
 * Reads the lineage from the store as it is now, so it has to run before the next step changes it.
 */
function isLive(grant: AccessGrant): boolean {
  try {
    assertLineageLive(grantLineage({ getAgentGrant: grants.get }, 'ada', grant), NOW, itemInVault)
    return true
  } catch (error) {
    if (!isRefusal(error)) throw error
    return false
  }
}

function isRefusal(error: unknown): boolean {
  return [AccessDeniedError, RevisionConflictError, ValidationError, ChildGrantError].some(
    (type) => error instanceof type,
  )
}

/** Returns the same numbers between 0 and 1 for the same seed. */
function randomNumbers(seed: number): () => number {
  let state = seed
  return () => {
    // Wraps the sum to 32 bits, so the state never grows beyond what the bit operations can hold.
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    // `>>> 0` makes the number unsigned, at most 4,294,967,295. Divided by 4,294,967,296 it stays
    // below 1, as `oneOf` needs.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
