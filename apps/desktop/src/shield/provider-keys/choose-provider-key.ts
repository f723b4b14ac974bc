import type { KeyProvider } from '../../gateway/apps-and-providers.ts'
import { isVaultId } from '../../vault/plain-records.ts'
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
    if (!isVaultId(itemId)) throw refuse("That isn't a key in your vault.")
    const owner = await requireUnlocked()
    await inTurn(() => choose(owner, provider, itemId))
    return true
  }

  async function choose(owner: UnlockedOwner, provider: KeyProvider, itemId: string) {
    if (!providerItemFits(await describeKey(owner, itemId), provider)) {
      throw refuse(`That key isn't set up for ${provider}. Its address must be ${hostOf(provider)}.`)
    }
    const { [provider]: chosenBefore } = (await settings.readOwner(owner.ownerId)).providerKeys
    // A lock wins over what waits for its turn, also when the owner has unlocked again since.
    if (!owner.isCurrent()) throw refuse('Unlock Tavra first.')
    /** The key that each connection had. */
    const before = new Map<string, string>()
    try {
      for (const { id, items } of liveConnections(owner.runtime, clock())) {
        const used = items[provider]
        if (!used || used === itemId) continue
        moveConnection(owner, id, provider, itemId)
        before.set(id, used)
      }
      await settings.changeOwner(owner.ownerId, (stored) =>
        moveStored(stored, provider, itemId, (id) => (before.has(id) ? itemId : undefined)),
      )
    } catch (error) {
      try {
        await putBack()
      } catch {
        throw refuse("Shield couldn't change that key consistently. Check the ticket in Keys and try again.")
      }
      throw error
    }

    async function putBack() {
      const { providerKeys } = await settings.readOwner(owner.ownerId)
      // The write may have failed only after the change was stored.
      if (providerKeys[provider] === itemId) {
        await settings.changeOwner(owner.ownerId, (stored) =>
          moveStored(stored, provider, chosenBefore, (id) => before.get(id)),
        )
      }
      for (const [id, used] of [...before].reverse()) moveConnection(owner, id, provider, used)
    }
  }

  /** Changes the one key and leaves the rest of a connection as it is now. If it has ended, there is nothing to change. */
  function moveConnection({ runtime }: UnlockedOwner, id: string, provider: KeyProvider, itemId: string) {
    const connection = liveConnections(runtime, clock()).find((other) => other.id === id)
    if (!connection?.items[provider]) return
    const { providers, items } = connection
    runtime.keys.update(id, { providers, items: { ...items, [provider]: itemId } })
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
    const itemId = keyOf(ticket.id)
    if (itemId) ticket.items = { ...ticket.items, [provider]: itemId }
  }
}
