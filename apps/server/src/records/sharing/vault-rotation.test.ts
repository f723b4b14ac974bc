/*
 * Tests the rotation of a whole vault: one plan replaces the vault, its live items, the
 * memberships, the envelopes and the item shares together. `aVaultRotation` makes a plan from what
 * is stored, with the member who leaves as its argument, and `rotate` commits it for Ada's home
 * vault. The first tests follow rotations that succeed or meet a change on the way. The table at
 * the end spoils a good plan in one way after another, and checks both the refusal and that the
 * tables stay as they were.
 */
import type { ItemRecord, VaultRotationPlan } from '@orvane-tavra/web-core/records'
import { beforeEach, describe, expect, it } from 'vitest'
import { AccessDeniedError, RevisionConflictError } from '../../lib/refusals.ts'
import { finish } from '../../lib/steps.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { aMembership, anItemShare, aVaultKeyEnvelope, aVaultRotation } from '../../store/test/a-share.ts'
import { anItem, aVault } from '../../store/test/records.ts'

let store: CiphertextStore

/** Ada shares her home vault with Ben and Cleo, and the login in it with Ben and Dan. */
beforeEach(() => {
  store = new CiphertextStore()
  store.putVault('ada', 'ada-home', aVault())
  for (const id of ['login', 'mail', 'old']) store.putItem('ada', id, anItem({ id }))
  // A tombstone of a client that left the ciphertext in it.
  const tombstone = { ...anItem({ id: 'old', revision: 2 }), deleted: true } as unknown as ItemRecord
  // The tombstone is revision 2 of the item, so a rotation that rewrites it makes revision 3.
  store.putItem('ada', 'old', tombstone, 1)
  for (const member of ['ben', 'cleo']) {
    store.commitVaultShare('ada', 'ada-home', aMembership(member), aVaultKeyEnvelope(member))
  }
  for (const recipient of ['ben', 'dan']) store.putItemShare('ada', 'login', recipient, anItemShare(recipient))
})

const rotate = (plan: VaultRotationPlan) => store.commitVaultRotation('ada', 'ada-home', plan)

it('shuts out the member who leaves, and gives everybody else new keys to all that this member could open', () => {
  const plan = aVaultRotation(store, 'ben')
  // Taken right before the rotation, so that the sync further down returns only what the rotation
  // wrote.
  const { cursor } = store.sync('ada')
  expect(rotate(plan)).toEqual({
    generation: 2,
    vault: plan.vault,
    items: plan.items,
    itemShares: plan.itemShares,
  })

  // Ben could open the login in two ways, as a member of the vault and by a share of the item. The
  // rotation has to close both.
  expect(() => store.getSharedVaultSnapshot('ben', 'ada-home')).toThrow(new AccessDeniedError())
  expect(() => store.getSharedItem('ben', 'login')).toThrow(new AccessDeniedError())
  // Dan isn't a member of the vault, but his share of the login moves along to the new generation,
  // with the item's new revision.
  expect(store.getSharedItem('dan', 'login')).toMatchObject({ share: { generation: 2 }, item: { revision: 2 } })

  // The plan doesn't name the deleted item. The rotation itself writes it again as revision 3,
  // without the ciphertext that was left in it.
  const bareTombstone = { kind: 'item', id: 'old', vaultId: 'ada-home', userId: 'ada', revision: 3, deleted: true }
  // Ben comes first in the plan's memberships, so Cleo's is at index 1. Only those who stay get an
  // envelope, so hers is the first one there.
  expect(store.getSharedVaultSnapshot('cleo', 'ada-home')).toEqual({
    membership: plan.memberships[1],
    envelope: plan.envelopes[0],
    vault: plan.vault,
    items: [...plan.items, bareTombstone],
  })
  const changes = store.sync('ada', cursor).changes.map(({ record }) => record)
  expect(changes).toEqual([plan.vault, ...plan.items, bareTombstone])
})

it('is refused whole when an item changes while the plan is made ready', () => {
  const plan = aVaultRotation(store, 'ben')
  const rotation = store.rotateVaultInSteps('ada', 'ada-home', plan)
  // Runs the rotation up to its first pause, where other work can come in between.
  rotation.next()
  // The plan was made from revision 1 of this item and brings revision 2. That revision is taken
  // now, so the rotation must fail rather than overwrite it.
  store.putItem('ada', 'mail', anItem({ id: 'mail', revision: 2 }), 1)
  expect(() => finish(rotation)).toThrow(new RevisionConflictError(2))
  expect(store.getVaultShare('ben', 'ada-home').membership).toMatchObject({ status: 'active' })
  // The temporary table that holds the prepared items has to be gone after a failure too.
  expect(store.db.prepare('SELECT name FROM sqlite_temp_schema').all()).toEqual([])
})

