/** How an agent elsewhere gets a ticket, with which it uses one of the owner's keys through this computer. */
import type { CopiedTicket, ShieldGatewayMethods } from '@orvane-tavra/desktop-bridge'
import { isKeyProvider, type KeyProvider } from '../../gateway/apps-and-providers.ts'
import { fieldsOf } from '../page-input.ts'
import { recheckItems } from '../provider-keys/provider-items.ts'
import { refusal, refuse } from '../sentences/shield-error.ts'
import type { ShieldParts, UnlockedOwner } from '../shield-parts.ts'
import { keysOf, NO_KEY } from '../tickets/app-keys.ts'
import { isoTime } from '../tickets/ticket-view.ts'
import { cloudTerms, INVALID_CLOUD_TICKET } from './cloud-terms.ts'

export function createCloudTicketMethods(parts: ShieldParts) {
  const { settings, clock, cloudOffer, installId, requireUnlocked } = parts

  async function createCloudTicket(input: unknown): Promise<CopiedTicket> {
    // What can be refused without the vault is refused before the owner has to unlock it.
    if (cloudOffer() === 'off') refuse("Cloud tickets aren't switched on.")
    if (cloudOffer() === 'elsewhere') {
      refuse("Cloud tickets aren't offered on a local server. Switch to the Orvane server to use them.")
    }
    const request = fieldsOf(input, INVALID_CLOUD_TICKET)
    const { provider } = request
    if (!isKeyProvider(provider)) refuse(INVALID_CLOUD_TICKET)
    const owner = await requireUnlocked()
    try {
      // The await is needed: without it, a later rejection would pass the catch below by.
      return await issue(request, provider, owner)
    } catch (error) {
      // What a lock has interrupted fails in many ways.
      throw owner.isCurrent() ? error : refusal('Unlock Tavra first.')
    }
  }

  async function issue(request: Record<string, unknown>, provider: KeyProvider, owner: UnlockedOwner) {
    const { cloud } = owner.runtime
    if (!cloud) refuse("Cloud tickets aren't available.")
    const { tickets, providerKeys } = await settings.readOwner(owner.ownerId)
    // A full list is refused here before anything is made, and once more inside the change, since
    // it may have filled up meanwhile.
    settings.assertRoom(tickets)
    const items = keysOf([provider], providerKeys)
    const itemId = items[provider]
    if (!itemId) refuse(NO_KEY)
    await recheckItems(owner, items)
    // The routes go to the cloud side alone. The stored ticket is built from the other terms.
    const { routes, ...terms } = cloudTerms(request, provider, clock())
    // Comes before the ticket is created, so that a damaged install file stops it while nothing
    // has been copied yet.
    await installId()

    const { id } = await cloud.create({ ...terms, routes, itemId })
    try {
      // A lock may have come while the ticket was being created. Refusing inside the try makes
      // sure that the ticket is discarded.
      if (!owner.isCurrent()) refuse('Unlock Tavra first.')
      const ticket = { ...terms, id, kind: 'cloud' as const, items, createdAt: clock(), endedAt: null, revokedAt: null }
      await settings.changeOwner(owner.ownerId, (stored) => {
        settings.assertRoom(stored.tickets)
        stored.tickets.push(ticket)
      })
    } catch (error) {
      // Its text has been copied already. Without a stored ticket, its owner would have no way to see or revoke it.
      await cloud.discard(id).catch(() => {})
      // A failed discard is swallowed above, so the caller gets the error that started it.
      throw error
    }
    // Only a ticket that has been stored is settled. One that was created goes either here or to
    // the discard.
    cloud.settle(id)
    return { id, copied: true as const, expiresAt: isoTime(terms.expiresAt) }
  }

  return { createCloudTicket } satisfies Partial<ShieldGatewayMethods>
}
