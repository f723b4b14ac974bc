/*
 * Runs ensureSharingIdentity against a real test server and checks which identity it settles on
 * when items, system vault and key directory disagree. Each test gets a new account, brings it
 * into some half-finished or hostile state, and then calls ensure, which by default reads and
 * decrypts the newest records first, as a device would after unlocking. Interrupted moves are made
 * by failing one chosen request, and the following run has to finish the work from what the server
 * holds.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { anAccount, type TestAccount } from '../../test/an-account.ts'
import type { OrvaneTavraApi } from '../api/index.ts'
import type { LiveItemRecord } from '../records/index.ts'
import { generateSharingIdentity, type PrivateSharingIdentity } from '../sharing/index.ts'
import { type DecryptedItem, decryptItemRecords } from '../vault/index.ts'
import { isVaultOfKind, VaultKind } from '../vault/vault-ids.ts'
import { ensureSharingIdentity } from './index.ts'
import { readNewestRecords } from './newest-records.ts'

let server: TestServer
let ana: TestAccount
let api: OrvaneTavraApi

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

beforeEach(async () => {
  ana = await anAccount(server)
  api = ana.api
})

/**
 * Goes through readNewestRecords so that the session learns the keys of vaults made earlier in the
 * test, such as a new system vault, before it decrypts their items.
 */
async function readItems() {
  const { items } = await readNewestRecords(api, ana.session)
  return decryptItemRecords(ana.session, [...items.values()])
}

/**
 * Passing a list stands for a device with an outdated view. An empty one makes
 * ensureSharingIdentity take the path that creates an identity.
 */
async function ensure(items?: DecryptedItem[]) {
  return ensureSharingIdentity({ api, session: ana.session, decryptedItems: items ?? (await readItems()) })
}

async function store(vaultId: string, payload: object): Promise<LiveItemRecord> {
  const record = await ana.session.createItem(vaultId, crypto.randomUUID(), payload)
  await api.putItem(record)
  return record
}

it('makes one identity for an account, and finds it from then on', async () => {
  const made = await ensure()
  expect(made).toMatchObject({ created: true, publicRecord: await api.getSharingIdentity() })
  expect(isVaultOfKind(made.itemRecord.vaultId, VaultKind.system)).toBe(true)
  expect(await ensure()).toEqual({ ...made, created: false })
})

it('recovers when two devices made an identity at the same moment', async () => {
  // Neither call sees a stored identity, so both try to create one. The directory can hold only
  // one of them, and the other call fails.
  const atOnce = await Promise.allSettled([ensure([]), ensure([])])
  expect(atOnce.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])

  const published = await api.getSharingIdentity()
  const items = await readItems()
  // The account may now hold two private halves. Trying both orders shows that the published key
  // id decides, and not whichever item comes first.
  for (const found of [items, items.toReversed()]) {
    const { privateIdentity, publicRecord } = await ensure(found)
    expect(publicRecord).toEqual(published)
    expect(privateIdentity.keyId).toBe(published?.keyId)
  }
})

it('publishes an identity that was only stored, and moves it out of a vault that can be shared', async () => {
  const { privatePayload, publicRecord } = await generateSharingIdentity(ana.userId)
  const misplaced = await store(ana.vault.id, privatePayload)

  const found = await ensure()
  expect(found).toMatchObject({ privateIdentity: privatePayload, publicRecord, created: false })
  expect(await api.getSharingIdentity()).toEqual(publicRecord)
  expect(isVaultOfKind(found.itemRecord.vaultId, VaultKind.system)).toBe(true)
  const { items } = await readNewestRecords(api, ana.session)
  // The move ends by writing a deletion over the old item, which takes it from revision 1 to 2.
  expect(items.get(misplaced.id)).toMatchObject({ deleted: true, revision: 2 })
})

