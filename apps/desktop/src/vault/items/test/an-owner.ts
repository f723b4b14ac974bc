/*
 * Builds one owner whose vault is on a test server, as a main process and a second device see it.
 * Both use the same session and differ in their API client: what the main process writes passes
 * through carryWrite, what the other device writes doesn't. The journal and the freshness state
 * live in two separate in-memory stores, which outlast the items made by startItems. Calling lock
 * ends the session for every view check that follows.
 */
import type { Transact } from '@orvane-tavra/durable-rows'
import { type HttpTransport, OrvaneTavraApi, reduceSyncChanges } from '@orvane-tavra/web-core/api'
import type { LiveItemRecord } from '@orvane-tavra/web-core/records'
import type { ItemPayload } from '@orvane-tavra/web-core/vault'
import { vi } from 'vitest'
import { aVault } from '../../../../../../packages/web-core/test/a-vault.ts'
import { proofOf, type TestServer } from '../../../../../server/test/test-server.ts'
import { createDesktopVaultFreshness } from '../../freshness/vault-freshness.ts'
import { createDesktopMutationJournal } from '../../journal/mutation-journal.ts'
import type { KeyPromptAnswer, KeyPromptRequest } from '../../key-prompt/secure-key-prompt.ts'
import type { OwnerView } from '../../owner-view.ts'
import { createDesktopVaultItems } from '../desktop-vault-items.ts'
import type { AuthorizeItem } from '../item-operation.ts'

type Reply = ReturnType<HttpTransport>

/**
 * Gives each call a user of its own, owner-1, then owner-2, so that tests can share a server.
 */
let owners = 0

/** An owner's vault on the server, with the items of a main process that has it open, and with another device. */
export async function anOwner(server: TestServer) {
  const owner = await aVault({ userId: `owner-${++owners}` })
  const { userId: ownerId, session, vault } = owner
  // The proof is spread last, so it wins over a header of the same name.
  const deliver: HttpTransport = (url, init) =>
    fetch(url, { ...init, headers: { ...init.headers, ...proofOf(ownerId) } })
  const apiOver = (fetchImpl: HttpTransport) => new OrvaneTavraApi({ baseUrl: server.url, userId: ownerId, fetchImpl })

  const elsewhere = apiOver(deliver)
  await elsewhere.putVault(vault)

  /** Carries the writes of the main process. A test can delay or lose one. */
  const carryWrite = vi.fn((send: () => Reply): Reply => send())
  const api = apiOver((url, init) =>
    init.method === 'GET' ? deliver(url, init) : carryWrite(() => deliver(url, init)),
  )

  const freshness = createDesktopVaultFreshness({ transact: aStore().transact })
  // Shared by validateSession and lock. Nothing sets it back, so a locked owner stays locked.
  let isLive = true
  const view: OwnerView = {
    session,
    api,
    ownerId,
    validateSession: () => isLive,
    // The feed has to pass the freshness check before the session takes any key from it.
    async readLatest() {
      const feed = await api.sync()
      await freshness.validateSnapshot(ownerId, feed)
      const latest = reduceSyncChanges({}, feed.changes)
      await session.takeVaultRecords(feed.changes.flatMap(({ record }) => (record.kind === 'vault' ? record : [])))
      for (const [id, record] of latest.vaults) session.expectVaultKey(id, record.revision, 0, record)
      return latest
    },
    // Runs the write at once, without keeping other writers out.
    writeAlone: (write) => write(),
  }
  const journalStore = aStore()
  const journal = createDesktopMutationJournal(journalStore)
  const acknowledgeRecord = vi.fn(freshness.acknowledgeRecord)
  const authorizeItem = vi.fn<AuthorizeItem>(() => true)
  // Confirms without asking anybody. Only the operation 'enter' brings a secret along.
  const nativePrompt = vi.fn(
    async ({ operation }: KeyPromptRequest): Promise<KeyPromptAnswer> => ({
      status: 'confirmed',
      ...(operation === 'enter' && { secret: 'sk-typed' }),
    }),
  )
  /** Again after a restart of the app, when only the journal's file is left. */
  const startItems = (mutationJournal = createDesktopMutationJournal(journalStore)) =>
    createDesktopVaultItems({
      withOwner: (use) => use(view),
      mutationJournal,
      acknowledgeRecord,
      authorizeItem,
      nativePrompt,
    })

  return {
    ...owner,
    items: startItems(journal),
    startItems,
    elsewhere,
    carryWrite,
    journal,
    journalStore,
    acknowledgeRecord,
    authorizeItem,
    nativePrompt,

    lock() {
      isLive = false
    },

    /** Saves an item on another device. */
    async save(payload: ItemPayload, existing?: LiveItemRecord) {
      const record = await (existing
        ? session.updateItem(existing, payload)
        : session.createItem(vault.id, crypto.randomUUID(), payload))
      await elsewhere.putItem(record, existing?.revision)
      return record
    },

    /** What every device opens now. */
    async payloads() {
      // Reads the whole feed from the server, so it sees nothing that the main process merely
      // believes to be stored.
      const { items } = reduceSyncChanges({}, (await elsewhere.sync()).changes)
      const live = [...items.values()].flatMap((record) => (record.deleted ? [] : record))
      return Promise.all(live.map((record) => session.decryptItem(record)))
    },
  }
}

/** A file of rows, in memory. */
function aStore() {
  let rows: readonly unknown[] = []
  const transact = vi.fn<Transact>(async (transform) => {
    // The clone keeps later changes by a caller out of the stored rows. When transform throws,
    // nothing is assigned and the old rows stay.
    rows = structuredClone(transform([...rows]))
    return { committed: true }
  })
  return { transact }
}
