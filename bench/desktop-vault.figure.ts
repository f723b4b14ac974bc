/*
 * Measures what one use of a stored API key costs the desktop app when the vault holds 6,000
 * records, once as a ratio to the bare work and once as the longest stretch for which the thread
 * is held up. `aLargeVault` encrypts the records, serves them as one text from a worker thread and
 * signs a vault in against that server. `measureWith` lends this set-up to a measurement and
 * closes it afterwards, so the two figures share no vault, server or folder.
 */
import { hash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { open, rename } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { createRenewableFreshness } from '../apps/desktop/src/vault/freshness/vault-freshness.ts'
import { createMainGatewayVault } from '../apps/desktop/src/vault/session/main-gateway-vault.ts'
import { createDesktopVaultFetch } from '../apps/desktop/src/vault/transport/desktop-vault-fetch.ts'
import { createDurableRowsStore } from '../packages/durable-rows/src/index.ts'
import { OrvaneTavraApi } from '../packages/web-core/src/api/index.ts'
import type { SyncAnswer, SyncChange } from '../packages/web-core/src/records/index.ts'
import { createInitialVault, unlockVault } from '../packages/web-core/src/vault/index.ts'
import { type Figure, longestTaskDuring, ratio } from './compare.ts'

const RECORDS = 6000
const PASSWORD = 'a vault password'

/** A vault of 6,000 records on a server that does no work, unlocked in the main process. */
async function aLargeVault() {
  const { session, keyBundle, vault } = await createInitialVault(PASSWORD, 'ada')
  const secret = {
    type: 'api_secret',
    title: 'Models',
    service: 'openai',
    secret: 'sk-tidal-lantern',
    // So long that the feed has nearly as many bytes as the transport lets through.
    notes: 'n'.repeat(1000),
  }
  const changes: SyncChange[] = []
  // `seq` is worked out before the push, so it starts at 1, and the cursor of the finished feed
  // equals the `seq` of its last change.
  const add = (entityType: SyncChange['entityType'], entityId: string, record: { revision: number }) =>
    changes.push({ seq: changes.length + 1, entityType, entityId, revision: record.revision, record } as SyncChange)
  add('userKeyBundle', 'ada', keyBundle)
  add('vault', vault.id, vault)
  // Starts at 2, as the key bundle and the vault are in the feed already. The items are `item-2`
  // to `item-5999`, which makes 6,000 changes in all.
  for (let n = changes.length; n < RECORDS; n++)
    add('item', `item-${n}`, await session.createItem(vault.id, `item-${n}`, secret))

  const feed: SyncAnswer = { cursor: changes.length, changes }
  // The feed is turned into text once, and another thread serves it, so making the answer adds
  // nothing to the thread that is measured.
  const server = new Worker(new URL('./feed.worker.ts', import.meta.url), { workerData: JSON.stringify(feed) })
  const [port] = await once(server, 'message')
  const baseUrl = `http://127.0.0.1:${port}`

  const folder = mkdtempSync(join(tmpdir(), 'bench-vault-'))
  const transact = createDurableRowsStore({ file: join(folder, 'shield-freshness.json') })
  const fetchImpl = createDesktopVaultFetch({ origin: baseUrl })
  const signedIn = { sessionToken: 'token', accountId: 'ada', expiresAt: '2099-01-01T00:00:00.000Z' }
  const main = createMainGatewayVault({
    accounts: {
      login: async () => signedIn,
      finishTwoFactor: async () => signedIn,
      logout: async () => ({ ok: true }),
    },
    makeApi: () => new OrvaneTavraApi({ baseUrl, token: 'token', userId: 'ada', fetchImpl }),
    unlockVault,
    validateSnapshot: createRenewableFreshness({ transact }).validateSnapshot,
    authorizeUse: () => true,
  })
  await main.signIn({ email: 'ada@example.org', password: PASSWORD })

  function use() {
    // Read anew for each use, so that owner and generation are those of the current session. There
    // has to be one, so `signIn` comes first.
    const { ownerId, generation: sessionGeneration } = main.context()!
    // The last item of the feed.
    const connection = { connectionId: 'one', app: 'codex', provider: 'openai', itemId: `item-${RECORDS - 1}` }
    return main.withApiSecret({ ownerId, sessionGeneration, ...connection }, ({ secret }) => secret.length)
  }

  /** One read of the feed, a digest of each record, and one durable write of what was seen. */
  async function least() {
    const answer = (await (await fetch(baseUrl)).json()) as SyncAnswer
    const seen = answer.changes.map(({ entityId, revision, record }) => {
      return [entityId, revision, hash('sha256', JSON.stringify(record))]
    })
    const draft = join(folder, 'draft')
    await using file = await open(draft, 'w')
    await file.writeFile(JSON.stringify(seen))
    // The bytes have to be on the disk before the rename, or the new name could stand for a file
    // without its content.
    await file.sync()
    await rename(draft, join(folder, 'seen'))
  }

  async function close() {
    // The folder goes last, since the store keeps its file in it.
    main.lock()
    await server.terminate()
    rmSync(folder, { recursive: true })
  }
  return { use, least, close }
}

async function measureWith<Value>(measure: (vault: Awaited<ReturnType<typeof aLargeVault>>) => Promise<Value>) {
  const vault = await aLargeVault()
  // Closes after a failure too, and the promise settles only when the worker has ended.
  return measure(vault).finally(vault.close)
}

export const figures: Figure[] = [
  {
    name: "desktop: an AI app's use of a key in a vault of 6,000 records, to reading, digesting and noting them once",
    limit: 2.5,
    measure: () => measureWith(({ use, least }) => ratio(use, least)),
  },
  {
    name: 'desktop: milliseconds for which such a use holds up the main process at a stretch',
    limit: 50,
    // The first use isn't timed, so what is done just once doesn't count as the longest task.
    measure: () => measureWith(({ use }) => use().then(() => longestTaskDuring(use))),
  },
]
