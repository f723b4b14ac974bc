import { base64ToBytes } from '../encoding.ts'
import type { VaultRecord } from '../records/index.ts'
import type { KeyAdapter } from './key-adapter.ts'
import type { SessionLock } from './session-lock.ts'

const KEY_WITHHELD = "The server withholds this vault's newest key, so nothing can be saved in it now."

interface HeldKey<Key> {
  /** The record that the key comes from. A shared key has none. */
  record: VaultRecord | undefined
  revision: number
  number: number
  key: Key
}

interface HeldVault<Key> {
  /** The key came from another person's share. */
  shared: boolean
  /** Newest first. */
  keys: HeldKey<Key>[]
}

/** What the device has seen of an own vault, now or earlier. */
export interface SeenVault {
  /** The newest revision. */
  revision: number
  /** The `vaultKeyNumber` of the newest key that the device has used; 0 if it isn't known. */
  keyNumber: number
  /**
   * The `vaultKeyNumber` of each key whose record the server no longer has, for example after its operator has restored a
   * backup. Nobody could open after a lock what is sealed under such a key.
   */
  lostKeys: ReadonlySet<number>
}

export type VaultRevision = Pick<VaultRecord, 'id' | 'revision'>

const SEALED_KEY_BITS = 32

/**
 * Returns a number that tells apart the keys which a vault has had: the revision of the key's record, followed by the
 * first bits of the sealed key. A revision alone isn't enough: a dishonest server can refuse a new key, keep it, and
 * serve it in place of the key that got the same revision later.
 */
function vaultKeyNumber({ revision, wrappedVaultKey }: VaultRecord): number {
  const sealedKey = new DataView(base64ToBytes(wrappedVaultKey.ciphertext).buffer)
  return revision * 2 ** SEALED_KEY_BITS + sealedKey.getUint32(0)
}

/**
 * The keys that a session holds, all of one adapter.
 *
 * A rotation gives a vault a new key, and another device may write under the old key until it learns of the rotation.
 * So the ring holds for each vault the key of its newest record, which seals, and the keys of its older records, which
 * only open. Keys that the server has lost only open too.
 */
export class Keyring<Key = unknown> {
  readonly adapter: KeyAdapter<Key>
  readonly userKey: Key
  readonly #lock: SessionLock
  readonly #vaults = new Map<string, HeldVault<Key>>()
  readonly #seenVaults: ReadonlyMap<string, SeenVault>

  /**
   * Takes over the User Key, and releases it in `clear`. `seenVaults` says what the device has seen of each own vault,
   * and may change at any time.
   */
  constructor(
    lock: SessionLock,
    adapter: KeyAdapter<Key>,
    userKey: Key,
    seenVaults: ReadonlyMap<string, SeenVault> = new Map(),
  ) {
    this.adapter = lock.guard(adapter)
    this.userKey = userKey
    this.#lock = lock
    this.#seenVaults = seenVaults
  }

  hasVault(vaultId: string): boolean {
    return this.#vaults.has(vaultId)
  }

  isShared(vaultId: string): boolean {
    return this.#vaults.get(vaultId)?.shared ?? false
  }

