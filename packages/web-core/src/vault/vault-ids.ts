/**
 * Vault ids: the kind of the vault, a hyphen and a random UUID.
 *
 * The server finds a vault by its id alone, so a new id must be unique among all accounts. Older vaults have the
 * bare kind as their id and stay valid.
 */
export const VaultKind = Object.freeze({
  /** The person's own vault of items. */
  personal: 'personal',
  /** Holds what the product itself keeps. The underscores that open the id mark it as internal. */
  system: '__system',
})
export type VaultKind = (typeof VaultKind)[keyof typeof VaultKind]

const KINDS: readonly unknown[] = Object.values(VaultKind)
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/

export function newVaultId(kind: VaultKind): string {
  if (!KINDS.includes(kind)) throw new Error(`unknown vault kind: ${kind}`)
  return `${kind}-${crypto.randomUUID()}`
}

export function isVaultOfKind(vaultId: unknown, kind: VaultKind): boolean {
  if (typeof vaultId !== 'string' || !KINDS.includes(kind)) return false
  return vaultId === kind || (vaultId.startsWith(`${kind}-`) && UUID.test(vaultId.slice(kind.length + 1)))
}

/**
 * Returns the id of the person's own vault of a kind, or null. When there are several, all devices choose the same
 * one: the choice depends on the ids alone. An older vault always stays the chosen one, since its id sorts first.
 */
export function ownVaultId(vaultIds: Iterable<string>, kind: VaultKind): string | null {
  const own = [...vaultIds].filter((vaultId) => isVaultOfKind(vaultId, kind))
  return own.sort()[0] ?? null
}
