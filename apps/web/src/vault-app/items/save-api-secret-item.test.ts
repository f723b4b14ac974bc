/*
 * Checks that a provider's key becomes one item however often it is sent, and that a different key
 * or address still gets its own. A key counts as the same by its type, endpoint and secret, looked
 * up first in the open vault and then among the keys the session has sent.
 */
import { expect, it, vi } from 'vitest'
import { closeVault } from '../lock-vault.ts'
import { deleteVaultItem } from './delete-vault-item.ts'
import { saveApiSecretItem } from './save-api-secret-item.ts'
import { aPersonForEachTest } from './test/a-person-for-each-test.ts'

const { person, openVault, itemCalled } = aPersonForEachTest()

const aKey = { type: 'api_secret', title: 'OpenAI key', endpoint: 'https://api.openai.com/v1/', secret: 'sk-not-real' }
const secrets = () => openVault().items.map(({ payload }) => payload.secret)

it('saves a key once, whether it is sent twice at a time or once more later', async () => {
  const { app } = person
  // The second call passes another object with equal values, so the match can't rest on identity.
  // Both calls share the try that is under way and get its id.
  const ids = await Promise.all([saveApiSecretItem(app, aKey), saveApiSecretItem(app, { ...aKey })])
  ids.push(await saveApiSecretItem(app, aKey))
  expect(new Set(ids)).toEqual(new Set([itemCalled('OpenAI key').record.id]))
  expect(secrets()).toEqual(['sk-not-real'])
})

it('saves a key once when the server has stored it and only the answer was lost', async () => {
  const { app } = person
  const putItem = app.api.putItem.bind(app.api)
  // The first write really reaches the server before the error is thrown. Later writes go to the
  // real method again, so the second try can find what the first one stored.
  vi.spyOn(app.api, 'putItem').mockImplementationOnce(async (...write) => {
    await putItem(...write)
    throw new TypeError('Failed to fetch')
  })
  await expect(saveApiSecretItem(app, aKey)).rejects.toThrow()
  const id = await saveApiSecretItem(app, aKey)
  expect(openVault().items.map(({ record }) => record.id)).toEqual([id])
})

it('saves another key, the same for another address, and one that was deleted', async () => {
  const { app } = person
  const first = await saveApiSecretItem(app, aKey)
  await saveApiSecretItem(app, { ...aKey, secret: 'sk-other' })
  await saveApiSecretItem(app, { ...aKey, endpoint: 'https://openrouter.ai/api/v1/' })
  expect(secrets().toSorted()).toEqual(['sk-not-real', 'sk-not-real', 'sk-other'])

  await deleteVaultItem(app, openVault().items.find(({ record }) => record.id === first)!)
  // The session still remembers this key with its old draft, whose id belongs to the deleted item.
  // The new save must end under another id.
  expect(await saveApiSecretItem(app, aKey)).not.toBe(first)
  expect(secrets()).toHaveLength(3)
})

it('saves nothing while the vault is locked', async () => {
  closeVault(person.app)
  await expect(saveApiSecretItem(person.app, aKey)).rejects.toThrow('Unlock Tavra first.')
})
