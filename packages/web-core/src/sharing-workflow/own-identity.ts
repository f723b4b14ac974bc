import type { OrvaneTavraApi } from '../api/index.ts'
import type { LiveItemRecord, SharingIdentity } from '../records/index.ts'
import {
  generateSharingIdentity,
  INTERNAL_SHARING_IDENTITY_TYPE,
  type PrivateSharingIdentity,
  publicSharingIdentityFromPrivate,
} from '../sharing/index.ts'
import type { DecryptedItem, VaultSession } from '../vault/index.ts'
import { ensureSystemVault } from '../vault/system-vault.ts'
import { isVaultOfKind, ownVaultId, VaultKind } from '../vault-ids.ts'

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
  const stored = storedIdentities(session, decryptedItems)
  if (stored.length === 0) return createIdentity(api, session)

  const published = await api.getSharingIdentity()
  const found = published ? stored.find(({ payload }) => payload.keyId === published.keyId) : stored[0]
  if (!found) throw new Error('server sharing identity does not match encrypted local identity')

  const itemRecord = isInSystemVault(found) ? found.record : await moveToSystemVault(api, session, found)
  const privateIdentity = found.payload as unknown as PrivateSharingIdentity
  const publicRecord = published ?? (await publish(api, session, publicSharingIdentityFromPrivate(privateIdentity)))
  return { privateIdentity, publicRecord, itemRecord, created: false }
}

/**
 * Returns the identities in the system vault, or those in other vaults when the account has no system vault. Somebody
 * who has the key of another vault could put their own sharing keys there. A dishonest server could then publish these
 * as this person's, and withhold the right ones.
 */
function storedIdentities(session: VaultSession, items: readonly DecryptedItem[]): DecryptedItem[] {
  const stored = items.filter(({ payload }) => payload.type === INTERNAL_SHARING_IDENTITY_TYPE)
  return ownVaultId(session.vaultIds(), VaultKind.system) ? stored.filter(isInSystemVault) : stored
}

const isInSystemVault = ({ record }: DecryptedItem) => isVaultOfKind(record.vaultId, VaultKind.system)

async function createIdentity(api: OrvaneTavraApi, session: VaultSession): Promise<OwnSharingIdentity> {
  const vaultId = await ensureSystemVault(api, session)
  const { privatePayload, publicRecord } = await generateSharingIdentity(session.userId)
  const itemRecord = await session.createItem(vaultId, crypto.randomUUID(), privatePayload)
  await api.putItem(itemRecord)
  await publish(api, session, publicRecord)
  return { privateIdentity: privatePayload, publicRecord, itemRecord, created: true }
}

/** Moves an identity out of a vault that can be shared, since members of that vault would get the private keys. */
async function moveToSystemVault(api: OrvaneTavraApi, session: VaultSession, { record, payload }: DecryptedItem) {
  const vaultId = await ensureSystemVault(api, session)
  const moved = await session.createItem(vaultId, crypto.randomUUID(), payload)
  await api.putItem(moved)
  await api.putItem(session.deleteItem(record), record.revision)
  return moved
}

async function publish(api: OrvaneTavraApi, session: VaultSession, record: SharingIdentity): Promise<SharingIdentity> {
  session.assertUnlocked()
  await api.putSharingIdentity(record)
  return record
}