describe('after a connection was lost while an identity was being moved', () => {
  /** The requests of a move: the system vault, the copy in there, and the end of the old item. */
  const requests = ['putVault', 'putItem', 'putItem'] as const

  /** Loses the connection at one request, which the server may have got. */
  async function interruptMove(index: number, isStored: boolean) {
    const { privatePayload, publicRecord } = await generateSharingIdentity(ana.userId)
    const misplaced = await store(ana.vault.id, privatePayload)
    // Publishing beforehand leaves only the three requests of the move to interrupt, since
    // ensureSharingIdentity then has nothing to publish.
    await api.putSharingIdentity(publicRecord)
    let sent = 0
    // putItem occurs twice in the list. Without the set it would be wrapped twice, and each call
    // would count as two requests.
    for (const name of new Set(requests)) {
      const put = api[name].bind(api) as (...write: unknown[]) => Promise<never>
      vi.spyOn(api, name).mockImplementation(async (...write: unknown[]) => {
        // The counter is shared by both methods, so the index counts requests across them: 0 is
        // putVault, 1 the copy, 2 the deletion. When the lost request counts as stored, the real
        // method runs before the error is thrown.
        const isLost = sent++ === index
        if (!isLost || isStored) await put(...write)
        if (isLost) throw new TypeError('Failed to fetch')
        return undefined as never
      })
    }
    await expect(ensure()).rejects.toThrow('Failed to fetch')
    vi.restoreAllMocks()
    return { privatePayload, misplaced }
  }

  // Three requests, each lost before or after the server stored it, make six cases. The title
  // counts requests from 1, while interruptMove counts from 0.
  it.each(requests.flatMap((name, index) => [false, true].map((isStored) => ({ request: index + 1, name, isStored }))))(
    'finishes the move: request $request, $name, stored: $isStored',
    async ({ request, isStored }) => {
      const { privatePayload, misplaced } = await interruptMove(request - 1, isStored)
      // What the next run finds depends on the case. If only the system vault was stored, its id
      // has to match the digest of the misplaced identity. If the copy was stored too, that copy
      // is used and the old item only has to be deleted.
      const found = await ensure()
      expect(found).toMatchObject({ privateIdentity: privatePayload, created: false })
      expect(isVaultOfKind(found.itemRecord.vaultId, VaultKind.system)).toBe(true)
      const { items } = await readNewestRecords(api, ana.session)
      expect(items.get(misplaced.id)).toMatchObject({ deleted: true })
    },
  )

  it.each<[string, (own: PrivateSharingIdentity) => object]>([
    ['with keys of their own', () => ({})],
    [
      "with the person's private keys, which they know",
      ({ hpkePrivateKey, signingPrivateKey }) => ({ hpkePrivateKey, signingPrivateKey }),
    ],
  ])('believes no identity that a member of the other vault has put there since, %s', async (_what, keep) => {
    // Leaves a system vault whose id was derived from the real identity, with no copy in it, so
    // the next run has to look in the other vault.
    const { misplaced, privatePayload } = await interruptMove(1, false)
    const planted = await generateSharingIdentity(ana.userId)
    // The digest behind the vault id covers the whole payload. Even with the real private keys
    // kept, the remaining planted fields give another id, so the item isn't accepted although the
    // directory names its key.
    const record = await ana.session.updateItem(misplaced, { ...planted.privatePayload, ...keep(privatePayload) })
    await api.putItem(record, misplaced.revision)
    server.store.putSharingIdentity(ana.userId, { ...planted.publicRecord, revision: 2 }, 1)
    await expect(ensure()).rejects.toThrow()
  })
})

it('writes nothing when the directory holds a key that no stored identity has', async () => {
  const { privatePayload } = await generateSharingIdentity(ana.userId)
  await store(ana.vault.id, privatePayload)
  await api.putSharingIdentity((await generateSharingIdentity(ana.userId)).publicRecord)

  // The stored identity sits in a shareable vault and would normally be moved. The mismatch has to
  // be noticed before that, or the copy and the deletion would show up in the account's changes.
  const before = server.store.sync(ana.userId)
  await expect(ensure()).rejects.toThrow('server sharing identity does not match encrypted local identity')
  expect(server.store.sync(ana.userId)).toEqual(before)
})
