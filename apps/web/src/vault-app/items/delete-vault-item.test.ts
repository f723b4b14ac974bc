/*
 * Deletes items that another device has changed, pinned or left alone, and checks whether the
 * deletion goes through or the person is asked to review first. Changes from elsewhere are written
 * straight to the server, so the app learns of them only through a refresh, such as the one after
 * a refused deletion.
 */
import { expect, it, vi } from 'vitest'
import { editItem, openPanel } from '../open-vault/selection.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { deleteVaultItem } from './delete-vault-item.ts'
import { aPersonForEachTest } from './test/a-person-for-each-test.ts'

const { person, openVault, itemCalled, anItemEditedTwice } = aPersonForEachTest()

it('deletes an item only if no other device has changed what the person saw', async () => {
  const { app } = person
  await deleteVaultItem(app, await anItemEditedTwice())
  expect(openVault().notice).toBe(
    'This item changed on another device, so it was not deleted. Review the latest version first.',
  )
  // The refused try has refreshed the vault, so this lookup returns the version that the person
  // was told to review.
  await deleteVaultItem(app, itemCalled('Bank'))
  expect(openVault()).toMatchObject({ items: [], panel: null, editing: null, toast: 'Item deleted.' })
})

it('deletes an item from an outdated editor once the person was told what they had not seen', async () => {
  const { app, vault } = person
  const item = await anItemEditedTwice()
  await deleteVaultItem(app, item)
  const { record, payload } = itemCalled('Bank')
  // A further change, on top of the version just reviewed. The next try with the same `item` is
  // measured against that reviewed version and refused again, and the one after it goes through.
  await app.api.putItem(await vault.session.updateItem(record, { ...payload, username: 'tablet' }), record.revision)
  await deleteVaultItem(app, item)
  expect(openVault()).toMatchObject({ notice: expect.stringContaining('was not deleted'), editing: { item } })
  expect(itemCalled('Bank').payload.username).toBe('tablet')
  await deleteVaultItem(app, item)
  expect(openVault()).toMatchObject({ items: [], panel: null, editing: null, notice: '', toast: 'Item deleted.' })
})

it('deletes an item at once when another device has only pinned it', async () => {
  const { app, vault, addElsewhere } = person
  const { record, payload } = await addElsewhere('Bank')
  await refreshVault(app)
  editItem(app, itemCalled('Bank'))
  // The pin raises the revision, so the first attempt is refused. Since nothing but the pin
  // differs, deleteVaultItem tries again with the newest version in the same call.
  await app.api.putItem(await vault.session.updateItem(record, { ...payload, pinned: true }), 1)
  await deleteVaultItem(app, openVault().editing!.item)
  expect(openVault()).toMatchObject({ items: [], panel: null, editing: null, notice: '', toast: 'Item deleted.' })
})

it('takes an item for deleted when only the answer to the deletion was lost', async () => {
  const { app, addElsewhere } = person
  await addElsewhere('Bank')
  await refreshVault(app)
  const item = itemCalled('Bank')
  openPanel(app, item.record.id)
  const putItem = app.api.putItem.bind(app.api)
  // The deletion reaches the server and only its answer is lost. The fake serves a single call, so
  // the second try uses the real method again.
  vi.spyOn(app.api, 'putItem').mockImplementationOnce(async (...write) => {
    await putItem(...write)
    throw new TypeError('Failed to fetch')
  })
  await deleteVaultItem(app, item)
  expect(app.state.get().error).not.toBe('')
  await deleteVaultItem(app, item)
  expect(openVault()).toMatchObject({ items: [], panel: null, notice: '', toast: 'Item deleted.' })
})
