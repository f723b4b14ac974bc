import type { KeyAdapter } from '../key-adapter.ts'
import type { VaultRecord } from '../records/index.ts'
import type { SessionLock } from './session-lock.ts'

const KEY_WITHHELD = "The server withholds this vault's newest key, so nothing can be saved in it now."

interface HeldVault<Key> {
  /** The key came from another person's share. */
  shared: boolean
  /** Newest first. */
  keys: { revision: number; key: Key }[]
}

/**
 * The keys that a session holds, all of one adapter.
 *
 * A rotation gives a vault a new key, and another device may write under the old key until it learns of the rotation.
 * So the ring holds for each vault the key of its newest record, which seals, and the keys of its older records, which
 * only open.
 */
export class Keyring<Key = unknown> {
  readonly adapter: KeyAdapter<Key>
  readonly userKey: Key
  readonly #lock: SessionLock
  readonly #vaults = new Map<string, HeldVault<Key>>()
  readonly #seenRevisions: ReadonlyMap<string, number>

  /**
   * Takes over the User Key, and releases it in `clear`. `seenRevisions` names the newest revision that the device has
   * seen of each own vault, and may change at any time.
   */
  constructor(
    lock: SessionLock,
    adapter: KeyAdapter<Key>,
    userKey: Key,
    seenRevisions: ReadonlyMap<string, number> = new Map(),
  ) {
    this.adapter = lock.guard(adapter)
    this.userKey = userKey
    this.#lock = lock
    this.#seenRevisions = seenRevisions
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
    const held = this.#vaults.get(vaultId)
    if (!held) throw new Error('vault key unavailable')
    return held.keys.map(({ key }) => key) as [Key, ...Key[]]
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

  /** Whether the ring holds the key of the newest revision of an own vault that the device has seen. */
  holdsNewestKey(vaultId: string): boolean {
    const newest = this.#vaults.get(vaultId)?.keys[0]
    return newest !== undefined && newest.revision >= (this.#seenRevisions.get(vaultId) ?? 0)
  }

  holdsKeyOf({ id, revision }: Pick<VaultRecord, 'id' | 'revision'>): boolean {
    return this.#vaults.get(id)?.keys.some((held) => held.revision === revision) ?? false
  }

  /** Takes over the key of one revision of an own vault, and keeps the keys of the other revisions. */
  addRevision(vaultId: string, revision: number, key: Key): void {
    if (this.#lock.isLocked) {
      // The vault was locked while this key was being opened, and the ring is already empty.
      this.adapter.free(key)
      return
    }
    const keys = this.#vaults.get(vaultId)?.keys ?? []
    const sorted = [...keys, { revision, key }].sort((a, b) => b.revision - a.revision)
    this.#vaults.set(vaultId, { shared: false, keys: sorted })
  }

  /** Takes over a key that replaces all keys of its vault. */
  setVaultKey(vaultId: string, revision: number, key: Key, shared: boolean): void {
    const replaced = this.#vaults.get(vaultId)
    this.#vaults.set(vaultId, { shared, keys: [{ revision, key }] })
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

  #release(vault: HeldVault<Key> | undefined): void {
    for (const { key } of vault?.keys ?? []) this.#lock.releaseUnused(() => this.adapter.free(key))
  }
}

/** Lends a key to `use` and releases it afterwards, even when `use` fails. */
export async function withKey<Key, T>(adapter: KeyAdapter<Key>, key: Key, use: (key: Key) => Promise<T>): Promise<T> {
  try {
    return await use(key)
  } finally {
    adapter.free(key)
  }
}
