/**
 * Sharing between people: the key directory, shared vaults and items, and the new keys once somebody loses access.
 *
 * Each record is checked for its exact shape and for the caller as its owner. What else a share needs is for the store
 * to say, and the client never learns why it refused.
 */
import type { ItemRotationPlan, VaultRotationPlan } from '@orvane-tavra/web-core/records'
import { json } from '../http/answers.ts'
import { readCallerJson } from '../http/caller-body.ts'
import type { RouteContext } from '../http/context.ts'
import { jsonInTurns } from '../http/in-turns.ts'
import { NotFoundError } from '../store/errors.ts'
import { isPlainObject, type PlainObject, ValidationError } from '../validate/checks.ts'
import {
  assertItemShareRecord,
  assertSharingIdentityRecord,
  assertVaultKeyEnvelopeRecord,
  assertVaultMembershipRecord,
} from '../validate/sharing-records.ts'
import { assertItemRecord, assertVaultRecord } from '../validate/vault-records.ts'
import { writeRequest } from './records.ts'

/**
 * Bytes and values: a vault's rotation holds all of its items, an item's all of its shares. Were it too large, nobody
 * could be shut out any more.
 */
const VAULT_ROTATION_LIMITS = [64 * 1024 * 1024, 2_500_000] as const
/**
 * The same pair for a single item and its shares: 1,000,000 bytes and 30,000 values, against
 * 67,108,864 bytes and 2,500,000 values for a vault. It is spread into `readCallerJson`, so the
 * order of the two numbers counts.
 */
const ITEM_ROTATION_LIMITS = [1_000_000, 30_000] as const

/** Anybody may read the public keys of anybody else. */
export function readSharingIdentity({ principal, store }: RouteContext, userId = principal.userId) {
  // Called without a `userId`, this looks up the caller's own record.
  const record = store.getSharingIdentity(userId)
  if (!record) throw new NotFoundError()
  return json(200, { record })
}

/**
 * Both the check and the write take the owner from the principal, so the body cannot choose whose
 * identity is replaced.
 */
export async function putSharingIdentity(context: RouteContext) {
  const { principal, store } = context
  const { record, ifRevision } = writeRequest(await readCallerJson(context))
  assertSharingIdentityRecord(record, principal.userId)
  return json(200, store.putSharingIdentity(principal.userId, record, ifRevision))
}

export async function shareVault(context: RouteContext, vaultId: string) {
  const { principal, store } = context
  const body = await readCallerJson(context)
  const { membership, envelope } = fieldsOf(body)
  // The body alone says who the new member is, so `memberUserId` is handed back from the record
  // itself. What is held against outside values here is the owner and the vault. The assertion
  // also gives `membership` its type, which the next line needs.
  assertVaultMembershipRecord(membership, principal.userId, vaultId, fieldsOf(membership).memberUserId)
  // The envelope must be for the member just checked: a membership for `bea` with an envelope for
  // `cleo` stops here, before the store is called.
  assertVaultKeyEnvelopeRecord(envelope, principal.userId, vaultId, membership.memberUserId)
  const { ifRevision } = writeRequest(body)
  // Membership and envelope go to the store in one call, under one `ifRevision`.
  return json(200, store.commitVaultShare(principal.userId, vaultId, membership, envelope, ifRevision))
}

export function listVaultMembers({ principal, store }: RouteContext, vaultId: string) {
  return json(200, { records: store.listVaultMemberships(principal.userId, vaultId) })
}

export async function rotateVault(context: RouteContext, vaultId: string) {
  const { principal, store } = context
  // The limits have to be given here, as the body is read before anything in the plan can be
  // checked.
  const { plan } = fieldsOf(await readCallerJson(context, ...VAULT_ROTATION_LIMITS))
  assertVaultRotationPlan(plan, principal.userId, vaultId)
  return json(200, store.commitVaultRotation(principal.userId, vaultId, plan))
}

