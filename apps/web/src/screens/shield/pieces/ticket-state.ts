import type { ShieldTicket } from '@orvane-tavra/desktop-bridge'

export type TicketState = 'revoked' | 'expired' | 'warning' | 'hold' | 'limit' | 'active'

/** How an app's access stands. Of several things that are true, the owner reads the first. */
export function ticketState(
  ticket: ShieldTicket,
  { locked = false, now }: { locked?: boolean; now: number },
): TicketState {
  const { revokedAt, expiresAt, warnings, dailyCap, spentToday } = ticket
  if (revokedAt) return 'revoked'
  if (expiresAt && Date.parse(expiresAt) <= now) return 'expired'
  if (warnings?.length) return 'warning'
  if (locked) return 'hold'
  if (spentToday >= dailyCap.amount) return 'limit'
  return 'active'
}
