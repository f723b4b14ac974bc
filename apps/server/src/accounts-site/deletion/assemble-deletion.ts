import { createPrivateKey, createPublicKey } from 'node:crypto'
import type { RequestListener } from 'node:http'
import type { AccountService } from '../../accounts/account-service.ts'
import type { SignIntent } from '../../accounts/deletion/deletion-order.ts'
import { errorName } from '../../lib/error-name.ts'
import type { AppId } from '../../memberships/app-memberships.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import { REPLAY_MS } from './commits.ts'
import { DeletionCoordinator } from './coordinator.ts'
import {
  createDeletionDelivery,
  type DeletionAlert,
  type DeletionDelivery,
  wakeUnattended,
} from './delivery/delivery.ts'
import { createReceiptsHandler } from './delivery/receipts-handler.ts'
import {
  createKolTransport,
  createMirelTransport,
  type KolTransportOptions,
  type TransportOptions,
} from './delivery/transports.ts'
import { createIntentSigner } from './intents.ts'
import { createTavraDeletionAdapter } from './tavra-adapter.ts'

export interface DeletionAssemblyOptions {
  store: CiphertextStore
  accounts: AccountService
  /** The public origin of the accounts site, by which the applications know who instructs them. */
  issuer: string
  /** Ed25519, as PEM text. Every application knows the public half under the name `kid`. */
  privateKey: string
  kid: string
  /** 32 bytes, which must be the same after a restart. */
  sealKey: Uint8Array
  /** The name in the certificate that the transports show. */
  coordinatorIdentity: string
  mirel: TransportOptions
  /** Left out where Kol isn't served. */
  kol?: KolTransportOptions | null
  /** The application that each peer speaks for, by the name in its certificate. */
  peers: Readonly<Record<string, AppId>>
  alert?: (event: DeletionAlert) => void
  now?: () => number
}

/** What the deletion routes need. Without it, they don't exist. */
export interface DeletionConfig {
  coordinator: Pick<DeletionCoordinator, 'commit' | 'status'>
  sign: SignIntent
}

export interface DeletionAssembly {
  /** For the server's auth configuration. */
  deletion: DeletionConfig
  /** Takes receipts. The host serves it over TLS that asks for client certificates and verifies them. */
  receipts: RequestListener
  /** The host closes it before the store. */
  delivery: DeletionDelivery
}

/**
 * How far an application's clock may be behind: intents are dated back by this much. An application refuses an intent
 * from the future, and after a refusal it is not asked again.
 */
const CLOCK_DIFFERENCE_MS = 5000

/**
 * Builds everything that a host needs to switch on deletion across applications.
 *
 * Deletions that an earlier process left unfinished in the store go on at once.
 */
export function assembleDeletion({
  store,
  accounts,
  issuer,
  privateKey,
  kid,
  sealKey,
  coordinatorIdentity,
  mirel,
  kol,
  peers,
  alert,
  now = Date.now,
}: DeletionAssemblyOptions): DeletionAssembly {
  const key = createPrivateKey(privateKey)
  const sign = createIntentSigner({ privateKey: key, kid, issuer, now })
  const signForApps = createIntentSigner({ privateKey: key, kid, issuer, now: () => now() - CLOCK_DIFFERENCE_MS })
  const keys = new Map([[kid, createPublicKey(key)]])
  const coordinator = new DeletionCoordinator({ store, accounts, verifyKeys: keys, sealKey, issuer, now })
  const worker = createDeletionDelivery({
    coordinator,
    sign: signForApps,
    mirel: createMirelTransport(mirel),
    kol: kol ? createKolTransport(kol) : null,
    tavra: createTavraDeletionAdapter({ store, intentKeys: keys, coordinatorIdentity, issuer, now }),
    coordinatorIdentity,
    alert,
    now,
  })
  store.enrolVaultOwners(now())

  const sweeps = setInterval(sweepReplayWindows, REPLAY_MS).unref()
  function sweepReplayWindows() {
    try {
      coordinator.sweepReplayWindows()
    } catch (error) {
      console.error('Sealed capabilities could not be removed yet:', errorName(error))
    }
  }

  const delivery: DeletionDelivery = Object.freeze({
    wake: worker.wake,
    close() {
      clearInterval(sweeps)
      return worker.close()
    },
  })
  wakeUnattended(delivery.wake)

  return {
    deletion: {
      coordinator: {
        commit(committer, body) {
          const answer = coordinator.commit(committer, body)
          // The answer goes out first: a large vault takes a moment to delete.
          setImmediate(wakeUnattended, delivery.wake)
          return answer
        },
        status: (operationId, reader) => coordinator.status(operationId, reader),
      },
      sign,
    },
    receipts: createReceiptsHandler({ coordinator, delivery, peers }),
    delivery,
  }
}