// The first rotation strips the tombstone. The second then finds nothing to remove, so only the
// vault and its two live items appear as changes.
it('leaves a bare tombstone alone', () => {
  rotate(aVaultRotation(store, 'ben'))
  const { cursor } = store.sync('ada')
  rotate(aVaultRotation(store, 'cleo'))
  expect(store.sync('ada', cursor).changes.map(({ entityId }) => entityId)).toEqual(['ada-home', 'login', 'mail'])
})

it('starts again at generation 1 when nobody is left, while new shares continue from the highest generation', () => {
  rotate(aVaultRotation(store, 'ben'))
  rotate(aVaultRotation(store, 'cleo'))
  // The rotations before this one led to generations 2 and 3 and left no active member, so there
  // is no generation to count on from.
  expect(rotate(aVaultRotation(store, 'nobody')).generation).toBe(1)

  // Ben was revoked with revision 2 and generation 2, Cleo later with generation 3. His new
  // membership is therefore revision 3, and takes the highest generation among the memberships,
  // not the one after his own.
  const back = [
    aMembership('ben', { revision: 3, generation: 3 }),
    aVaultKeyEnvelope('ben', { generation: 3 }),
  ] as const
  store.commitVaultShare('ada', 'ada-home', ...back, 2)
  expect(store.getVaultShare('ben', 'ada-home')).toEqual({ membership: back[0], envelope: back[1] })
})

it('is refused until the shares of a deleted item are taken back', () => {
  const place = { id: 'login', vaultId: 'ada-home', userId: 'ada', revision: 2 }
  // Deleting the item leaves its two shares active. A share of an item that isn't live can't be
  // refreshed, so no plan passes until both are revoked.
  store.putItem('ada', 'login', { kind: 'item', ...place, deleted: true }, 1)
  const refusal = new AccessDeniedError('rotation must advance active item share envelopes')
  expect(() => rotate(aVaultRotation(store, 'ben'))).toThrow(refusal)
  for (const recipient of ['ben', 'dan']) {
    store.putItemShare('ada', 'login', recipient, anItemShare(recipient, { revision: 2, status: 'revoked' }), 1)
  }
  expect(rotate(aVaultRotation(store, 'ben')).itemShares).toEqual([])
})

it('is refused without a look into the records, which can be gigabytes', () => {
  const plan = aVaultRotation(store, 'ben')
  // Parsing this text as JSON would throw another error. Getting the usual refusal shows that the
  // missing items are noticed before a record is parsed.
  store.db.exec("UPDATE vault_items SET record_json = 'unreadable'")
  expect(() => rotate({ ...plan, items: [] })).toThrow('rotation must advance every live vault item exactly once')
})

