/*
 * Runs the sharing of single items through a CiphertextStore, from storing a share to rotating the
 * item's key. Each test starts from the fixture in `beforeEach`, then checks what the store
 * returns, what a recipient can read and which error a refused call throws. Revisions and
 * generations move separately: a revision counts the writes of one record, while a rotation lifts
 * the item's shares to one common generation. A rotation writes several records, so the refusal
 * tests also compare the stored contents before and after.
 */
import type { ItemRotationPlan } from '@orvane-tavra/web-core/records'
import { beforeEach, describe, expect, it } from 'vitest'
import { AccessDeniedError, RevisionConflictError, ShareLimitError } from '../../lib/refusals.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { anItemShare } from '../../store/test/a-share.ts'
import { anItem, aVault } from '../../store/test/records.ts'

let store: CiphertextStore

/** Ada shares her login with Ben, and with Cleo one generation later. */
beforeEach(() => {
  store = new CiphertextStore()
  store.putVault('ada', 'ada-home', aVault())
  store.putVault('ada', '__system', aVault({ id: '__system' }))
  store.putItem('ada', 'login', anItem())
  store.putItem('ada', 'keys', anItem({ id: 'keys', vaultId: '__system' }))
  // Cleo is stored before Ben although lists come ordered by recipient id, so finding Ben first in
  // a list tests the query and not the order of insertion. Her generation 2 is the highest one,
  // from which the next rotation counts on.
  store.putItemShare('ada', 'login', 'cleo', anItemShare('cleo', { generation: 2 }))
  store.putItemShare('ada', 'login', 'ben', anItemShare('ben'))
})

it('shares an item, seals it again and takes it back', () => {
  const resealed = anItemShare('ben', { revision: 2 })
  expect(store.putItemShare('ada', 'login', 'ben', resealed, 1)).toEqual({ record: resealed })
  expect(store.getSharedItem('ben', 'login')).toEqual({ share: resealed, item: anItem() })
  // The same write again still claims to replace revision 1, but revision 2 is stored by now. The
  // error carries the stored revision.
  expect(() => store.putItemShare('ada', 'login', 'ben', resealed, 1)).toThrow(new RevisionConflictError(2))

  const revoked = anItemShare('ben', { revision: 3, status: 'revoked' })
  store.putItemShare('ada', 'login', 'ben', revoked, 2)
  expect(() => store.getSharedItem('ben', 'login')).toThrow(new AccessDeniedError())
  // A revoked share stays in the owner's list with its new status. Only the recipient's access
  // ends.
  expect(store.listItemShares('ada', 'login')).toEqual([revoked, anItemShare('cleo', { generation: 2 })])
})

it.each<[string, (ownerUserId: string, itemId: string) => unknown]>([
  ['to list its shares', (owner, id) => store.listItemShares(owner, id)],
  ['to share it', (owner, id) => store.putItemShare(owner, id, 'dan', anItemShare('dan'))],
  ['to give it a new key', (owner, id) => store.commitItemShareRotation(owner, id, { item: anItem(), shares: [] })],
])('only the owner of an item outside of the internal vaults may ask %s', (_about, use) => {
  // Somebody else's item and an unknown id get the same refusal, so the answer doesn't tell
  // whether an item exists. Ownership is checked before the vault, so only the owner gets to see
  // the message about internal vaults.
  expect(() => use('ben', 'login')).toThrow(new AccessDeniedError())
  expect(() => use('ada', 'nothing')).toThrow(new AccessDeniedError())
  expect(() => use('ada', 'keys')).toThrow(new AccessDeniedError('internal vaults cannot be shared'))
})

describe('a new key for an item', () => {
  /** A plan that takes the login back from Ben and shares it with Dan. */
  const aRotation = (): ItemRotationPlan => ({
    item: anItem({ revision: 2 }),
    shares: [
      anItemShare('ben', { revision: 2, generation: 3, status: 'revoked' }),
      anItemShare('cleo', { revision: 2, generation: 3 }),
      anItemShare('dan', { generation: 3 }),
    ],
  })

  it('reaches everybody who has access afterwards, and nobody else', () => {
    const plan = aRotation()
    // Ben's share is at generation 1 and Cleo's at 2, so the next generation is 3 for both, and
    // for Dan, who had no share yet.
    expect(store.commitItemShareRotation('ada', 'login', plan)).toEqual({ generation: 3, ...plan })
    expect(() => store.getSharedItem('ben', 'login')).toThrow(new AccessDeniedError())
    // Ben's revoked share is at index 0 of the plan, so Cleo's is at 1 and Dan's at 2.
    for (const [index, recipient] of ['cleo', 'dan'].entries()) {
      expect(store.getSharedItem(recipient, 'login')).toEqual({ share: plan.shares[index + 1], item: plan.item })
    }
  })

  const denied = (message: string) => new AccessDeniedError(message)
  const everybody = denied('item rotation must advance every active share')

  // Each case spoils one thing in a plan that would pass otherwise. For the limit, Ben and Cleo
  // have rows already, so Dan and 1998 more would make 2001, one over the 2000 that are possible.
  // In the last case Dan has no row, so his stored revision counts as 0, and the error reports
  // that.
  it.each<[string, (plan: ItemRotationPlan) => unknown, Error]>([
    ['without the item', (plan) => Object.assign(plan, { item: null }), denied('invalid item rotation plan')],
    ['without shares', (plan) => Object.assign(plan, { shares: {} }), denied('invalid item rotation plan')],
    ['without somebody who had access', (plan) => plan.shares.shift(), everybody],
    [
      'with somebody who stays at an old generation',
      (plan) => Object.assign(plan.shares[1]!, { generation: 2 }),
      everybody,
    ],
    [
      'with somebody twice',
      (plan) => plan.shares.push(anItemShare('dan', { revision: 2, generation: 3 })),
      denied('item rotation must name each recipient once'),
    ],
    [
      'with a new share of an old generation',
      (plan) => Object.assign(plan.shares[2]!, { generation: 2 }),
      denied('stale item-share generation'),
    ],
    [
      'without an envelope for somebody who keeps access',
      (plan) => Object.assign(plan.shares[1]!, { envelope: null }),
      denied('active item share requires a new envelope'),
    ],
    [
      'with more people than an item can be shared with',
      (plan) => plan.shares.push(...Array.from({ length: 1998 }, (_, n) => anItemShare(`p${n}`, { generation: 3 }))),
      new ShareLimitError("This item was shared with 2000 people, and can't be shared with more."),
    ],
    ['made from an older item', (plan) => Object.assign(plan.item, { revision: 1 }), new RevisionConflictError(1)],
    [
      'made from an older share',
      (plan) => Object.assign(plan.shares[2]!, { revision: 2 }),
      new RevisionConflictError(0),
    ],
  ])('is refused whole %s', (_about, spoil, refusal) => {
    // Reads both what Ada's sync returns and the item's shares, so a write left over from a
    // refused rotation would show in either.
    const contents = () => [store.sync('ada'), store.listItemShares('ada', 'login')]
    const before = contents()
    const plan = aRotation()
    spoil(plan)
    expect(() => store.commitItemShareRotation('ada', 'login', plan)).toThrow(refusal)
    expect(contents()).toEqual(before)
  })
})