  ownVaultIds(): string[] {
    return [...this.#vaults.keys()].filter((vaultId) => !this.isShared(vaultId))
  }

  /** Returns the key that seals, and after it the keys that only open. */
  vaultKeys(vaultId: string): [Key, ...Key[]] {
    const held = this.#keysOf(vaultId)
    if (held.length === 0) throw new Error('vault key unavailable')
    return held.map(({ key }) => key) as [Key, ...Key[]]
  }

  /**
   * Returns the key that seals. A vault that somebody else shared has none. Otherwise a dishonest server could present
   * one of the person's own items as part of such a vault, and the person's next edit would be sealed for others to
   * read. An own vault has none while the ring lacks its newest key: somebody who lost access may have the older keys.
   */
  sealingKey(vaultId: string): Key {
    const [newest] = this.vaultKeys(vaultId)
    if (this.isShared(vaultId)) throw new Error('a vault that was shared with you is for reading only')
    if (!this.holdsNewestKey(vaultId)) throw new Error(KEY_WITHHELD)
    return newest
  }

  /** Whether the ring holds the newest key of an own vault that the device has seen, or a newer one. */
  holdsNewestKey(vaultId: string): boolean {
    const [newest] = this.#keysOf(vaultId)
    const seen = this.#seenVaults.get(vaultId)
    if (!newest || !seen) return newest !== undefined
    if (newest.revision < seen.revision || seen.lostKeys.has(newest.number)) return false
    // After older data was accepted, the vault's new key can have the revision of a lost key, or a lower one. Then only
    // what the device remembers tells it from an old key.
    const isNewerThan = (keyNumber: number) => newest.revision > revisionOf(keyNumber)
    return newest.number === seen.keyNumber || [seen.keyNumber, ...seen.lostKeys].every(isNewerThan)
  }

  /** Returns the `vaultKeyNumber` of the key that seals, or 0 if there is none. */
  newestKeyNumber(vaultId: string): number {
    return this.#keysOf(vaultId)[0]?.number ?? 0
  }

  /** Returns the `vaultKeyNumber` of each held key that the server has lost, if `served` is the newest record it has. */
  keysLostBy(served: VaultRecord): Set<number> {
    const isLost = (held: HeldKey<Key>) => held.revision >= served.revision && !isKeyOf(held, served)
    return new Set(this.#keysOf(served.id).flatMap((held) => (isLost(held) ? held.number : [])))
  }

  holdsKeyOf(record: VaultRecord): boolean {
    return this.#keysOf(record.id).some((held) => isKeyOf(held, record))
  }

  /** Whether the ring holds the key of each revision that the vault has had, but for those whose record is damaged. */
  knowsAllKeysUpTo({ id, revision }: VaultRevision, damagedRecords: readonly VaultRevision[]): boolean {
    const damaged = damagedRecords.filter((record) => record.id === id)
    const revisions = [...this.#keysOf(id), ...damaged].map((known) => known.revision)
    return new Set(revisions.filter((held) => held <= revision)).size === revision
  }

  /** Returns the records of the own vaults whose keys the ring holds, the oldest of each vault first. */
  ownRecords(): VaultRecord[] {
    const own = [...this.#vaults.values()].filter(({ shared }) => !shared)
    return own.flatMap(({ keys }) => keys.toReversed().flatMap(({ record }) => record ?? []))
  }

  /** Takes over the key of one record of an own vault, and keeps the keys of the other records. */
  addKeyOf(record: VaultRecord, key: Key): void {
    if (this.#lock.isLocked) {
      // The vault was locked while this key was being opened, and the ring is already empty.
      this.adapter.free(key)
      return
    }
    const keys = this.#vaults.get(record.id)?.keys ?? []
    const sorted = [...keys, heldKey(record, key)].sort((a, b) => b.revision - a.revision)
    this.#vaults.set(record.id, { shared: false, keys: sorted })
  }

  /** Takes over a key that replaces all keys of its vault. `record` is the one that holds the key, if there is one. */
  setVaultKey(vaultId: string, record: VaultRecord | undefined, key: Key, shared: boolean): void {
    const replaced = this.#vaults.get(vaultId)
    this.#vaults.set(vaultId, { shared, keys: [heldKey(record, key)] })
    this.#release(replaced)
  }

  removeVault(vaultId: string): void {
    const removed = this.#vaults.get(vaultId)
    this.#vaults.delete(vaultId)
    this.#release(removed)
  }

  clear(): void {
    for (const vaultId of this.#vaults.keys()) this.removeVault(vaultId)
    this.#lock.releaseUnused(() => this.adapter.free(this.userKey))
  }

  /** Returns the keys of a vault, newest first, and last those that the server has lost. */
  #keysOf(vaultId: string): HeldKey<Key>[] {
    const keys = this.#vaults.get(vaultId)?.keys ?? []
    const lostKeys = this.#seenVaults.get(vaultId)?.lostKeys
    if (!lostKeys?.size) return keys
    const isLost = ({ number }: HeldKey<Key>) => lostKeys.has(number)
    return [...keys.filter((held) => !isLost(held)), ...keys.filter(isLost)]
  }

  #release(vault: HeldVault<Key> | undefined): void {
    for (const { key } of vault?.keys ?? []) this.#lock.releaseUnused(() => this.adapter.free(key))
  }
}

function heldKey<Key>(record: VaultRecord | undefined, key: Key): HeldKey<Key> {
  const number = record ? vaultKeyNumber(record) : 0
  return { record: record && { ...record }, revision: revisionOf(number), number, key }
}

/** Whether a held key is the one in this record, whose envelope may be malformed. */
function isKeyOf({ record }: HeldKey<unknown>, { revision, wrappedVaultKey }: VaultRecord): boolean {
  return record?.revision === revision && record.wrappedVaultKey.ciphertext === wrappedVaultKey?.ciphertext
}

function revisionOf(keyNumber: number): number {
  return Math.floor(keyNumber / 2 ** SEALED_KEY_BITS)
}

/** Lends a key to `use` and releases it afterwards, even when `use` fails. */
export async function withKey<Key, T>(adapter: KeyAdapter<Key>, key: Key, use: (key: Key) => Promise<T>): Promise<T> {
  try {
    return await use(key)
  } finally {
    adapter.free(key)
  }
}
