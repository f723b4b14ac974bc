/**
 * Sharing between people: the key directory, shared vaults and items, and the new keys once somebody loses access.
 *
 * A handler checks that each record has its exact shape and that the caller owns it. The store checks everything else,
 * and the client never learns why the store refused.
 */
import { isDeepStrictEqual } from 'node:util'
import type { ItemRotationPlan, VaultRotationPlan } from '@orvane-tavra/web-core/records'
import { immediate } from '../database/transaction.ts'
import { type Answer, json } from '../http/answers.ts'
import { type ApiRoute, type CallerRequest, readCallerJson } from '../http/api-request.ts'
import { USER_ONLY } from '../http/callers.ts'
import { inTurns } from '../http/in-turns.ts'
import { jsonInPieces, largeJson } from '../http/json-in-pieces.ts'
import { route } from '../http/routes.ts'
import { writeRequest } from '../http/write-request.ts'
import { NotFoundError } from '../lib/refusals.ts'
import type { Steps } from '../lib/steps.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import { isPlainObject, type PlainObject, ValidationError } from '../validate/checks.ts'
import {
  assertItemShareRecord,
  assertSharingIdentityRecord,
  assertVaultKeyEnvelopeRecord,
  assertVaultMembershipRecord,
} from '../validate/sharing-records.ts'
import { assertItemRecord, assertVaultRecord } from '../validate/vault-records.ts'
import { assertMayReplaceKeys } from './record-routes.ts'

/**
 * The largest bodies, in bytes. A vault's rotation holds all its items. An item's rotation holds the item, which may
 * fill a usual body by itself, and a share for each person that an item can be shared with. If it were refused for its
 * size, the owner couldn't take access back from anybody.
 */
const MAX_VAULT_ROTATION_BYTES = 64 * 1024 * 1024
const MAX_ITEM_ROTATION_BYTES = 10_000_000

interface SharingServices {
  store: CiphertextStore
}

type SharingRequest = CallerRequest & SharingServices

// biome-ignore format: a table reads by its columns
export const sharingRoutes: readonly ApiRoute<SharingServices>[] = [
  route('GET', '/api/sharing/identity',                  USER_ONLY, readSharingIdentity),
  route('PUT', '/api/sharing/identity',                  USER_ONLY, putSharingIdentity),
  route('GET', '/api/sharing/identity/:id',              USER_ONLY, readSharingIdentity),
  route('PUT', '/api/sharing/vaults/:id/shares',         USER_ONLY, shareVault),
  route('GET', '/api/sharing/vaults/:id/members',        USER_ONLY, listVaultMembers),
  route('PUT', '/api/sharing/vaults/:id/rotate',         USER_ONLY, rotateVault),
  route('GET', '/api/sharing/vaults/:id/snapshot',       USER_ONLY, readSharedVault),
  route('GET', '/api/sharing/incoming/vaults',           USER_ONLY, listIncomingVaults),
  route('GET', '/api/sharing/incoming/items',            USER_ONLY, listIncomingItems),
  route('PUT', '/api/sharing/items/:id/recipients/:id',  USER_ONLY, putItemShare),
  route('GET', '/api/sharing/items/:id/recipients',      USER_ONLY, listItemShares),
  route('PUT', '/api/sharing/items/:id/rotate',          USER_ONLY, rotateItem),
  route('GET', '/api/sharing/items/:id',                 USER_ONLY, readSharedItem),
]

/** Everybody with an account may read everybody's public keys. */
function readSharingIdentity({ principal, store }: SharingRequest, userId = principal.userId) {
  const record = store.getSharingIdentity(userId)
  if (!record) throw new NotFoundError()
  return json(200, { record })
}

async function putSharingIdentity(asked: SharingRequest) {
  const { authenticate, principal, store } = asked
  const { record, ifRevision } = writeRequest(await readCallerJson(asked))
  assertSharingIdentityRecord(record, principal.userId)
  const written = immediate(store.db, () => {
    const replaced = store.getSharingIdentity(principal.userId)
    const result = store.putSharingIdentity(principal.userId, record, ifRevision)
    // Checked after the write, which a refusal undoes: a device that was too late has to learn of the conflict first.
    const isNew = replaced && !isDeepStrictEqual({ ...replaced, revision: record.revision }, record)
    if (isNew) assertMayReplaceKeys(authenticate())
    return result
  })
  return json(200, written)
}

