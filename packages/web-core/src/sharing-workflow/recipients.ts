/** Checks of the identities that the server's key directory returns, before any key is sealed to them. */
import type { OrvaneTavraApi } from '../api/index.ts'
import type { SharingIdentity } from '../records/index.ts'
import { assertPublicIdentity, type PrivateSharingIdentity, sharingFingerprint } from '../sharing/index.ts'
import { assertRecipientPins, type RecipientPins, recipientPinStatus } from '../sharing/recipient-pins.ts'
import type { VaultSession } from '../vault/index.ts'

export type RotationRefusalCode = 'RECIPIENT_PINS_UNAVAILABLE' | 'RECIPIENT_KEY_CHANGED' | 'RECIPIENT_KEY_UNVERIFIED'

/** The client refused a revocation before any key was replaced. */
export class RotationRefusal extends Error {
  readonly code: RotationRefusalCode
  /** The owner must share with this user again, by their sharing code, before the next attempt. */
  readonly userId?: string
  /** Sharing again can't help: nobody can seal to the key that the directory returns for this user. */
  readonly isKeyUnusable: boolean

  constructor(code: RotationRefusalCode, userId: string | null, reason: string, { isKeyUnusable = false } = {}) {
    super(`${reason}: nothing was revoked`)
    this.code = code
    if (userId !== null) this.userId = userId
    this.isKeyUnusable = isKeyUnusable
  }
}

/** Looks up somebody to share with. The caller checks a sharing code or lets the person compare the fingerprint. */
export async function inspectRecipientIdentity(
  api: Pick<OrvaneTavraApi, 'userId' | 'getSharingIdentity'>,
  recipientUserId: string,
): Promise<{ identity: SharingIdentity; fingerprint: string }> {
  if (!recipientUserId || recipientUserId === api.userId) throw new Error('choose another Orvane Tavra user')
  const identity = await api.getSharingIdentity(recipientUserId)
  if (!identity) throw new Error('recipient has no Orvane Tavra sharing identity')
  await assertPublicIdentity(identity)
  // The identity of another user would match that user's own pin, and pass as confirmed.
  if (identity.userId !== recipientUserId) throw new Error(answeredForAnother(recipientUserId))
  return { identity, fingerprint: sharingFingerprint(identity.keyId) }
}

/**
 * Returns the checked identities of everybody who keeps access when a key is replaced. Each is looked up only once, so
 * that the new key is sealed to the very identity that was checked.
 */
export async function verifiedRotationIdentities({
  api,
  session,
  ownerPrivateIdentity,
  recipientPins,
  userIds,
}: {
  api: Pick<OrvaneTavraApi, 'getSharingIdentity'>
  session: Pick<VaultSession, 'assertUnlocked' | 'userId'>
  ownerPrivateIdentity: PrivateSharingIdentity
  recipientPins: RecipientPins | null
  userIds: Iterable<string>
}): Promise<Map<string, SharingIdentity>> {
  assertPinsAvailable(recipientPins)
  const identities = new Map<string, SharingIdentity>()
  for (const userId of new Set(userIds)) {
    session.assertUnlocked()
    const identity = await api.getSharingIdentity(userId)
    if (!identity) throw new Error(`sharing identity missing for ${userId}`)
    if (identity.userId !== userId) {
      throw new RotationRefusal('RECIPIENT_KEY_CHANGED', userId, answeredForAnother(userId), { isKeyUnusable: true })
    }
    if (userId === session.userId && identity.keyId !== ownerPrivateIdentity.keyId) {
      throw new RotationRefusal('RECIPIENT_KEY_CHANGED', userId, 'your own sharing key changed in the directory')
    }
    await assertPublicIdentity(identity).catch(() => {
      // Anybody can publish keys that don't belong to their key id, and the owner must learn who did.
      throw keyChanged(userId, { isKeyUnusable: true })
    })
    if (userId !== session.userId) assertPinned(recipientPins, identity)
    identities.set(userId, identity)
  }
  return identities
}

/**
 * Refuses when the server names somebody with access whom the owner hasn't seen. Nothing else proves that the server's
 * list is right, and everybody on it gets the new key.
 */
export function assertAllSeen(userIds: readonly string[], seenUserIds = userIds): void {
  const unseen = userIds.find((userId) => !seenUserIds.includes(userId))
  if (unseen !== undefined) throw new Error(`${unseen} has access as well: nothing was revoked`)
}

function assertPinsAvailable(recipientPins: RecipientPins | null): void {
  try {
    assertRecipientPins(recipientPins)
  } catch {
    throw new RotationRefusal('RECIPIENT_PINS_UNAVAILABLE', null, 'recipient pins unavailable')
  }
}

function assertPinned(recipientPins: RecipientPins | null, identity: SharingIdentity): void {
  const { userId } = identity
  const { status } = recipientPinStatus(recipientPins, identity)
  if (status === 'changed') throw keyChanged(userId)
  if (status === 'new') {
    throw new RotationRefusal('RECIPIENT_KEY_UNVERIFIED', userId, `recipient key not verified for ${userId}`)
  }
}

function keyChanged(userId: string, options?: { isKeyUnusable: boolean }): RotationRefusal {
  return new RotationRefusal('RECIPIENT_KEY_CHANGED', userId, `recipient key changed for ${userId}`, options)
}

function answeredForAnother(userId: string): string {
  return `key directory answered for another user instead of ${userId}`
}
