import { randomBytes, wipe, withBytes } from '../crypto.ts'
import type { Bytes } from '../encoding.ts'
import type { ItemPayload } from '../item-types/index.ts'
import { prepareKdf } from '../kdf-internal.ts'
import type {
  ItemRecord,
  ItemTombstone,
  KdfParameters,
  KeyBundle,
  LiveItemRecord,
  VaultRecord,
} from '../records/index.ts'
import { openFromDevice, type SealedForDevice, sealForDevice } from './device-seal.ts'
import { numberItemKeys } from './item-key-numbers.ts'
import type { AdapterKind, KeyAdapter } from './key-adapter.ts'
import {
  type NewPasskey,
  type NewRecoveryKey,
  openUserKey,
  type Password,
  withNewPassword,
  withNewRecoveryKey,
  withoutPasskey,
  withPasskey,
} from './key-bundle.ts'
import { Keyring, type SeenVault, type VaultRevision } from './keyring.ts'
import { rawKeyAdapter } from './raw-key-adapter.ts'
import { createItem, openItem, openItemKey, rekeyItem, tombstoneOf, updateItem } from './sealed-items.ts'
import { openVaultKey, type RotatedVault, renewVault, rotateVault, sealVaultKey } from './sealed-vaults.ts'
import { SessionLock } from './session-lock.ts'
import { isUnreadable, RawKeyFlowNeedsReunlockError } from './vault-errors.ts'

/** A dishonest server can invent more with each answer, until the memory is full. */
const MAX_DAMAGED_RECORDS = 10_000

/** Asks the person for the vault password and returns it. Any result but a text means that the person cancelled. */
export type ReunlockHandler = () => unknown

/**
 * A person's unlocked vault.
 *
 * Its keys are raw bytes or handles of the vault core module. Handles are enough for everyday work. An operation that
 * needs raw keys makes the session ask for the password once and exchange all handles for raw keys. Each write returns
 * a new record or key bundle for the caller to upload: the session never talks to the server.
 */
export class VaultSession {
  readonly userId: string
  readonly #lock = new SessionLock()
  readonly #keyBundle: KeyBundle | null
  /** The records that the Vault Keys come from. An added key counts as that of its vault's newest record. */
  readonly #vaultRecords: VaultRecord[] = []
  /** Where the own vaults have damaged records. No intact item is under the key of such a record. */
  readonly #damagedRecords = new Map<string, VaultRevision>()
  /** The ciphertexts of the sealed Item Keys that only a replaced Vault Key opens. */
  readonly #underOldKey = new Set<string>()
  /** The ciphertexts of the sealed Item Keys that mustn't seal again. */
  readonly #replacedItemKeys = new Set<string>()
  /** What the device has seen of each own vault. All keyrings of the session read it. */
  readonly #seenVaults = new Map<string, SeenVault>()
  #keys: Keyring
  #keyChange: Promise<unknown> = Promise.resolve()
  #reunlockHandler: ReunlockHandler | null = null
  #upgrade: Promise<void> | null = null

  /** Takes over the User Key, and releases it with the lock. The caller adds the Vault Keys afterwards. */
  constructor(
    userId: string,
    userKey: unknown,
    adapter: KeyAdapter = rawKeyAdapter,
    keyBundle: KeyBundle | null = null,
  ) {
    this.userId = userId
    this.#keys = new Keyring(this.#lock, adapter, userKey, this.#seenVaults)
    this.#keyBundle = keyBundle
  }

  get adapterKind(): AdapterKind {
    return this.#keys.adapter.kind
  }

  assertUnlocked(): void {
    this.#lock.assertUnlocked()
  }