describe('a plan is refused whole', () => {
  type Refusal = [about: string, spoil: (plan: VaultRotationPlan) => unknown, refusal: Error]
  const denied = (message?: string) => new AccessDeniedError(message)
  // Without Ben's membership no planned generation is found for him, and with generation 1 the
  // planned one isn't 2. Both end in this refusal.
  const members = denied('rotation must advance every active membership')
  const items = denied('rotation must advance every live vault item exactly once')
  // Comes from comparing numbers: the plan must name as many different pairs of item and recipient
  // as there are active shares, here two.
  const everyShare = denied('rotation must refresh every active item share')
  // Comes from comparing each stored share with its planned one. A share for Eve in place of Dan's
  // keeps the number at two and passes the earlier check, but then nothing is found for Dan.
  const shares = denied('rotation must advance active item share envelopes')
  /** Changes fields of one record of a list. */
  const change =
    (list: 'items' | 'memberships' | 'envelopes' | 'itemShares', index: number, fields: object) =>
    (plan: VaultRotationPlan) =>
      Object.assign(plan[list]![index]!, fields)

  // In the order of the checks.
  const refusals: Refusal[] = [
    ['without its items', (plan) => Object.assign(plan, { items: null }), denied('invalid rotation plan')],
    [
      'with item shares that are no list',
      (plan) => Object.assign(plan, { itemShares: {} }),
      denied('invalid rotation plan'),
    ],
    ['for another vault', (plan) => Object.assign(plan.vault, { id: 'ada-work' }), denied()],
    ['for the vault of somebody else', (plan) => Object.assign(plan.vault, { userId: 'ben' }), denied()],
    ['without a member', (plan) => plan.memberships.shift(), members],
    ['with a member who stays at the old generation', change('memberships', 0, { generation: 1 }), members],
    [
      'with somebody who never was a member',
      (plan) => plan.memberships.push(aMembership('eve', { generation: 2, status: 'revoked' })),
      denied('rotation must name active members only, each once'),
    ],
    [
      'without an envelope for somebody who stays',
      (plan) => plan.envelopes.splice(0),
      denied('every active member requires a new-generation envelope'),
    ],
    [
      'with an envelope of the old generation',
      (plan) => plan.envelopes.push(aVaultKeyEnvelope('ben')),
      denied('stale envelope generation in rotation'),
    ],
    ['without an item', (plan) => plan.items.splice(1), items],
    ['with an item twice', (plan) => plan.items.push(plan.items[0]!), items],
    ['with one item in place of another', change('items', 0, { id: 'old' }), items],
    ['with an item in another vault', change('items', 0, { vaultId: 'ada-work' }), items],
    ['with a deleted item', change('items', 0, { deleted: true }), items],
    ['without any item shares', (plan) => Object.assign(plan, { itemShares: undefined }), everyShare],
    ['without an item share', (plan) => plan.itemShares!.splice(1), everyShare],
    ['with an item share twice', (plan) => plan.itemShares!.push(plan.itemShares![0]!), everyShare],
    ['with an item share for somebody else', change('itemShares', 1, { recipientUserId: 'eve' }), shares],
    ['with an item share of another vault', change('itemShares', 1, { vaultId: 'ada-work' }), shares],
    ['with an item share that skips a revision', change('itemShares', 1, { revision: 3 }), shares],
    ['with an item share of the old generation', change('itemShares', 1, { generation: 1 }), shares],
    ['with an item share that has no new envelope', change('itemShares', 1, { envelope: null }), shares],
    [
      "with an item share that holds the vault's envelope",
      change('itemShares', 1, { envelope: aVaultKeyEnvelope('dan', { generation: 2 }) }),
      shares,
    ],
    [
      'that takes an item from somebody who keeps the vault',
      change('itemShares', 1, { status: 'revoked', envelope: null }),
      shares,
    ],
    ['with an envelope in a revoked item share', change('itemShares', 0, { envelope: {} }), shares],
    // From here on, part of the plan has been written when the check fails.
    ['made from an older vault', (plan) => Object.assign(plan.vault, { revision: 1 }), new RevisionConflictError(1)],
    ['made from an older item', change('items', 1, { revision: 3 }), new RevisionConflictError(1)],
    ['made from an older membership', change('memberships', 1, { revision: 4 }), new RevisionConflictError(1)],
    [
      'with an envelope for the member who leaves',
      (plan) => plan.envelopes.push(aVaultKeyEnvelope('ben', { generation: 2 })),
      denied('active membership generation required'),
    ],
  ]

  // The index lets a case find the refusals that come after it in the list.
  it.each(refusals.map(([about, spoil, refusal], index) => ({ about, spoil, refusal, index })))(
    '$about',
    ({ spoil, refusal, index }) => {
      // Some checks fail after part of the plan is written, so equal contents afterwards show that
      // those writes were rolled back.
      const before = contents()
      const plan = structuredClone(aVaultRotation(store, 'ben'))
      spoil(plan)
      expect(() => rotate(plan)).toThrow(refusal)

      // The refusal names the first fault, whatever else is wrong.
      const ruined = structuredClone(aVaultRotation(store, 'ben'))
      // Applies this fault and those listed after it, the last one first. In the listed order, an
      // early fault could remove what a later one changes: once `splice(1)` has cut the items,
      // there is no item at index 1 left to spoil. This case's own fault comes last, so nothing
      // overwrites it.
      for (const [, spoilToo] of refusals.slice(index).reverse()) spoilToo(ruined)
      expect(() => rotate(ruined)).toThrow(refusal)
      expect(contents()).toEqual(before)
    },
  )

  // Compares whole rows, times and sync changes included. The cases above can use these constants
  // although they are declared later, because the tests run only after the describe block has
  // finished.
  const TABLES = ['vaults', 'vault_items', 'sync_changes', 'vault_memberships', 'vault_key_envelopes', 'item_shares']
  const contents = () => TABLES.map((table) => store.db.prepare(`SELECT * FROM ${table}`).all())
})
