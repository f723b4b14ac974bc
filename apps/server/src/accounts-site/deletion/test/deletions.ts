import { generateKeyPairSync, randomUUID } from 'node:crypto'
import type { DeletionOrder } from '../../../accounts/deletion/deletion-order.ts'
import { anAccountService } from '../../../accounts/test/an-account-service.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { aKeyBundle, anItem, aVault } from '../../../store/test/records.ts'
import { DeletionCoordinator } from '../coordinator.ts'
import { createDeletionDelivery, type DeletionAlert } from '../delivery/delivery.ts'
import type { AdapterAnswer } from '../delivery/transports.ts'
import { createIntentSigner, verifyDeletionIntent } from '../intents.ts'
import type { DeletionReceipt } from '../receipts.ts'
import { createTavraDeletionAdapter } from '../tavra-adapter.ts'

export const ISSUER = 'https://accounts.example'
export const KID = 'key-1'
export const SEAL_KEY = Buffer.alloc(32, 9)
export const COORDINATOR = 'deletions.accounts.example'
export const { privateKey, publicKey } = generateKeyPairSync('ed25519')
export const intentKeys = new Map([[KID, publicKey]])

/** Returns an application's answer to an intent. It gets the receipt with which a working application would answer. */
export type Application = (receipt: DeletionReceipt) => AdapterAnswer | Promise<AdapterAnswer>
export const deletes: Application = (receipt) => ({ status: 200, body: receipt })

/** Returns the receipt with which a working application answers an intent. */
export function receiptFor(intent: string, audience: 'mirel' | 'kol', now: number): DeletionReceipt {
  const nowSeconds = Math.floor(now / 1000)
  const claims = verifyDeletionIntent(intent, { keys: intentKeys, issuer: ISSUER, audience, nowSeconds })
  const generation = claims.generations[audience] ?? null
  return {
    version: 1,
    operationId: claims.operationId,
    app: audience,
    subjectHash: sha256Hex(claims.sub),
    generation,
    result: generation === null ? 'absent' : 'deleted',
    completedAt: new Date(now).toISOString(),
  }
}

/** People with a vault, and the services that delete across applications, over a store in memory. */
export function deletions() {
  const accounts = anAccountService()
  const { store, clock } = accounts
  const { now } = clock
  const options = { verifyKeys: intentKeys, sealKey: SEAL_KEY, issuer: ISSUER, now }
  const coordinator = new DeletionCoordinator({ store, accounts: accounts.service, ...options })
  const sign = createIntentSigner({ privateKey, kid: KID, issuer: ISSUER, now })
  const alerts: DeletionAlert[] = []

  /** Signs up somebody with a vault, who is enrolled in this product and in Mirel. */
  async function member(name: string) {
    const issued = await accounts.signUp(`${name}@example.org`)
    const { accountId: userId } = issued
    store.putKeyBundle(userId, aKeyBundle({ userId }))
    store.putVault(userId, `${name}-home`, aVault({ id: `${name}-home`, userId }))
    store.putItem(userId, `${name}-login`, anItem({ id: `${name}-login`, vaultId: `${name}-home`, userId }))
    store.enrolApp(userId, 'tavra', now())
    store.enrolApp(userId, 'mirel', now())
    return { accountId: userId, sessionTokenHash: sha256Hex(issued.sessionToken), sessionToken: issued.sessionToken }
  }

  /** Returns an intent like the one that people get for proving their password. */
  function intentOf(accountId: string, changes: Partial<DeletionOrder> = {}) {
    const generations = { mirel: 1, tavra: 1 }
    const operationId = randomUUID()
    return sign({ aud: 'accounts', sub: accountId, action: 'account-delete', generations, operationId, ...changes })
  }

  function commit(by: { accountId: string; sessionTokenHash: string }, changes: Partial<DeletionOrder> = {}) {
    return coordinator.commit(by, { version: 1, intent: intentOf(by.accountId, changes) })
  }

  /** The delivery worker of one process. A test closes it before it makes another, since only one ever runs. */
  function worker({ mirel = deletes, kol }: { mirel?: Application; kol?: Application } = {}) {
    const tavra = createTavraDeletionAdapter({
      store,
      intentKeys,
      coordinatorIdentity: COORDINATOR,
      issuer: ISSUER,
      now,
    })
    const asked = (app: 'mirel' | 'kol', answer: Application) => async (intent: string) =>
      answer(receiptFor(intent, app, now()))
    return createDeletionDelivery({
      coordinator,
      sign,
      mirel: asked('mirel', mirel),
      kol: kol ? asked('kol', kol) : null,
      tavra,
      coordinatorIdentity: COORDINATOR,
      alert: (event) => void alerts.push(event),
      now,
      jitter: (ms) => ms,
    })
  }

  return { ...accounts, coordinator, sign, alerts, member, intentOf, commit, worker }
}

export type Deletions = ReturnType<typeof deletions>
