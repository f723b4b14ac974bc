import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { rawKeyAdapter } from '../../../../../packages/web-core/src/vault/raw-key-adapter.ts'
import { onAnotherDevice } from '../../../../../packages/web-core/test/a-vault.ts'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import type { KeyUse } from './main-gateway-vault.ts'
import { aMainVault, anOwner } from './test/an-owner.ts'

const UNAVAILABLE = new Error('Vault operation unavailable.')
const API_KEY = { type: 'api_secret', title: 'Open models', service: 'openai', endpoint: 'https://api.example/v1' }

let server: Awaited<ReturnType<typeof startAccountServer>>
let ada: Awaited<ReturnType<typeof anOwner>>

beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
  ada = await anOwner(server, 'ada@example.org')
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

async function anUnlockedVault(changes?: Parameters<typeof aMainVault>[1]) {
  const main = aMainVault(server, changes)
  expect(await main.vault.signIn(ada.credentials)).toEqual({ status: 'unlocked' })
  const useOf = (itemId: string): KeyUse => {
    const { ownerId, generation } = main.vault.context()!
    return { ownerId, sessionGeneration: generation, itemId, connectionId: 'one', app: 'codex', provider: 'openai' }
  }
  return { ...main, useOf, keyOf: (itemId: string) => main.vault.withApiSecret(useOf(itemId), ({ secret }) => secret) }
}

it('lends the newest version of a key, and keeps nothing of it', async () => {
  const first = await ada.add({ ...API_KEY, secret: 'sk-first' })
  const { vault, useOf, keyOf } = await anUnlockedVault()
  expect(await keyOf(first.id)).toBe('sk-first')
  await ada.edit(first, { ...API_KEY, secret: 'sk-second' })

  const lent = await vault.withApiSecret(useOf(first.id), async (key) => {
    expect(key).toEqual({
      kind: 'api_secret',
      service: 'openai',
      endpoint: 'https://api.example/v1',
      secret: 'sk-second',
    })
    return key
  })
  expect(lent.secret).toBe('')
  expect(await vault.describeApiSecret(first.id)).toEqual({
    title: 'Open models',
    service: 'openai',
    endpoint: 'https://api.example/v1',
    hasSecret: true,
  })
})

it('serves forty uses at once from a few readings, while another device saves', async () => {
  let record = await ada.add({ ...API_KEY, secret: 'sk-0' })
  const { watermark, keyOf } = await anUnlockedVault()
  const before = watermark.feeds
  const keys = Promise.all(Array.from({ length: 40 }, () => keyOf(record.id)))
  for (let n = 1; n <= 5; n++) record = await ada.edit(record, { ...API_KEY, secret: `sk-${n}` })
  expect(await keys).toEqual(Array(40).fill(expect.stringMatching(/^sk-\d$/)))
  expect(watermark.feeds - before).toBeLessThanOrEqual(3)

  // Uses that come one after another, each beside the readings of those before it.
  const later = Array.from({ length: 20 }, async (_, n) => {
    await new Promise((resolve) => setTimeout(resolve, 3 * n))
    return keyOf(record.id)
  })
  for (let n = 6; n <= 9; n++) record = await ada.edit(record, { ...API_KEY, secret: `sk-${n}` })
  await Promise.all(later)
  expect(await keyOf(record.id)).toBe('sk-9')
  expect(watermark.hasStopped).toBe(false)
})

it('follows a vault to its new key: opens what is under either, and seals only under the new one', async () => {
  const old = await ada.add({ ...API_KEY, secret: 'sk-under-the-old-key' })
  const { vault, keyOf } = await anUnlockedVault()
  const { session: shutOut } = await onAnotherDevice(ada, rawKeyAdapter)
  const rotated = await ada.session.rotateVaultKey(ada.vault, [])
  await ada.api.putVault(rotated.vault, ada.vault.revision)
  await ada.session.takeVaultRecords([rotated.vault])
  const recent = await ada.add({ ...API_KEY, secret: 'sk-under-the-new-key' })

  expect(await keyOf(recent.id)).toBe('sk-under-the-new-key')
  expect(await keyOf(old.id)).toBe('sk-under-the-old-key')
  const saved = await vault.withOwner(async ({ session, api, readLatest, writeAlone }) => {
    await readLatest()
    const record = await session.createItem(ada.vault.id, crypto.randomUUID(), { ...API_KEY, secret: 'sk-saved-here' })
    await writeAlone(() => api.putItem(record))
    return record
  })
  expect(await ada.session.decryptItem(saved)).toMatchObject({ secret: 'sk-saved-here' })
  await expect(shutOut.decryptItem(saved)).rejects.toThrow('authentication failed')

  const later = await anUnlockedVault()
  expect(await later.keyOf(old.id)).toBe('sk-under-the-old-key')
})
