/**
 * This product's own end of a deletion across applications: it takes an instruction and removes the account's vault.
 *
 * When a whole account is deleted, this removes only its vault too: the account itself is deleted last, elsewhere. The
 * instruction may come again, each time with a fresh intent, and gets the first receipt again.
 */
import { createPublicKey, KeyObject } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { exactObject, isJsonRequest } from '../../http/bodies.ts'
import { PEER, peerIdentity } from '../../http/peer-identity.ts'
import { route } from '../../http/routes.ts'
import { errorName } from '../../lib/error-name.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import { ValidationError } from '../../validate/checks.ts'
import { AuthorityError, refusalOf } from '../common/authority-error.ts'
import { siteJson } from '../common/site-answers.ts'
import { readVersionedJson } from '../common/versioned-json.ts'
import { verifyDeletionIntent } from './intents.ts'
import { peerHandler } from './peer-handler.ts'
import type { DeletionReceipt } from './receipts.ts'

interface AdapterOptions {
  store: CiphertextStore
  /** The public keys that verify the instructions, by their ids. */
  intentKeys: ReadonlyMap<string, KeyObject | string | Buffer>
  /** The name in the certificate of the one service that may instruct. */
  coordinatorIdentity: string
  issuer: string
  now?: () => number
  identify?: (request: IncomingMessage) => string | null
}

export interface Instruction {
  intent: unknown
  authenticatedServiceIdentity: string | null
}

/** Where every application takes its instructions. */
export const DELETION_ADAPTER_PATH = '/internal/v1/deletions'

const OWN_ACTIONS: unknown[] = ['tavra-data-delete', 'account-delete']

export type TavraDeletionAdapter = ReturnType<typeof createTavraDeletionAdapter>

export function createTavraDeletionAdapter({
  store,
  intentKeys,
  coordinatorIdentity,
  issuer,
  now = Date.now,
  identify = peerIdentity,
}: AdapterOptions) {
  const keys = new Map([...intentKeys].map(([kid, key]) => [kid, publicKeyOf(key)]))
  if (keys.size === 0 || !coordinatorIdentity) {
    throw new TypeError('adapter needs pinned keys and the coordinator identity')
  }

  function receive({ intent, authenticatedServiceIdentity }: Instruction): DeletionReceipt {
    if (authenticatedServiceIdentity !== coordinatorIdentity) throw new AuthorityError('unauthorised')
    const at = now()
    const nowSeconds = Math.floor(at / 1000)
    const { action, sub, operationId, generations, jti } = verifyDeletionIntent(intent, {
      keys,
      issuer,
      audience: 'tavra',
      nowSeconds,
    })
    if (!OWN_ACTIONS.includes(action)) throw new AuthorityError('wrong_action')

    const generation = generations.tavra
    const { removed, completedAt } = orRefusal(() => {
      store.useDeletionIntent(jti, operationId, at)
      const deletion = { operationId, deletedAt: at, generation }
      return store.deleteTavraData(sub, deletion, () => assertGeneration(sub, generation))
    })
    return {
      version: 1,
      operationId,
      app: 'tavra',
      subjectHash: sha256Hex(sub),
      generation,
      result: generation === null && !removed ? 'absent' : 'deleted',
      completedAt: new Date(completedAt).toISOString(),
    }
  }

  /** Refuses an instruction for another membership: one that comes late must not delete what was stored since. */
  function assertGeneration(accountId: string, expected: number | null) {
    // The memberships were deleted with the account, and nobody can store anything under its id any more.
    if (store.isAccountDeleted(accountId)) return
    const membership = store.appMembership(accountId, 'tavra')
    const current = membership && membership.state !== 'deleted' ? membership.generation : null
    if (expected === null && (current !== null || store.holdsVault(accountId))) {
      throw new AuthorityError('binding_conflict')
    }
    if (current !== expected) throw new AuthorityError('generation_mismatch')
  }

  async function takeInstruction(request: IncomingMessage) {
    const authenticatedServiceIdentity = identify(request)
    if (authenticatedServiceIdentity === null) throw new AuthorityError('unauthorised')
    if (!isJsonRequest(request)) throw new ValidationError('a JSON body is needed')
    const { intent } = exactObject(await readVersionedJson(request), ['version', 'intent'], 'an intent is needed')
    if (typeof intent !== 'string') throw new ValidationError('an intent is needed')
    return siteJson(200, receive({ intent, authenticatedServiceIdentity }))
  }

  const handle = peerHandler(route('POST', DELETION_ADAPTER_PATH, PEER, takeInstruction))

  return Object.freeze({ receive, handle })
}

function publicKeyOf(key: KeyObject | string | Buffer): KeyObject {
  const loaded = key instanceof KeyObject ? key : createPublicKey(key)
  if (loaded.asymmetricKeyType !== 'ed25519') throw new TypeError('intent keys must be Ed25519')
  return loaded
}

function orRefusal<T>(work: () => T): T {
  try {
    return work()
  } catch (error) {
    const refusal = refusalOf(error)
    if (refusal) throw refusal
    // Nothing was deleted, and the coordinator will repeat the instruction.
    console.error("An account's vault could not be deleted yet:", errorName(error))
    throw new AuthorityError('storage_unavailable')
  }
}
