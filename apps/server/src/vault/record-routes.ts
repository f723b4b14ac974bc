/**
 * The routes of key bundles, vaults, items and the change feed. The handlers check the exact shape of each record, and
 * the store decides whether to write it.
 */
import { isDeepStrictEqual } from 'node:util'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { immediate } from '../database/transaction.ts'
import { json } from '../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../http/api-request.ts'
import { type Principal, USER_ONLY } from '../http/callers.ts'
import { requireFresh } from '../http/fresh.ts'
import { jsonInPieces } from '../http/json-in-pieces.ts'
import { route } from '../http/routes.ts'
import { writeRequest } from '../http/write-request.ts'
import { NotFoundError } from '../lib/refusals.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import { ValidationError } from '../validate/checks.ts'
import { assertItemRecord, assertKeyBundleRecord, assertVaultRecord } from '../validate/vault-records.ts'

export interface VaultServices {
  store: CiphertextStore
  /** Accepts key bundles with a password derivation too weak for anything but tests. */
  allowInsecureTestKdf: boolean
}

type VaultRequest = CallerRequest & VaultServices

// biome-ignore format: a table reads by its columns
export const recordRoutes: readonly ApiRoute<VaultServices>[] = [
  route('GET', '/api/key-bundle',  USER_ONLY, readKeyBundle),
  route('PUT', '/api/key-bundle',  USER_ONLY, putKeyBundle),
  route('GET', '/api/sync',        USER_ONLY, readChanges),
  route('PUT', '/api/vaults/:id',  USER_ONLY, putVault),
  route('PUT', '/api/items/:id',   USER_ONLY, putItem),
]

function readKeyBundle({ principal, store }: VaultRequest) {
  const record = store.getKeyBundle(principal.userId)
  if (!record) throw new NotFoundError()
  return json(200, { record })
}

async function putKeyBundle(asked: VaultRequest) {
  const { authenticate, principal, store, allowInsecureTestKdf } = asked
  const { record, ifRevision } = writeRequest(await readCallerJson(asked))
  assertKeyBundleRecord(record, principal.userId, { allowInsecureTestKdf })
  const written = immediate(store.db, () => {
    const replaced = store.getKeyBundle(principal.userId)
    const result = store.putKeyBundle(principal.userId, record, ifRevision, { inTransaction: true })
    // Checked after the write, which a refusal undoes: an outdated client has to learn of the revision conflict first.
    if (replaced && !differsOnlyInPasskeys(replaced, record)) assertMayReplaceKeys(authenticate())
    return result
  })
  return json(200, written)
}

function differsOnlyInPasskeys(replaced: KeyBundle, next: KeyBundle): boolean {
  const { revision, passkeys } = next
  return isDeepStrictEqual({ ...replaced, revision, passkeys }, { ...next, passkeys })
}

/**
 * Whoever finds an old session must not be able to lock the owner out or end their sharing. So only somebody who has
 * just signed in changes how the password and the Recovery Key open the vault, or replaces the account's sharing keys.
 * With the development token nobody signs in.
 */
export function assertMayReplaceKeys({ session }: Principal) {
  if (session) requireFresh(session)
}

async function putVault(asked: VaultRequest, vaultId: string) {
  const { authenticate, principal, store } = asked
  const { record, ifRevision } = writeRequest(await readCallerJson(asked))
  assertVaultRecord(record, principal.userId, vaultId)
  // Without its record, nothing in the vault can be opened.
  if (record.deleted) assertMayReplaceKeys(authenticate())
  return json(200, store.putVault(principal.userId, vaultId, record, ifRevision))
}

async function putItem(asked: VaultRequest, itemId: string) {
  const { principal, store } = asked
  const { record, ifRevision } = writeRequest(await readCallerJson(asked))
  assertItemRecord(record, principal.userId, itemId)
  return json(200, store.putItem(principal.userId, itemId, record, ifRevision))
}

/**
 * Answers every change of the account after the cursor. Devices read from the start each time. With `items=newest` the
 * earlier versions of items are left out.
 */
export function readChanges({ query, principal, store }: Pick<VaultRequest, 'query' | 'principal' | 'store'>) {
  const after = Number(query.get('after') ?? 0)
  if (!Number.isSafeInteger(after) || after < 0) throw new ValidationError('invalid sync cursor')
  return jsonInPieces(store.syncText(principal.userId, after, { newestItems: query.get('items') === 'newest' }))
}
