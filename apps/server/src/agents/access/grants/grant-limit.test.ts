/*
 * Fills an account to the limit on grants with rows written straight into the table, then puts
 * more through the store to see which are refused and which old ones give way. A grant that can't
 * be used any more may be deleted for a new one, oldest first. One that is still active, or has a
 * child in the table, has to stay.
 */
import { beforeEach, expect, it } from 'vitest'
import { query } from '../../../database/query.ts'
import { immediate } from '../../../database/transaction.ts'
import { StorageLimitError } from '../../../lib/refusals.ts'
import type { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { adaAndBob } from '../../test/ada-and-bob.ts'
import { aGrant } from '../../test/records.ts'
import { MAX_GRANTS } from './grant-limit.ts'

let store: CiphertextStore

beforeEach(() => {
  store = adaAndBob()
})

/** Fills the account. The first grant was changed first. */
function fill(fields: object = {}, count = MAX_GRANTS) {
  const insert = query(
    store.db,
    `INSERT INTO vault_access_grants VALUES (?, 'ada', 'bot', 1, ?, 0, 10, NULL, 'vault', 'home', ?, ?)`,
  )
  immediate(store.db, () => {
    for (let n = 0; n < count; n++) {
      const grant = aGrant({ id: `old-${n}`, ...fields })
      insert.run(grant.id, grant.status, JSON.stringify(grant), new Date(n * 1000).toISOString())
    }
  })
}

const putNew = (id: string) => store.putAgentGrant('ada', aGrant({ id }))

it('refuses another grant when all of them are in use, and still revokes', () => {
  fill()
  expect(() => putNew('new')).toThrow(
    new StorageLimitError(
      "Your agents can't have more grants. There is room for 30,000, and one for many websites counts as several. Revoke some first.",
    ),
  )
  store.revokeAgentGrant('ada', 'old-7')
  putNew('new')
  expect(store.getAgentGrant('ada', 'old-7')).toBeNull()
  expect(() => putNew('newer')).toThrow(StorageLimitError)
})

it('lets the oldest that have ended make room, but none above a grant that is still there', () => {
  fill({ status: 'revoked' })
  const child = JSON.stringify(aGrant({ id: 'old-29999', parentGrantId: 'old-0' }))
  store.db
    .prepare("UPDATE vault_access_grants SET status = 'active', record_json = ? WHERE id = 'old-29999'")
    .run(child)
  // The first put finds no room and deletes the 3000 oldest that have ended, old-1 to old-3000,
  // passing over old-0 because of its child. The other 1499 then fit without another deletion.
  for (let n = 0; n < 1500; n++) putNew(`new-${n}`)
  expect(store.getAgentGrant('ada', 'old-0')).not.toBeNull()
  expect(store.getAgentGrant('ada', 'old-1')).toBeNull()
  expect(store.getAgentGrant('ada', 'new-0')).not.toBeNull()
  expect(store.listAgentGrants('ada').length).toBeLessThanOrEqual(MAX_GRANTS)
})

it('keeps a grant whose expiry only looks past, since it is written in another time zone', () => {
  fill({ status: 'revoked' })
  // At 12:00 UTC this reads 07:00 with the offset -10:00, which is 17:00 UTC, still five hours
  // ahead. Compared as text, it would seem to be over.
  const expiresAt = new Date(Date.now() - 5 * 60 * 60_000).toISOString().replace(/\.\d+Z$/, '-10:00')
  const setExpiry = "UPDATE vault_access_grants SET status = 'active', expires_at = ? WHERE id = 'old-0'"
  query(store.db, setExpiry).run(expiresAt)
  putNew('new')
  expect(store.getAgentGrant('ada', 'old-0')).not.toBeNull()
  expect(store.getAgentGrant('ada', 'old-1')).toBeNull()
})

it('lets an account that has more from before the limit get below it', () => {
  fill({ status: 'revoked' }, MAX_GRANTS + 5000)
  // Each pass deletes 3000, so 35,000 fall to 32,000 and then to 29,000, where a new one fits.
  for (let n = 0; n < 3; n++) putNew(`new-${n}`)
  expect(store.listAgentGrants('ada').length).toBeLessThan(MAX_GRANTS)
})

it('counts a long grant for as many as it has kilobytes', () => {
  const long = { purpose: 'x'.repeat(9500) }
  // Each long grant counts 1 and 9 more for its full thousands of bytes, so 2999 of them weigh
  // 29,990 and ten short ones fill the rest.
  fill(long, 2999)
  for (let n = 0; n < 10; n++) putNew(`short-${n}`)
  expect(() => putNew('new')).toThrow(StorageLimitError)
  store.revokeAgentGrant('ada', 'old-7')
  store.putAgentGrant('ada', aGrant({ id: 'long', ...long }))
  expect(() => putNew('new')).toThrow(StorageLimitError)
})
