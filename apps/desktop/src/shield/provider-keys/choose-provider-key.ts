/*
 * Moves a provider's key to another vault item, in the owner's stored settings as well as in the
 * runtime's live connections. The input is checked and an unlocked owner required before the
 * change is handed to inTurn. Settings are written first, and the live connections follow only
 * when that write has succeeded. If it fails, the stored side is put back where needed and the
 * first error goes on to the caller.
 */
import type { KeyProvider } from '../../gateway/apps-and-providers.ts'
import { isVaultId } from '../../lib/plain-records.ts'
import { liveConnections } from '../owner-connections.ts'
import { assertProvider } from '../page-input.ts'
import { refuse } from '../sentences/shield-error.ts'
import type { OwnerSettings } from '../settings/shield-settings.ts'
import type { ShieldParts, UnlockedOwner } from '../shield-parts.ts'
import { describeKey, hostOf, providerItemFits } from './provider-items.ts'

export function createKeyChoice({ settings, clock, requireUnlocked, inTurn }: ShieldParts) {
  /** Makes an item of the vault the key of a provider, also for the apps that are connected now. */
  async function setProviderKey(provider: unknown, itemId: unknown): Promise<true> {
    assertProvider(provider)
    if (!isVaultId(itemId)) refuse("That isn't a key in your vault.")
    const owner = await requireUnlocked()
    await inTurn(() => choose(owner, provider, itemId))
    return true
  }

  async function choose(owner: UnlockedOwner, provider: KeyProvider, itemId: string) {
    if (!providerItemFits(await describeKey(owner, itemId), provider)) {
      refuse(`That key isn't set up for ${provider}. Its address must be ${hostOf(provider)}.`)
    }
    // Undefined when no key was chosen for this provider yet; putting back then stores undefined
    // again.
    const { [provider]: chosenBefore } = (await settings.readOwner(owner.ownerId)).providerKeys
    // A lock wins over what waits for its turn, also when the owner has unlocked again since.
    if (!owner.isCurrent()) refuse('Unlock Tavra first.')
    /** The key that each connection has until now. */
    const before = new Map(connectionsTo(provider, owner).map(({ id, items }) => [id, items[provider]]))
    try {
      await settings.changeOwner(owner.ownerId, (stored) =>
        moveStored(stored, provider, itemId, (id) => (before.has(id) ? itemId : undefined)),
      )
    } catch (error) {
      await putBack()
      throw error
    }
    // Asked for again, since connections may have come or gone during the write. Spreading the
    // items keeps the keys of other providers.
    for (const { id, providers, items } of connectionsTo(provider, owner)) {
      owner.runtime.keys.update(id, { providers, items: { ...items, [provider]: itemId } })
    }

    /** The write may have failed only after the change was stored. */
    async function putBack() {
      try {
        const { providerKeys } = await settings.readOwner(owner.ownerId)
        // Another key in the settings means that the write never landed, so there is nothing to
        // undo.
        if (providerKeys[provider] !== itemId) return
        await settings.changeOwner(owner.ownerId, (stored) =>
          moveStored(stored, provider, chosenBefore, (id) => before.get(id)),
        )
      } catch {
        refuse("Shield couldn't change that key consistently. Check the ticket in Keys and try again.")
      }
    }
  }

  function connectionsTo(provider: KeyProvider, { runtime }: UnlockedOwner) {
    return liveConnections(runtime, clock()).filter(({ items }) => items[provider])
  }

  return { setProviderKey }
}

function moveStored(
  stored: OwnerSettings,
  provider: KeyProvider,
  chosen: string | undefined,
  keyOf: (ticketId: string) => string | undefined,
) {
  stored.providerKeys = { ...stored.providerKeys, [provider]: chosen }
  for (const ticket of stored.tickets) {
    // No id means that this ticket isn't concerned.
    const itemId = keyOf(ticket.id)
    if (itemId) ticket.items = { ...ticket.items, [provider]: itemId }
  }
}