async function shareVault(asked: SharingRequest, vaultId: string) {
  const { principal, store } = asked
  const body = await readCallerJson(asked)
  const { membership, envelope } = fieldsOf(body)
  assertVaultMembershipRecord(membership, principal.userId, vaultId, fieldsOf(membership).memberUserId)
  assertVaultKeyEnvelopeRecord(envelope, principal.userId, vaultId, membership.memberUserId)
  const { ifRevision } = writeRequest(body)
  return json(200, store.commitVaultShare(principal.userId, vaultId, membership, envelope, ifRevision))
}

function listVaultMembers({ principal, store }: SharingRequest, vaultId: string) {
  return jsonInPieces(store.vaultMembershipsText(principal.userId, vaultId))
}

async function rotateVault(asked: SharingRequest, vaultId: string) {
  const body = await readCallerJson(asked, MAX_VAULT_ROTATION_BYTES)
  return inTurns(asked.request, rotateInSteps(asked, vaultId, body))
}

function* rotateInSteps({ principal, store }: SharingRequest, vaultId: string, body: unknown): Steps<Answer> {
  const plan = yield* checkVaultRotationPlan(fieldsOf(body).plan, principal.userId, vaultId)
  return yield* largeJson(200, yield* store.rotateVaultInSteps(principal.userId, vaultId, plan))
}

function readSharedVault({ principal, store }: SharingRequest, vaultId: string) {
  return jsonInPieces(store.sharedVaultText(principal.userId, vaultId))
}

function listIncomingVaults({ principal, store }: SharingRequest) {
  return jsonInPieces(store.incomingVaultSharesText(principal.userId))
}

function listIncomingItems({ principal, store }: SharingRequest) {
  return jsonInPieces(store.incomingItemSharesText(principal.userId))
}

async function putItemShare(asked: SharingRequest, itemId: string, recipientUserId: string) {
  const { principal, store } = asked
  const { record, ifRevision } = writeRequest(await readCallerJson(asked))
  assertItemShareRecord(record, principal.userId, itemId, recipientUserId)
  return json(200, store.putItemShare(principal.userId, itemId, recipientUserId, record, ifRevision))
}

function listItemShares({ principal, store }: SharingRequest, itemId: string) {
  return jsonInPieces(store.itemSharesText(principal.userId, itemId))
}

async function rotateItem(asked: SharingRequest, itemId: string) {
  const { principal, store } = asked
  const { plan } = fieldsOf(await readCallerJson(asked, MAX_ITEM_ROTATION_BYTES))
  assertItemRotationPlan(plan, principal.userId, itemId)
  return json(200, store.commitItemShareRotation(principal.userId, itemId, plan))
}

function readSharedItem({ principal, store }: SharingRequest, itemId: string) {
  return json(200, store.getSharedItem(principal.userId, itemId))
}

/** Returns the plan once it has its exact shape. It can have 150,000 items, and more shares. */
function* checkVaultRotationPlan(plan: unknown, userId: string, vaultId: string): Steps<VaultRotationPlan> {
  const { vault, items, memberships, envelopes, itemShares = [] } = fieldsOf(plan)
  assertVaultRecord(vault, userId, vaultId)
  if (![items, memberships, envelopes, itemShares].every(Array.isArray)) {
    throw new ValidationError('invalid rotation plan')
  }
  for (const item of items as unknown[]) {
    assertItemRecord(item, userId, fieldsOf(item).id)
    yield
  }
  for (const membership of memberships as unknown[]) {
    assertVaultMembershipRecord(membership, userId, vaultId, fieldsOf(membership).memberUserId)
  }
  for (const envelope of envelopes as unknown[]) {
    assertVaultKeyEnvelopeRecord(envelope, userId, vaultId, fieldsOf(envelope).recipientUserId)
  }
  for (const share of itemShares as unknown[]) {
    const { itemId, recipientUserId } = fieldsOf(share)
    assertItemShareRecord(share, userId, itemId, recipientUserId)
    yield
  }
  return plan as VaultRotationPlan
}

function assertItemRotationPlan(plan: unknown, userId: string, itemId: string): asserts plan is ItemRotationPlan {
  const { item, shares } = fieldsOf(plan)
  assertItemRecord(item, userId, itemId)
  if (!Array.isArray(shares)) throw new ValidationError('invalid item rotation plan')
  for (const share of shares) assertItemShareRecord(share, userId, itemId, fieldsOf(share).recipientUserId)
}

/** Returns no fields for a value that is no object. The checks of the missing fields then refuse it. */
function fieldsOf(value: unknown): PlainObject {
  return isPlainObject(value) ? value : {}
}
