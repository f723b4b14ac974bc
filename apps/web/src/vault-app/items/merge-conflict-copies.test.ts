/*
 * Exercises the end of a conflict, where two versions of an item become one merged item or two
 * ordinary ones. The tests first let two devices edit the same item, then run the merge and read
 * the open vault's items, notice and toast. The merge saves first and deletes the copy second, so
 * a failure between the two has a message of its own.
 */
import { startingPicks } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { PANELS } from '../../lib/places.ts'
import { openPanel } from '../open-vault/selection.ts'
import { keepBothVersions } from './keep-both-versions.ts'
import { mergeConflictCopies } from './merge-conflict-copies.ts'
import { saveVaultItem } from './save-vault-item.ts'
import { aPersonForEachTest, loseConnection } from './test/a-person-for-each-test.ts'

const { person, openVault, itemCalled, anItemEditedTwice, aConflictPair } = aPersonForEachTest()

it('merges two versions into one', async () => {
  const { app } = person
  await mergeConflictCopies(app, await aConflictPair(), { username: 'copy' })
  expect(openVault().items.map(({ payload }) => payload.username)).toEqual(['laptop'])
  expect(openVault().toast).toBe('Merged. Both devices now have the same version.')
})

it('knows in a merge which fields this device has left as they were, until the copy itself is edited', async () => {
  const { app } = person
  const item = await anItemEditedTwice()
  await saveVaultItem(app, { ...item.payload, notes: 'laptop' }, item)
  const findCopy = () => openVault().items.find(({ payload }) => payload.conflictOf)!
  // The picks are worked out afresh at each call from the item and the copy as they stand in the
  // list. The laptop wrote only notes, so its username counts as untouched and the other device's
  // value starts picked.
  const picks = () => startingPicks(itemCalled('Bank').payload, findCopy().payload)
  expect(picks()).toEqual({ username: 'current' })
  await saveVaultItem(app, { ...findCopy().payload, username: 'laptop' }, findCopy())
  expect(picks()).toEqual({})
})

it('leaves a new item open that the person has begun to write during a merge', async () => {
  const { app } = person
  const pair = await aConflictPair()
  const merging = mergeConflictCopies(app, pair, {})
  // Runs while the merge is still waiting, so its later move to the merged item must not take the
  // person away from here.
  openPanel(app, PANELS.newItem)
  await merging
  expect(openVault().panel).toBe(PANELS.newItem)
})

it.each([
  [
    'the item has changed again',
    async () => {
      const { app, vault } = person
      const { record, payload } = itemCalled('Bank')
      const changed = { ...payload, username: 'tablet' }
      // The write goes past the app, so the pair taken earlier is now outdated. The merge is
      // refused and kept as a copy, which leaves three items: the changed one, the old copy and
      // the merge.
      await app.api.putItem(await vault.session.updateItem(record, changed), record.revision)
    },
    'The item changed again on another device, so the merge was kept as another copy. Compare again.',
    3,
  ],
  [
    'the copy can’t be deleted',
    async () => loseConnection('PUT', { after: 1 }),
    'Merged. The other version could not be deleted: the server could not be reached.',
    2,
  ],
])('says how a merge ended when %s', async (_case, happen, notice, itemCount) => {
  const { app } = person
  const pair = await aConflictPair()
  await happen()
  await mergeConflictCopies(app, pair, {})
  expect(openVault()).toMatchObject({ notice, comparing: null })
  expect(openVault().items).toHaveLength(itemCount)
})

it('turns the other version into an ordinary item', async () => {
  await keepBothVersions(person.app, await aConflictPair())
  expect(person.titles()).toEqual(['Bank', 'Bank (other device)'])
  expect(openVault().toast).toBe('Kept both. The other version is saved as “Bank (other device)”.')
  expect(itemCalled('Bank (other device)').payload).not.toHaveProperty('conflictOf')
})
