/** What the owner may change about an app's ticket, before it is saved. */
import type { ProviderRule, ShieldCap, ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { DAY_MS } from '../pieces/amounts.ts'

export const END_CHOICES = [
  { value: '1d', label: '1 day' },
  { value: '7d', label: '7 days' },
  { value: '30d', label: '30 days' },
] as const

export type EndChoice = (typeof END_CHOICES)[number]['value']

/** Only what the owner has touched, so that everything else follows the ticket. */
export interface TicketChanges {
  rules?: Record<string, ProviderRule>
  dailyCap?: ShieldCap
  expiresIn?: EndChoice
}

export const withMore = (changes: TicketChanges | undefined, more: TicketChanges): TicketChanges => ({
  ...changes,
  ...more,
  rules: { ...changes?.rules, ...more.rules },
})

/** A ticket as it would be with the changes. */
export interface TicketDraft extends Required<Pick<TicketChanges, 'rules' | 'dailyCap'>> {
  /** `never` for a ticket that only a revoke ends. */
  end: EndChoice | 'never'
}

export const draftOf = (ticket: ShieldTicket, changes: TicketChanges, now: number): TicketDraft => ({
  rules: { ...ticket.rules, ...changes.rules },
  dailyCap: changes.dailyCap ?? ticket.dailyCap,
  end: changes.expiresIn ?? endChoiceOf(ticket, now),
})

/** The choice that is nearest to the time that the ticket has left. */
export function endChoiceOf({ expiresAt }: Pick<ShieldTicket, 'expiresAt'>, now: number): TicketDraft['end'] {
  if (!expiresAt) return 'never'
  const days = (Date.parse(expiresAt) - now) / DAY_MS
  return days <= 1.5 ? '1d' : days <= 10 ? '7d' : '30d'
}

/** What is saved. Without a new choice, the access ends when it did. */
export const ticketUpdate = ({ rules, dailyCap }: TicketDraft, { expiresIn }: TicketChanges) => ({
  rules,
  dailyCap,
  ...(expiresIn && { expiresIn }),
})

export const nextRule = (rule: ProviderRule): ProviderRule => (rule === 'allowed' ? 'never' : 'allowed')

export const capPresets = ({ kind }: ShieldCap): readonly number[] =>
  kind === 'requests' ? [50, 100, 200, 500] : [2, 5, 10, 25]
