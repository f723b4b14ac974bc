import { withBytes } from '../crypto.ts'
import type { Bytes } from '../encoding.ts'
import type { ItemKeyEnvelope, LiveItemRecord, SharingIdentity } from '../records/index.ts'
import {
  assertPrivateIdentity,
  assertPublicIdentity,
  createItemKeyEnvelope,
  type PrivateSharingIdentity,
} from '../sharing/index.ts'
import { decryptSharedItem, type VaultSession } from '../vault/index.ts'

const MACHINE_UID = /^mach_[a-z2-7]{26}$/

/**
 * Seals the Item Key of one API secret to a machine, which can then use the secret while nobody is there. The caller
 * passes either the session or the Item Key itself, which is left as it was.
 */
export async function createMachineEnvelope({
  session,
  itemKey,
  ownerPrivateIdentity,
  machinePublicIdentity,
  machineUid,
  itemRecord,
  generation,
}: {
  session?: Pick<VaultSession, 'withItemKey'>
  itemKey?: Uint8Array
  ownerPrivateIdentity: PrivateSharingIdentity
  machinePublicIdentity: SharingIdentity
  machineUid: string
  itemRecord: LiveItemRecord
  generation: number
}): Promise<ItemKeyEnvelope> {
  assertPrivateIdentity(ownerPrivateIdentity)
  await assertPublicIdentity(machinePublicIdentity)
  const isWhole =
    MACHINE_UID.test(machineUid) &&
    itemRecord?.id &&
    itemRecord.vaultId &&
    !(session && itemKey) &&
    Number.isSafeInteger(generation) &&
    generation >= 1
  if (!isWhole) throw new Error('invalid machine envelope input')

  async function seal(key: Bytes): Promise<ItemKeyEnvelope> {
    const payload = await decryptSharedItem(itemRecord, key)
    if (payload?.type !== 'api_secret' || typeof payload.secret !== 'string') {
      throw new Error('machine sharing requires an API secret')
    }
    return createItemKeyEnvelope({
      ownerPrivateIdentity,
      // The server knows the machine by its uid. The user id in the machine's own identity means nothing.
      recipientPublicIdentity: { ...machinePublicIdentity, userId: machineUid },
      itemId: itemRecord.id,
      vaultId: itemRecord.vaultId,
      generation,
      itemKey: key,
    })
  }

  if (session) return session.withItemKey(itemRecord, seal)
  if (!(itemKey instanceof Uint8Array) || itemKey.length !== 32) throw new Error('invalid item key')
  return withBytes(new Uint8Array(itemKey), seal)
}
