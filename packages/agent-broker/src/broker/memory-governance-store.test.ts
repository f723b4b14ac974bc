/*
 * Exercises the in-memory store through its whole cycle: a grant is put in, uses are reserved
 * against its revision, and approvals are requested, decided and consumed. The clock stands still
 * at `NOW`, so times can be compared exactly. Each test builds its own store, so ordinals and
 * approval ids start afresh.
 */
import { expect, it } from 'vitest'
import { type ApprovalBinding, approvalBinding, MemoryGovernanceStore } from '../index.ts'
import { aGrant, aRequest, NOW } from './test/a-broker.ts'

const use = { grantId: 'grant-1', expectedRevision: 1, operation: 'USE' } as const

async function aStore(change: Parameters<typeof aGrant>[0] = {}) {
  const store = new MemoryGovernanceStore({ clock: () => new Date(NOW) })
  await store.putGrant(aGrant(change))
  return store
}

function bindingOf(runId: string): Promise<ApprovalBinding> {
  const { operation, target, purpose, context } = aRequest()
  return approvalBinding({ grant: aGrant(), context: { ...context, runId }, operation, target, purpose })
}

it('counts uses one by one, and gives each grant revision to one of them', async () => {
  const store = await aStore()
  // Both calls expect revision 1. The first raises it to 2, so the second fails instead of
  // counting a use against a grant it hasn't seen.
  const results = await Promise.allSettled([store.reserveUse(use), store.reserveUse(use)])
  expect(results).toMatchObject([
    { value: { useOrdinal: 1, reservationId: 'use-grant-1-1', approvalConsumed: false, grant: { revision: 2 } } },
    { reason: { message: 'grant changed before execution' } },
  ])
  await store.reserveUse({ ...use, expectedRevision: 2 })
  expect(await store.reserveUse({ ...use, expectedRevision: 3 })).toMatchObject({ reservationId: 'use-grant-1-3' })
  // Revision 4 is the right one after three uses, so this refusal comes from the limit of three
  // and not from a stale revision.
  await expect(store.reserveUse({ ...use, expectedRevision: 4 })).rejects.toThrow('grant exhausted before execution')
})

// The columns are the change to the grant, the change to the use, and the refusal. An expiry equal
// to the present moment already counts as expired.
it.each([
  ['of a grant that isn’t there', {}, { grantId: 'other' }, 'grant not found'],
  ['of a revoked grant', { status: 'revoked' }, {}, 'grant revoked before execution'],
  ['of a grant that expires now', { expiresAt: NOW }, {}, 'grant expired before execution'],
  ['that needs an approval', {}, { operation: 'REVEAL' }, 'approval required'],
] as const)('refuses a use %s, and changes nothing', async (_which, grant, change, refusal) => {
  const store = await aStore(grant)
  await expect(store.reserveUse({ ...use, ...change })).rejects.toThrow(refusal)
  // Compared with a freshly built grant, so a refused use that raised the revision or the count
  // would show.
  expect(await store.getGrant('grant-1')).toEqual(aGrant(grant))
})

it('takes the approval of a use with the use', async () => {
  const store = await aStore({ approvalMode: 'per_use' })
  await expect(store.reserveUse(use)).rejects.toMatchObject({ code: 'approval_required' })
  const binding = await bindingOf('run-1')
  // Asking twice for the same binding yields one approval, so a repeated request doesn't put a
  // second question to the owner.
  const [{ id: approvalId }, again] = await Promise.all([
    store.requestApproval(binding),
    store.requestApproval(binding),
  ])
  expect(again.id).toBe(approvalId)
  await expect(store.reserveUse({ ...use, approvalId })).rejects.toThrow('approval is not approved')

  expect(await store.decideApproval(approvalId, 'approve')).toMatchObject({ status: 'approved', decidedAt: NOW })
  // Revision 1 still fits here: neither the two refusals nor the owner's decision changed the
  // grant.
  expect(await store.reserveUse({ ...use, approvalId })).toMatchObject({ approvalConsumed: true })
  expect(await store.findApproval(binding)).toMatchObject({ status: 'consumed', consumedAt: NOW })
})

it('denies whatever the owner doesn’t approve, once', async () => {
  const store = await aStore()
  await store.requestApproval(await bindingOf('run-1'))
  expect(await store.requestApproval(await bindingOf('run-2'))).toMatchObject({ id: 'approval-2' })
  // Only the exact word `approve` approves; `yes` is taken as a denial. The other run had its own
  // binding and so got a second approval.
  expect(await store.decideApproval('approval-2', 'yes')).toMatchObject({
    status: 'denied',
    decidedBy: 'human-reviewer',
  })
  await expect(store.decideApproval('approval-2', 'approve')).rejects.toThrow('approval already decided')
  await expect(store.decideApproval('approval-3', 'approve')).rejects.toThrow('approval not found')
})

it('keeps its records to itself', async () => {
  const store = await aStore()
  const grant = await store.getGrant('grant-1')
  grant!.maxUses = 1000
  const revoked = await store.revokeGrant('grant-1')
  // The limit is still 3, so the 1000 written to the fetched grant never reached the store.
  // Revoking raises the revision as a use does, which makes reservations that expect the old one
  // stale.
  expect(revoked).toMatchObject({ status: 'revoked', revision: 2, maxUses: 3 })
  revoked.status = 'active'
  expect(await store.getGrant('grant-1')).toMatchObject({ status: 'revoked' })
  await expect(store.putGrant(aGrant({ maxUses: 0 }))).rejects.toThrow('maxUses must be a positive integer')
})
