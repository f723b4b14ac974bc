/**
 * The owner's end of cloud tickets: it makes them, keeps their roads open through the relay, and ends them.
 */
import type { CloudEndReason } from '../lock/desktop-lock.ts'
import type { CloudTicketPolicy } from './admission/cloud-ticket-policy.ts'

/** `ended` is what every ticket reads that isn't live, also an unknown one. */
export type RelayState = 'connecting' | 'connected' | 'offline' | 'ended'

export interface CopiedTicket {
  id: string
  /** The ticket itself is on the clipboard, and nowhere else. */
  copied: true
  /** In milliseconds. */
  expiresAt: number
}

export interface CloudTicketService {
  /** Fails with a `code`. Then there is no ticket. */
  create(policy: CloudTicketPolicy): Promise<CopiedTicket>
  /** Fails with `browser_off` while there is no agent browser. */
  createBrowserTicket(grant: unknown): Promise<CopiedTicket>
  /** For a ticket that its owner couldn't be shown: it ends as if it had never been. */
  discard(id: string): Promise<true>
  /** The ticket is in the owner's list, so it won't be discarded any more. */
  settle(id: string): true
  revoke(id: string): true
  /** Revokes by the desktop's own way on which tickets end. */
  revokeRouted(id: string): Promise<unknown>
  /** Ends every ticket. */
  end(reason: CloudEndReason): CloudEndReason
  /** Deletes on the vault server what an earlier run of the app has left there. */
  reclaim(): Promise<void>
  /** A lock: the tickets stay, and serve nobody until `resume`. */
  suspend(): void
  /** After an unlock. Tickets of somebody else end. */
  resume(): void
  relayState(id: string): RelayState
  liveCount(): number
  /** How many calls are under way. */
  inFlight(): number
  close(): void
}
