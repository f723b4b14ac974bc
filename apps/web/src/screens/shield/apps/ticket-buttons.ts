import type { TicketMode } from './ticket-mode.ts'

/** Both make the ticket anew, so there is one at a time. */
export type TicketAction = 'save' | 'renew'

export const ticketButtons = (mode: TicketMode, busy: TicketAction | null) => ({
  save: {
    label: busy === 'save' ? 'Saving…' : 'Update ticket',
    disabled: mode !== 'active' || busy !== null,
    hint: mode === 'expired' ? 'Access has ended. Renew it first, then update the ticket.' : null,
  },
  renew: {
    label: busy === 'renew' ? 'Renewing…' : 'Renew for 7 days',
    disabled: busy !== null,
  },
})
