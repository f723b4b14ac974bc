import type { OrvaneTavraApi } from '../api/index.ts'
import { utf8 } from '../encoding.ts'
import type { LiveItemRecord, SharingIdentity } from '../records/index.ts'
import {
  generateSharingIdentity,
  INTERNAL_SHARING_IDENTITY_TYPE,
  type PrivateSharingIdentity,
  publicSharingIdentityFromPrivate,
} from '../sharing/index.ts'
import type { DecryptedItem, VaultSession } from '../vault/index.ts'
import { ensureSystemVault } from '../vault/system-vault.ts'
import { isVaultOfKind, ownVaultId, VaultKind } from '../vault/vault-ids.ts'

const VAULT_ID_DOMAIN = 'orvane-tavra/system-vault-of-identity/v1'

export interface OwnSharingIdentity {
  privateIdentity: PrivateSharingIdentity
  publicRecord: SharingIdentity
  /** The item that holds the private identity. */
  itemRecord: LiveItemRecord
  /** Whether this call made the identity. */
  created: boolean
}

/**
 * Makes sure that the account has a sharing identity: the private half in its system vault, the public half in the key
 * directory. Run after every unlock, with the decrypted items of the session's own vaults.
 *
 * The private half is stored first. So after a failure the next run publishes the identity that it finds, and makes no
 * second one. Two devices that run this at the same moment can still store two identities. The one whose public half
 * the directory accepted is the account's.
 */
export async function ensureSharingIdentity({
  api,
  session,
  decryptedItems,
}: {
  api: OrvaneTavraApi
  session: VaultSession
  decryptedItems: readonly DecryptedItem[]
}): Promise<OwnSharingIdentity> {
  const stored = await storedIdentities(session, decryptedItems)
  if (stored.length === 0) return createIdentity(api, session)

  const published = await api.getSharingIdentity()
  const found = published ? stored.find(({ payload }) => payload.keyId === published.keyId) : stored[0]
  if (!found) throw new Error('server sharing identity does not match encrypted local identity')

  const itemRecord = isInSystemVault(found) ? found.record : await copyToSystemVault(api, session, found)
  await deleteOtherCopies(api, session, found, decryptedItems)
  const privateIdentity = found.payload as unknown as PrivateSharingIdentity
  const publicRecord = published ?? (await publish(api, session, publicSharingIdentityFromPrivate(privateIdentity)))
  return { privateIdentity, publicRecord, itemRecord, created: false }
}

/**
 * Returns the identities in the system vault, or those in other vaults when the account has no system vault. Somebody
 * who has the key of another vault could put their own sharing keys there. A dishonest server could then publish these
 * as this person's, and withhold the right ones.
 *
 * If the connection was lost after the system vault was made for an identity, that identity is still in another vault.
 * The system vault's id tells it from all others.
 */
async function storedIdentities(session: VaultSession, items: readonly DecryptedItem[]): Promise<DecryptedItem[]> {
  const stored = items.filter(isIdentity)
  const vaultIds = session.vaultIds()
  const moved = stored.filter(isInSystemVault)
  if (moved.length > 0) return moved
  if (!ownVaultId(vaultIds, VaultKind.system)) return stored
  const idsOfTheirVaults = await Promise.all(stored.map(systemVaultIdFor))
  return stored.filter((_, index) => vaultIds.includes(idsOfTheirVaults[index]!))
}

const isIdentity = ({ payload }: DecryptedItem) => payload.type === INTERNAL_SHARING_IDENTITY_TYPE

const isInSystemVault = ({ record }: DecryptedItem) => isVaultOfKind(record.vaultId, VaultKind.system)

async function createIdentity(api: OrvaneTavraApi, session: VaultSession): Promise<OwnSharingIdentity> {
  const vaultId = await ensureSystemVault(api, session)
  const { privatePayload, publicRecord } = await generateSharingIdentity(session.userId)
  const itemRecord = await session.createItem(vaultId, crypto.randomUUID(), privatePayload)
  await api.putItem(itemRecord)
  await publish(api, session, publicRecord)
  return { privateIdentity: privatePayload, publicRecord, itemRecord, created: true }
}

async function copyToSystemVault(api: OrvaneTavraApi, session: VaultSession, identity: DecryptedItem) {
  const vaultId = await ensureSystemVault(api, session, await systemVaultIdFor(identity))
  const copy = await session.createItem(vaultId, crypto.randomUUID(), identity.payload)
  await api.putItem(copy)
  return copy
}

/** Deletes an identity from vaults that can be shared, since members of such a vault would get the private keys. */
async function deleteOtherCopies(
  api: OrvaneTavraApi,
  session: VaultSession,
  { payload: { keyId } }: DecryptedItem,
  items: readonly DecryptedItem[],
): Promise<void> {
  for (const item of items) {
    if (!isIdentity(item) || isInSystemVault(item) || item.payload.keyId !== keyId) continue
    await api.putItem(session.deleteItem(item.record), item.record.revision)
  }
}

/**
 * Returns the id of the system vault that is made for an identity: a digest over the whole identity, in the form of a
 * UUID. Only the vault's owner can make a vault that opens under this id, and no other identity has the same digest.
 */
async function systemVaultIdFor({ payload }: DecryptedItem): Promise<string> {
  const identity = utf8(JSON.stringify([VAULT_ID_DOMAIN, payload]))
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', identity))
  const digits = Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')
  const uuid = digits.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '$1-$2-$3-$4-$5')
  return `${VaultKind.system}-${uuid}`
}

async function publish(api: OrvaneTavraApi, session: VaultSession, record: SharingIdentity): Promise<SharingIdentity> {
  session.assertUnlocked()
  await api.putSharingIdentity(record)
  return record
}
