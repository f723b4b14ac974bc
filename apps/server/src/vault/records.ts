/** Key bundle, vaults and items: each write is checked for its exact shape, then left to the store's rules. */
import { json } from '../http/answers.ts'
import { readCallerJson } from '../http/caller-body.ts'
import type { RouteContext } from '../http/context.ts'
import { NotFoundError } from '../store/errors.ts'
import { isPlainObject } from '../validate/checks.ts'
import { assertItemRecord, assertKeyBundleRecord, assertVaultRecord } from '../validate/vault-records.ts'

export function readKeyBundle({ principal, store }: RouteContext) {
  const record = store.getKeyBundle(principal.userId)
  if (!record) throw new NotFoundError()
  return json(200, { record })
}

export async function putKeyBundle(context: RouteContext) {
  const { principal, store, allowInsecureTestKdf } = context
  const { record, ifRevision } = writeRequest(await readCallerJson(context))
  assertKeyBundleRecord(record, principal.userId, { allowInsecureTestKdf })
  return json(200, store.putKeyBundle(principal.userId, record, ifRevision))
}

export async function putVault(context: RouteContext, vaultId: string) {
  const { principal, store } = context
  const { record, ifRevision } = writeRequest(await readCallerJson(context))
  assertVaultRecord(record, principal.userId, vaultId)
  return json(200, store.putVault(principal.userId, vaultId, record, ifRevision))
}

export async function putItem(context: RouteContext, itemId: string) {
  const { principal, store } = context
  const { record, ifRevision } = writeRequest(await readCallerJson(context))
  assertItemRecord(record, principal.userId, itemId)
  return json(200, store.putItem(principal.userId, itemId, record, ifRevision))
}

interface WriteRequest {
  record: unknown
  /** The revision that the write replaces; null for a new record. */
  ifRevision: number | null
}

/** A body that is no object holds no record, and the check of the record says so. */
export function writeRequest(body: unknown): WriteRequest {
  const { record, ifRevision } = isPlainObject(body) ? body : {}
  return { record, ifRevision: ifRevision == null ? null : revisionNumber(ifRevision) }
}

/** What can't be read as a number names no revision, and so conflicts with every one. */
function revisionNumber(value: unknown): number {
  return typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN
}