  /** Releases every key and ends whatever is under way. */
  lock(): void {
    if (this.#lock.isLocked) return
    this.#lock.lock()
    this.#keys.clear()
  }

  // Vaults and their keys

  /** The ids of the person's own vaults. */
  vaultIds(): string[] {
    this.assertUnlocked()
    return this.#keys.ownVaultIds()
  }

  hasVault(vaultId: string): boolean {
    return !this.#lock.isLocked && this.#keys.hasVault(vaultId)
  }

  /** Whether the session has the key that a record of an own vault holds. It lacks the key if the record didn't open. */
  holdsKeyOf(record: VaultRecord): boolean {
    return !this.#lock.isLocked && this.#keys.holdsKeyOf(record)
  }

  /** Replaces all keys of a vault with a copy of this one. The caller zero-fills its own key after that. */
  async addVaultKey(vaultId: string, key: Uint8Array, { shared = false } = {}): Promise<void> {
    await this.#ensureJsAdapter()
    this.assertUnlocked()
    if (!(key instanceof Uint8Array) || key.length !== 32) throw new Error('vault key must be 32 bytes')
    this.#keys.setVaultKey(vaultId, this.#newestRecord(vaultId), new Uint8Array(key), shared)
  }

  /** Replaces all keys of a vault with this handle of the core module, which the session takes over. */
  addWasmVaultKey(vaultId: string, handle: unknown): void {
    this.assertUnlocked()
    this.#keys.setVaultKey(vaultId, this.#newestRecord(vaultId), handle, false)
  }

  removeVaultKey(vaultId: string): void {
    this.assertUnlocked()
    this.#keys.removeVault(vaultId)
  }

  /**
   * Opens the keys of the person's own vaults, from every version of the vaults' records in the change feed. From here
   * on a vault's newest key seals, and its older keys only open what the newest doesn't. A record that doesn't open is
   * ignored, and the session keeps keys that the feed lacks.
   */
  takeVaultRecords(records: VaultRecord[]): Promise<void> {
    return this.#changeKeys(async (keys) => {
      for (const record of records.toSorted((a, b) => b.revision - a.revision)) {
        if (record.deleted || keys.isShared(record.id) || keys.holdsKeyOf(record)) continue
        try {
          keys.addKeyOf(record, await openVaultKey(keys, record))
          this.#vaultRecords.push({ ...record })
        } catch (error) {
          // The record may have been tampered with. The session goes on with the keys that it has.
          const { id, revision } = record
          const isRemembered = isUnreadable(error) && this.#damagedRecords.size < MAX_DAMAGED_RECORDS
          if (isRemembered) this.#damagedRecords.set(`${revision} ${id}`, { id, revision })
        }
      }
    })
  }

  /**
   * Tells the session what the device has seen of an own vault, now or earlier: the newest revision, the number of the
   * newest key that it has used there, and the newest record that the server has. Returns whether the session may seal
   * for this vault. For that it must hold the key of the newest revision, no older key than the one used last, and the
   * server must have that key's record.
   */
  expectVaultKey(vaultId: string, revision: number, keyNumber = 0, served?: VaultRecord): boolean {
    this.assertUnlocked()
    const lostKeys = served ? this.#keys.keysLostBy(served) : new Set<number>()
    this.#seenVaults.set(vaultId, { revision, keyNumber, lostKeys })
    return this.#keys.holdsNewestKey(vaultId)
  }

  /**
   * Returns the records of the person's own vaults whose keys the session holds, the oldest of each vault first. The
   * server may have lost some of them.
   */
  heldVaultRecords(): VaultRecord[] {
    this.assertUnlocked()
    return this.#keys.ownRecords()
  }

  /** Returns a number for the key under which the session seals in an own vault. It reveals nothing about the key. */
  vaultKeyNumber(vaultId: string): number {
    return this.#keys.newestKeyNumber(vaultId)
  }

  /** Lends a copy of a Vault Key to one operation. */
  async withVaultKey<T>(vaultId: string, operation: (vaultKey: Bytes) => T | Promise<T>): Promise<T> {
    return this.#lendKey(vaultId, async (keys) => new Uint8Array(keys.vaultKeys(vaultId)[0]), operation)
  }

  /** Lends the Item Key of a record to one operation. */
  async withItemKey<T>(record: LiveItemRecord, operation: (itemKey: Bytes) => T | Promise<T>): Promise<T> {
    return this.#lendKey(record.vaultId, async (keys) => (await openItemKey(keys, record)).itemKey, operation)
  }

  /** Makes a vault and adds its key to the session. If the upload fails, the caller removes the key again. */
  createVault(vaultId: string, revision = 1): Promise<VaultRecord> {
    return this.#withRawKeys((keys) =>
      withBytes(randomBytes(32), async (vaultKey) => {
        const wrappedVaultKey = await sealVaultKey(keys, vaultKey, vaultId, revision)
        // Checked after the last await, so that one of two simultaneous calls for the same vault is refused.
        if (keys.hasVault(vaultId)) throw new Error('vault already exists')
        const record: VaultRecord = {
          kind: 'vault',
          id: vaultId,
          userId: this.userId,
          revision,
          wrappedVaultKey,
          deleted: false,
        }
        keys.addKeyOf(record, new Uint8Array(vaultKey))
        return record
      }),
    )
  }

  /**
   * Returns the next record of a vault whose newest record doesn't open, with a new key. Once the caller has uploaded the
   * record, `takeVaultRecords` takes the key. The vault's items stay under the older keys until they are sealed again.
   */
  renewVaultKey(record: VaultRecord): Promise<VaultRecord> {
    return this.#withKeys((keys) => renewVault(keys, record))
  }

  /**
   * Seals a vault and its live items under a new key. The session goes on with the old key until the caller has
   * uploaded the vault's new record and passes it to `takeVaultRecords`. A damaged item goes along unopened, provided
   * that `takeVaultRecords` has had every version of the vault's record. Otherwise the call fails.
   */
  rotateVaultKey(vaultRecord: VaultRecord, itemRecords: ItemRecord[]): Promise<RotatedVault> {
    return withBytes(randomBytes(32), async (vaultKey) => {
      const rotated = await this.#withRawKeys((keys) =>
        rotateVault(keys, vaultKey, vaultRecord, itemRecords, [...this.#damagedRecords.values()]),
      )
      this.#vaultRecords.push(rotated.vault)
      return { ...rotated, vaultKey: new Uint8Array(vaultKey) }
    })
  }

  // Items

  createItem(vaultId: string, itemId: string, payload: object, revision = 1): Promise<LiveItemRecord> {
    return this.#withKeys((keys) => createItem(keys, this.userId, { id: itemId, vaultId, revision }, payload))
  }

  /** The payload of an item, or null for a deleted one. */
  decryptItem(record: LiveItemRecord): Promise<ItemPayload>
  decryptItem(record: ItemRecord): Promise<ItemPayload | null>
  async decryptItem(record: ItemRecord): Promise<ItemPayload | null> {
    this.assertUnlocked()
    if (record.deleted) return null
    const { payload, isUnderOldKey } = await this.#withKeys((keys) => openItem(keys, record))
    // A key that the server had lost seals again once the server has its record back.
    if (isUnderOldKey) this.#underOldKey.add(record.encryptedItemKey.ciphertext)
    else this.#underOldKey.delete(record.encryptedItemKey.ciphertext)
    return payload
  }

  /**
   * Whether a record that `decryptItem` opened is still sealed under a Vault Key that a rotation has replaced.
   * `updateItem` seals it under the newest Vault Key, with a new Item Key.
   */
  isUnderOldKey(record: LiveItemRecord): boolean {
    this.assertUnlocked()
    return this.#underOldKey.has(record.encryptedItemKey.ciphertext)
  }

  /** Makes `updateItem` seal this record under a new Item Key, since somebody who lost access may have the present one. */
  distrustItemKey(record: LiveItemRecord): void {
    this.#replacedItemKeys.add(record.encryptedItemKey.ciphertext)
  }

  /** Whether `updateItem` seals this record under a new Item Key. Whoever has only the item can't open it then. */
  needsNewItemKey(record: LiveItemRecord): boolean {
    return this.isUnderOldKey(record) || this.#replacedItemKeys.has(record.encryptedItemKey.ciphertext)
  }

  /** Returns a number for each sealed key of an item, the same one for the same key. See `sealedItemKey`. */
  numberItemKeys(item: Pick<ItemRecord, 'id' | 'vaultId'>, sealedKeys: readonly string[]): Promise<number[]> {
    return this.#withKeys((keys) => numberItemKeys(keys, item, sealedKeys))
  }

  updateItem(record: LiveItemRecord, payload: object): Promise<LiveItemRecord> {
    return this.#withKeys((keys) => updateItem(keys, record, payload, this.#replacedItemKeys))
  }

  /** Seals an item under a new Item Key. */
  rotateItemKey(record: LiveItemRecord): Promise<LiveItemRecord> {
    return this.#withRawKeys((keys) => rekeyItem(keys, keys.sealingKey(record.vaultId), record))
  }

  deleteItem(record: ItemRecord): ItemTombstone {
    this.assertUnlocked()
    return tombstoneOf(record)
  }

  // What this device keeps for itself

  /** Seals something that only this person's own session opens again, and only under the same name. */
  sealForDevice(name: string, content: object): Promise<SealedForDevice> {
    return this.#withKeys((keys) => sealForDevice(keys, this.userId, name, content))
  }

  openFromDevice(name: string, sealed: SealedForDevice): Promise<object> {
    return this.#withKeys((keys) => openFromDevice(keys, this.userId, name, sealed))
  }

  // The key bundle

  async changePassword(
    keyBundle: KeyBundle,
    newPassword: Password,
    kdf?: KdfParameters,
    options?: { allowInsecureTestKdf?: boolean },
  ): Promise<KeyBundle> {
    this.assertUnlocked()
    // Loaded before the operation starts, since no key is released while an operation is under way.
    await prepareKdf()
    return this.#withRawKeys(({ userKey }) =>
      withNewPassword(keyBundle, userKey, this.userId, newPassword, kdf, options),
    )
  }

  regenerateRecoveryKey(keyBundle: KeyBundle): Promise<NewRecoveryKey> {
    return this.#withRawKeys(({ userKey }) => withNewRecoveryKey(keyBundle, userKey, this.userId))
  }

  addPasskeyUnlock(keyBundle: KeyBundle, passkey: NewPasskey): Promise<KeyBundle> {
    return this.#withRawKeys(({ userKey }) => withPasskey(keyBundle, userKey, this.userId, passkey))
  }

  removePasskeyUnlock(keyBundle: KeyBundle, credentialId: string): KeyBundle {
    this.assertUnlocked()
    return withoutPasskey(keyBundle, credentialId)
  }

  // Raw keys

  /** Sets the function that asks for the password when a session of handles needs raw keys. */
  setReunlockHandler(handler: ReunlockHandler | null | undefined): void {
    if (handler != null && typeof handler !== 'function') throw new TypeError('reunlock handler must be a function')
    this.#reunlockHandler = handler ?? null
  }

  /** Exchanges handles for raw keys. Operations that need raw keys at the same time wait for the same exchange. */
  async #ensureJsAdapter(): Promise<void> {
    this.assertUnlocked()
    if (this.adapterKind === 'js') return
    if (!this.#reunlockHandler || !this.#keyBundle) throw new RawKeyFlowNeedsReunlockError()
    this.#upgrade ??= this.#upgradeToRawKeys(this.#reunlockHandler, this.#keyBundle).finally(() => {
      this.#upgrade = null
    })
    await this.#upgrade
  }

  async #upgradeToRawKeys(askPassword: ReunlockHandler, keyBundle: KeyBundle): Promise<void> {
    const password = await askPassword()
    this.assertUnlocked()
    if (typeof password !== 'string') throw new Error('vault password prompt was cancelled')

    await this.#changeKeys(async (handles) => {
      const userKey = await openUserKey(rawKeyAdapter, password, keyBundle)
      const keys = new Keyring(this.#lock, rawKeyAdapter, userKey, this.#seenVaults)
      try {
        for (const record of handles.ownRecords()) {
          keys.addKeyOf(record, await openVaultKey(keys, record))
        }
        this.assertUnlocked()
      } catch (error) {
        keys.clear()
        throw error
      }
      this.#keys = keys
      handles.clear()
    })
  }

  /** Runs an operation on the keys as they are, handles or raw. */
  #withKeys<T>(operation: (keys: Keyring) => Promise<T>): Promise<T> {
    return this.#lock.run(() => operation(this.#keys))
  }

  async #withRawKeys<T>(operation: (keys: Keyring<Bytes>) => Promise<T>): Promise<T> {
    await this.#ensureJsAdapter()
    return this.#lock.run(() => operation(this.#keys as Keyring<Bytes>))
  }

  /** Changes the session's keys, one change after another, so that the exchange for raw keys misses no added key. */
  #changeKeys<T>(change: (keys: Keyring) => Promise<T>): Promise<T> {
    const turn = this.#keyChange.then(() => this.#withKeys(change))
    this.#keyChange = turn.catch(() => {})
    return turn
  }

  async #lendKey<T>(
    vaultId: string,
    find: (keys: Keyring<Bytes>) => Promise<Bytes>,
    operation: (key: Bytes) => T | Promise<T>,
  ): Promise<T> {
    this.assertUnlocked()
    // Throws when the session lacks the vault, before the person is asked for the password.
    this.#keys.vaultKeys(vaultId)
    // The operation below puts the key here instead of returning it. A lock drops results, and then nobody would
    // zero-fill the key.
    const lent: Bytes[] = []
    try {
      await this.#withRawKeys(async (keys) => lent.push(await find(keys)))
      return await operation(lent[0]!)
    } finally {
      lent.forEach(wipe)
    }
  }

  #newestRecord(vaultId: string): VaultRecord | undefined {
    const records = this.#vaultRecords.filter(({ id }) => id === vaultId)
    return records.sort((a, b) => b.revision - a.revision)[0]
  }
}
