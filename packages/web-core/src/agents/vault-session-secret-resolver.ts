import type {
  AccessGrant,
  ExecutionTarget,
  OperationResult,
  SecretDescription,
  SecretMaterial,
  SecretResolver,
} from '@orvane-tavra/agent-broker'
import type { OrvaneTavraApi, SyncState } from '../api/index.ts'
import { isObject } from '../is-object.ts'
import type { ItemPayload } from '../item-types/index.ts'
import type { LiveItemRecord, SharingIdentity } from '../records/index.ts'
import { applyAgentChange } from '../secret-rotation/secret-change.ts'
import { isInternalVaultPayload } from '../sharing/ids.ts'
import type { PrivateSharingIdentity } from '../sharing/index.ts'
import { type RecipientPins, recipientPinStatus } from '../sharing/recipient-pins.ts'
import type { VaultSession } from '../vault/index.ts'
import { describeSecret, editedPayload, secretMaterial } from './item-secrets.ts'

interface ResolverParts {
  session: VaultSession
  api: OrvaneTavraApi
  /** Returns the newest records that the device has seen. */
  getRemote: () => Pick<SyncState, 'items' | 'vaults'>
  /** Needed for sharing alone. */
  ownerPrivateIdentity?: PrivateSharingIdentity | null
  /** Called after an item has been changed. */
  onRemoteChanged?: (() => unknown) | null
  getRecipientPins?: (() => RecipientPins | null) | null
}

interface Permission {
  /** Without a grant nothing is allowed. */
  grant?: Pick<AccessGrant, 'target'> | null
}

interface ShareRequest extends Permission {
  recipientUserId: string
  /** The key that the owner has approved for this person. */
  expectedRecipientKeyId: string
}

/**
 * Lets the broker at the unlocked vault, one operation at a time, and never further than the grant reaches.
 *
 * Where an item is counts, not where the caller says it is. The product's own vaults and items, whose ids and types
 * begin with "__", are never given out, changed or shared.
 */
export class VaultSessionSecretResolver implements SecretResolver {
  readonly #parts: ResolverParts

  constructor(parts: ResolverParts) {
    this.#parts = parts
  }

  async describe(target: ExecutionTarget, permission: Permission): Promise<SecretDescription | null> {
    return describeSecret(await this.#decrypt(this.#grantedItem(target, permission)))
  }

  async resolve(target: ExecutionTarget, permission: Permission): Promise<SecretMaterial> {
    return secretMaterial(await this.#openItem(this.#grantedItem(target, permission)))
  }

  async edit(target: ExecutionTarget, patch: unknown, permission: Permission): Promise<OperationResult> {
    const { session, api, onRemoteChanged } = this.#parts
    const record = this.#grantedItem(target, permission)
    const payload = await this.#openItem(record)
    if (!isObject(patch)) throw new Error('edit patch is required')

    const updated = await session.updateItem(record, applyAgentChange(payload, editedPayload(payload, patch)))
    await api.putItem(updated, record.revision)
    await onRemoteChanged?.()
    const output = { edited: true, itemId: updated.id, revision: updated.revision }
    return { adapterId: 'orvane-tavra-vault-edit', output }
  }

  async share(target: ExecutionTarget, request: ShareRequest): Promise<OperationResult> {
    const { session, api, ownerPrivateIdentity, onRemoteChanged } = this.#parts
    const { recipientUserId, expectedRecipientKeyId } = request
    if (!ownerPrivateIdentity) throw new Error('sharing identity is unavailable')
    if (!recipientUserId || !expectedRecipientKeyId) {
      throw new Error('recipient identity and fingerprint are required')
    }
    const recipientIdentity = await this.#approvedRecipient(request)

    // Loaded only now, since few agents ever share anything.
    const { shareItemWithRecipient, shareVaultWithRecipient } = await import('../sharing-workflow/index.ts')
    const share = { api, session, ownerPrivateIdentity, recipientIdentity, expectedRecipientKeyId }
    if (target.type === 'item') {
      const itemRecord = this.#grantedItem(target, request)
      await this.#openItem(itemRecord)
      await shareItemWithRecipient({ ...share, itemRecord })
    } else if (target.type === 'vault') {
      this.#assertVaultGranted(target.id, request)
      await shareVaultWithRecipient({ ...share, vaultId: target.id })
    } else {
      throw new Error('unsupported share target')
    }
    // The share may have sealed the item again.
    await onRemoteChanged?.()
    const output = { shared: true, targetType: target.type, targetId: target.id, recipientUserId }
    return { adapterId: 'orvane-tavra-share', output }
  }

  /** Returns the record of an item that the grant covers. */
  #grantedItem(target: ExecutionTarget, { grant }: Permission = {}): LiveItemRecord {
    if (target.type !== 'item') throw new Error('item target required')
    const record = this.#parts.getRemote().items.get(target.id)
    if (!record || record.deleted) throw new Error('vault item is unavailable')
    if (record.vaultId.startsWith('__')) throw new Error('internal vault items are never agent-accessible')
    if (!this.#isOwnVault(record.vaultId)) throw new Error('vault item is unavailable')
    if (!grant?.target) throw new Error('grant scope is required')
    const { type, id } = grant.target
    if (id !== (type === 'item' ? record.id : record.vaultId)) throw new Error('vault item is outside the grant scope')
    if (target.vaultId != null && target.vaultId !== record.vaultId) {
      throw new Error('target vault does not match the stored item')
    }
    return record
  }

  #assertVaultGranted(vaultId: string, { grant }: Permission): void {
    if (vaultId.startsWith('__')) throw new Error('internal vaults cannot be shared')
    const isGranted = grant?.target?.type === 'vault' && grant.target.id === vaultId
    if (!isGranted) throw new Error('vault is outside the grant scope')
    const vault = this.#parts.getRemote().vaults.get(vaultId)
    if (!vault || vault.deleted || !this.#isOwnVault(vaultId)) throw new Error('vault is unavailable')
  }

  /**
   * The session also opens vaults that others share. One of them could work with the server, and put an item with an
   * address of theirs in the place of the owner's.
   */
  #isOwnVault(vaultId: string): boolean {
    return this.#parts.session.vaultIds().includes(vaultId)
  }

  /** Decrypts an item, unless it turns out to be one of the product's own. */
  async #openItem(record: LiveItemRecord): Promise<ItemPayload> {
    const payload = await this.#decrypt(record)
    if (isInternalVaultPayload(payload)) throw new Error('internal vault material is unavailable')
    return payload
  }

  async #decrypt(record: LiveItemRecord): Promise<ItemPayload> {
    const { session, getRemote } = this.#parts
    // Another device may have given the vault a new key since this session was unlocked.
    const vault = getRemote().vaults.get(record.vaultId)
    if (vault) await session.takeVaultRecords([vault])
    return session.decryptItem(record)
  }

  /** Returns the recipient's identity, provided that it has the key that the owner approved. */
  async #approvedRecipient({ recipientUserId, expectedRecipientKeyId }: ShareRequest): Promise<SharingIdentity> {
    const { api, getRecipientPins } = this.#parts
    const identity = await api.getSharingIdentity(recipientUserId)
    // The server may answer for somebody else, whose key would then pass as the recipient's.
    if (identity?.userId !== recipientUserId) throw new Error('recipient sharing identity is unavailable')
    if (identity.keyId !== expectedRecipientKeyId) throw new Error('recipient fingerprint changed')
    if (getRecipientPins && recipientPinStatus(getRecipientPins(), identity).status === 'changed') {
      throw new Error('recipient sharing key changed since it was verified; the owner must re-verify it')
    }
    return identity
  }
}
