/**
 * What Ada's client sends when she shares her home vault or the login in it. Keys and signatures are made up, since the
 * server doesn't check them.
 */
import type {
  ItemKeyEnvelope,
  ItemRecord,
  ItemShare,
  LiveItemRecord,
  SharingIdentity,
  VaultKeyEnvelope,
  VaultMembership,
  VaultRecord,
  VaultRotationPlan,
} from '@orvane-tavra/web-core/records'
import { query } from '../../database/query.ts'
import type { CiphertextStore } from '../ciphertext-store.ts'

/**
 * A fixed time keeps the records the same in every run.
 */
const time = '2026-01-15T12:00:00.000Z'
const keyId = `sha256:${'0f'.repeat(32)}`
/**
 * Vault and item envelopes both take these fields, so the two differ only in kind and in what they
 * are for.
 */
const sealed = { recipientKeyId: keyId, signerKeyId: keyId, encapsulatedSecret: 'AAAA', ciphertext: 'AAAA' }
const place = { vaultId: 'ada-home', ownerUserId: 'ada' }

/**
 * As in the builders below, `fields` is spread last, so whatever a test passes replaces the
 * default.
 */
export function aSharingIdentity(fields: Partial<SharingIdentity> = {}): SharingIdentity {
  const keys = { keyId, hpkePublicKey: 'AAAA', signingPublicKey: 'AAAA' }
  return { kind: 'sharingIdentity', version: 1, userId: 'ada', revision: 1, ...keys, createdAt: time, ...fields }
}

export function aMembership(memberUserId: string, fields: Partial<VaultMembership> = {}): VaultMembership {
  const times = { createdAt: time, updatedAt: time }
  const state = { revision: 1, generation: 1, role: 'viewer', status: 'active' } as const
  return { kind: 'vaultMembership', ...place, memberUserId, ...state, ...times, ...fields }
}

export function aVaultKeyEnvelope(recipientUserId: string, fields: Partial<VaultKeyEnvelope> = {}): VaultKeyEnvelope {
  const state = { generation: 1, role: 'viewer' } as const
  const common = { version: 1, ...place, recipientUserId, ...sealed, signature: 'AAAA' } as const
  return { kind: 'vaultKeyEnvelope', ...common, ...state, ...fields }
}

export function anItemShare(recipientUserId: string, fields: Partial<ItemShare> = {}): ItemShare {
  // Taken out first because the envelope has to repeat them: `{ generation: 3 }` gives 3 in the
  // share and in its envelope. A revoked share gets null for an envelope, unless the test passes
  // one.
  const { itemId = 'login', generation = 1, status = 'active' } = fields
  const common = { version: 1, ...place, recipientUserId, ...sealed, signature: 'AAAA' } as const
  const envelope: ItemKeyEnvelope = { kind: 'itemKeyEnvelope', ...common, itemId, generation }
  return {
    kind: 'itemShare',
    ...place,
    itemId,
    recipientUserId,
    revision: 1,
    generation,
    status,
    envelope: status === 'active' ? envelope : null,
    createdAt: time,
    updatedAt: time,
    ...fields,
  }
}

/**
 * Returns the plan by which Ada's client gives her home vault a new key and takes the vault back from `leaving`. The
 * items keep their envelopes, as they do when the client can't open an item and has to send it unchanged.
 */
export function aVaultRotation(store: CiphertextStore, leaving: string): VaultRotationPlan {
  // The vault must already be stored, since `next` below fails on undefined.
  const [vault] = records<VaultRecord>(store, "SELECT record_json FROM vaults WHERE id = 'ada-home'")
  const items = records<ItemRecord>(store, "SELECT record_json FROM vault_items WHERE vault_id = 'ada-home'")
  // Deleted items are left out of the plan.
  const liveItems = items.filter((item): item is LiveItemRecord => !item.deleted)
  // Members who were revoked earlier aren't written again.
  const members = store.listVaultMemberships('ada', 'ada-home').filter(({ status }) => status === 'active')
  // One above the highest generation in use: members at 1 and 2 give 3. The 0 makes it 1 when
  // there are no members, where `Math.max` alone would return -Infinity.
  const generation = Math.max(0, ...members.map((member) => member.generation)) + 1
  // Takes the active shares of the whole store, and `anItemShare` places each in Ada's home vault,
  // so the store should hold no others.
  const shares = records<ItemShare>(store, "SELECT record_json FROM item_shares WHERE status = 'active'")
  const statusOf = (userId: string) => (userId === leaving ? 'revoked' : 'active')
  // For `leaving`, the membership and item shares go up one revision as revoked, and no vault
  // envelope is made. The others stay active and get an envelope of the new generation.
  return {
    vault: next(vault!),
    items: liveItems.map(next),
    memberships: members.map((member) => ({ ...next(member), generation, status: statusOf(member.memberUserId) })),
    envelopes: members
      .filter((member) => member.memberUserId !== leaving)
      .map((member) => aVaultKeyEnvelope(member.memberUserId, { generation })),
    itemShares: shares.map(({ itemId, recipientUserId, revision, generation }) =>
      anItemShare(recipientUserId, {
        itemId,
        revision: revision + 1,
        generation: generation + 1,
        status: statusOf(recipientUserId),
      }),
    ),
  }
}

function records<Entity>({ db }: CiphertextStore, sql: string): Entity[] {
  return query<{ record_json: string }>(db, sql)
    .all()
    .map((row) => JSON.parse(row.record_json))
}

/**
 * Returns a copy, so the record read from the store stays as it was. Only the revision changes, by
 * the 1 that `assertNextRevision` asks for.
 */
function next<Entity extends { revision: number }>(record: Entity): Entity {
  return { ...record, revision: record.revision + 1 }
}
