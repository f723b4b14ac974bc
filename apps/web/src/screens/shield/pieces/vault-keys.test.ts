/*
 * Checks how the vault's items are matched to providers by the host in their address, what is kept
 * of each key, and which one Shield is said to use.
 */
import { expect, it } from 'vitest'
import { aKeyItem, aSnapshot } from '../test/shield-records.ts'
import { assignedVaultKeys, vaultKeysByProvider } from './vault-keys.ts'

// The parser writes the host in lower case, so capitals don't matter, and neither does the path. A
// host that merely begins with the right one gives no key.
it.each([
  ['the provider’s own address', 'https://API.anthropic.com/v1/', true],
  ['that address without a path', 'https://api.anthropic.com', true],
  ['an address that isn’t encrypted', 'http://api.anthropic.com/v1/', false],
  ['a port', 'https://api.anthropic.com:8443/v1/', false],
  ['a name before the host', 'https://me@api.anthropic.com/v1/', false],
  ['another host', 'https://api.anthropic.com.example/v1/', false],
  ['no address', undefined, false],
])('knows whose key it is by its address: %s', (_about, endpoint, isKnown) => {
  const { anthropic, openai, openrouter } = vaultKeysByProvider([aKeyItem('key', { endpoint })])
  expect([anthropic.length, openai.length, openrouter.length]).toEqual([isKnown ? 1 : 0, 0, 0])
})

it('tells of a key only what helps to find it', () => {
  const createdAt = '2026-01-01T00:00:00.000Z'
  // The 11 characters of the second secret are one short of the 12 from which a tail is shown, and
  // its empty title gives way to the provider's name. The note is no API secret and drops out.
  const items = [
    aKeyItem('long', { createdAt }),
    aKeyItem('short', { title: '', secret: '12345678901' }),
    aKeyItem('note', { type: 'secure_note' }),
  ]
  expect(vaultKeysByProvider(items).anthropic).toEqual([
    { id: 'long', title: 'Anthropic, work', tail: '…Q7xA', savedAt: createdAt },
    { id: 'short', title: 'Anthropic', tail: '', savedAt: null },
  ])
})

it.each([
  ['the chosen one', {}, ['anthropic-key']],
  ['none that the vault no longer has', { providerKeys: { anthropic: 'deleted' } }, []],
  ['none while the vault is locked', { providerKeys: null }, []],
  ['none without a desktop app', { available: false }, []],
])('finds the key that Shield uses: %s', (_about, changes, ids) => {
  const items = [aKeyItem('other'), aKeyItem('anthropic-key')]
  expect(assignedVaultKeys(items, aSnapshot(changes)).anthropic.map(({ id }) => id)).toEqual(ids)
})
