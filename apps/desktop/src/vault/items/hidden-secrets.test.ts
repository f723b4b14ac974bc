/*
 * Plants an API key in the other texts of an item, builds the view with itemView, and checks that
 * the key is gone from it. A text that holds a current or replaced key has to become null, or
 * 'Protected item' for a title, while harmless texts stay. Ids can't be blanked, so the last cases
 * expect a rejection instead. Random keys in many encodings come first, then fixed keys for single
 * edge cases.
 */
import type { ItemPayload } from '@orvane-tavra/web-core/vault'
import { expect, it } from 'vitest'
import { itemView } from './item-view.ts'
import { encodings, randomSecrets } from './test/random-secrets.ts'

const place = { id: 'item-1', vaultId: 'personal', revision: 3 }

it.each(Object.entries(encodings))('shows no text that holds the API key %s', async (_how, encode) => {
  for (const secret of randomSecrets(60)) {
    const hidden = `see ${encode(secret)} there`
    const texts = { title: hidden, collection: hidden, service: hidden, rotateUrl: `https://a.example/${hidden}` }
    // The view drops the query anyway, yet the endpoint has to be null, since the stored value is
    // searched too.
    const endpoint = `https://a.example/?${hidden}`
    const others = [
      { secret },
      // The key that was replaced still opens something, perhaps.
      { secret: 'the new one', secretHistory: [{ field: 'secret', value: secret, replacedAt: '' }] },
    ]
    for (const other of others) {
      const view = await itemView(place, { type: 'api_secret', ...texts, endpoint, ...other })
      expect(view).toMatchObject({
        title: 'Protected item',
        collection: null,
        service: null,
        endpoint: null,
        rotateUrl: null,
        hasProtectedMetadata: true,
      })
    }
  }
})

it('hides a key that a login still holds from all that the login shows', async () => {
  const said = 'my sk-live-123'
  const view = await itemView(place, {
    type: 'login',
    secret: 'sk-live-123',
    title: 'Bank',
    notes: said,
    passkeys: [{}, { credentialId: 'c', userName: said }],
    secretHistory: [{ field: 'other' }, { field: 'password', value: said }],
    rotation: { status: 'needed', agents: [7, said], operations: ['USE'] },
  } as unknown as ItemPayload)
  // Arrays have to match in length, so the empty passkey, the history entry for 'other' and the
  // agent 7 must be missing from the view.
  expect(view).toMatchObject({ title: 'Bank', notes: null, passkeys: [{ credentialId: 'c', userName: null }] })
  expect(view).toMatchObject({ secretHistory: [{ value: null }], rotation: { agents: [null], operations: ['USE'] } })
})

it('hides every key that an item has had, however many there were', async () => {
  const secretHistory = Array.from({ length: 1000 }, (_, index) => {
    return { field: 'secret', value: `sk-live-${index + 1000}`, replacedAt: '' }
  })
  // The service holds the last of the replaced keys, which run from sk-live-1000 to sk-live-1999.
  const texts = { title: 'Models', service: 'my sk-live-1999' }
  const view = await itemView(place, { type: 'api_secret', secret: 'sk-live-2000', ...texts, secretHistory })
  expect(view).toMatchObject({ title: 'Models', service: null })
  expect(JSON.stringify(view)).not.toContain('sk-live')
})

// The 200 dashes use up all that the view shows of a service. In the last case the stored text has
// a tab within the key, which URL parsing removes, so only the shown value matches.
it.each([
  ['which the view cuts off', { service: `${'-'.repeat(200)}sk-live-123` }],
  ['which the view drops with the query', { endpoint: 'https://a.example/v1?key=sk-live-123' }],
  ['which only the view would show in one piece', { endpoint: 'https://a.example/sk-\tlive-123' }],
])('hides a text with a key %s', async (_where, texts) => {
  const view = await itemView(place, { type: 'api_secret', secret: 'sk-live-123', title: 'Models', ...texts })
  expect(view).toMatchObject({ title: 'Models', [Object.keys(texts)[0]!]: null })
})

it('hides a key of several lines from a title that has it in one', async () => {
  // Sought with one blank for each line break, "\r\n" counting as one, and without the break at
  // the end.
  const secret = '-----BEGIN KEY-----\r\nMIIEvQ\n-----END KEY-----\n'
  const title = 'My -----BEGIN KEY----- MIIEvQ -----END KEY-----'
  expect(await itemView(place, { type: 'api_secret', secret, title })).toMatchObject({ title: 'Protected item' })
})

// 'm' is in 'item-1', and 65,537 is one more than the longest key allowed.
it.each([
  ['one letter of the id', { secret: 'm' }],
  ['the vault', { secret: 'personal' }],
  ['the item that it is a copy of', { secret: 'other', conflictOf: 'an-other-item' }],
  ['endless', { secret: 's'.repeat(65_537) }],
])('refuses a view when the key is %s', async (_what, payload) => {
  await expect(itemView(place, { type: 'api_secret', ...payload })).rejects.toThrow()
})