export function readSharedVault({ principal, store }: RouteContext, vaultId: string) {
  // A shared vault is sent as text in turns, like the sync feed, while the lists and the single
  // item in this module go out through `json`.
  return jsonInTurns(store.sharedVaultText(principal.userId, vaultId))
}

export function listIncomingVaults({ principal, store }: RouteContext) {
  return json(200, { records: store.listIncomingVaultShares(principal.userId) })
}

export function listIncomingItems({ principal, store }: RouteContext) {
  return json(200, { records: store.listIncomingItemShares(principal.userId) })
}

export async function putItemShare(context: RouteContext, itemId: string, recipientUserId: string) {
  const { principal, store } = context
  const { record, ifRevision } = writeRequest(await readCallerJson(context))
  // Here item and recipient are both given from outside the body, and the record has to agree with
  // them.
  assertItemShareRecord(record, principal.userId, itemId, recipientUserId)
  return json(200, store.putItemShare(principal.userId, itemId, recipientUserId, record, ifRevision))
}

export function listItemShares({ principal, store }: RouteContext, itemId: string) {
  return json(200, { records: store.listItemShares(principal.userId, itemId) })
}

export async function rotateItem(context: RouteContext, itemId: string) {
  const { principal, store } = context
  const { plan } = fieldsOf(await readCallerJson(context, ...ITEM_ROTATION_LIMITS))
  assertItemRotationPlan(plan, principal.userId, itemId)
  return json(200, store.commitItemShareRotation(principal.userId, itemId, plan))
}

export function readSharedItem({ principal, store }: RouteContext, itemId: string) {
  return json(200, store.getSharedItem(principal.userId, itemId))
}

/**
 * Checks the vault first, then that the lists are lists, then one record after another. Owner and
 * vault are held against the request. The records are not compared with each other, so whether a
 * list is complete or names somebody twice is not decided here.
 */
function assertVaultRotationPlan(plan: unknown, userId: string, vaultId: string): asserts plan is VaultRotationPlan {
  const { vault, items, memberships, envelopes, itemShares = [] } = fieldsOf(plan)
  assertVaultRecord(vault, userId, vaultId)
  // This has to come before the loops: `for...of` over a missing list would throw a `TypeError`
  // instead of a `ValidationError`. `itemShares` may be left out and then counts as empty, but
  // `null` is refused, since a default stands in only for `undefined`.
  if (![items, memberships, envelopes, itemShares].every(Array.isArray)) {
    throw new ValidationError('invalid rotation plan')
  }
  for (const item of items as unknown[]) assertItemRecord(item, userId, fieldsOf(item).id)
  for (const membership of memberships as unknown[]) {
    assertVaultMembershipRecord(membership, userId, vaultId, fieldsOf(membership).memberUserId)
  }
  for (const envelope of envelopes as unknown[]) {
    assertVaultKeyEnvelopeRecord(envelope, userId, vaultId, fieldsOf(envelope).recipientUserId)
  }
  for (const share of itemShares as unknown[]) {
    const { itemId, recipientUserId } = fieldsOf(share)
    assertItemShareRecord(share, userId, itemId, recipientUserId)
  }
}

/**
 * Unlike the items of a vault's plan, this item must have the id that was asked for. `shares` may
 * be empty but not absent: `{ item, shares: [] }` gets past the list check, `{ item }` does not.
 */
function assertItemRotationPlan(plan: unknown, userId: string, itemId: string): asserts plan is ItemRotationPlan {
  const { item, shares } = fieldsOf(plan)
  assertItemRecord(item, userId, itemId)
  if (!Array.isArray(shares)) throw new ValidationError('invalid item rotation plan')
  for (const share of shares) assertItemShareRecord(share, userId, itemId, fieldsOf(share).recipientUserId)
}

/** What is no object has no fields, and the check of what should stand in them says so. */
function fieldsOf(value: unknown): PlainObject {
  // The empty object keeps destructuring from throwing. For a body of `null`, `plan` is
  // `undefined`, its fields are too, and so the check of the vault or item is what refuses the
  // request.
  return isPlainObject(value) ? value : {}
}
