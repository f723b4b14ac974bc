import type { ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { durationText } from '../pieces/amounts.ts'
import { ticketState } from '../pieces/ticket-state.ts'

export type TicketMode = 'active' | 'expired' | 'revoked'

/** Whether an app's access goes on. A lock ends it as the last day does: only a renewal gives the app a token that works. */
export function ticketMode(ticket: ShieldTicket, { locked, now }: { locked: boolean; now: number }): TicketMode {
  const state = ticketState(ticket, { now })
  if (state === 'revoked' || state === 'expired') return state
  return locked ? 'expired' : 'active'
}

/** Follows "ended": "2 hours ago". */
export function whenEnded({ expiresAt }: ShieldTicket, now: number): string {
  const sinceEnd = now - Date.parse(expiresAt ?? '')
  return sinceEnd >= 0 ? `${durationText(sinceEnd)} ago` : 'when tavra locked'
}
