/** What a ticket comes to, as the card beside its rules has it. */
import type { ProviderRule, ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { amountInCap, capText, joinNames } from '../pieces/amounts.ts'
import { SHIELD_PROVIDERS } from '../pieces/apps-and-providers.ts'
import type { VaultKeys } from '../pieces/vault-keys.ts'
import { END_CHOICES, type TicketDraft } from './ticket-changes.ts'
import { type TicketMode, whenEnded } from './ticket-mode.ts'

/**
 * A Record over TicketMode, so a mode added there won't compile until it has a stamp.
 */
const STAMPS: Record<TicketMode, string> = { active: 'ISSUED', expired: 'EXPIRED', revoked: 'REVOKED' }

/**
 * Rules and cap come from the draft, so unsaved changes show at once, while the amount spent comes
 * from the ticket.
 */
export function ticketSummary(ticket: ShieldTicket, draft: TicketDraft, mode: TicketMode, now: number) {
  const cap = capText(draft.dailyCap)
  const namesOf = (rule: ProviderRule) => {
    // A provider without a rule counts as 'never'. One with 'ask' matches neither call below and
    // so appears in neither list.
    const ruled = SHIELD_PROVIDERS.filter(({ id }) => (draft.rules[id] ?? 'never') === rule)
    return joinNames(ruled.map(({ name }) => name).toSorted()) || 'None'
  }
  return {
    to: namesOf('allowed'),
    never: namesOf('never'),
    cap: `${cap} a day`,
    valid: validText(ticket, draft, mode, now),
    spent: mode === 'revoked' ? '—' : `${amountInCap(ticket.spentToday, draft.dailyCap)} of ${cap}`,
    stamp: STAMPS[mode],
  }
}

/**
 * The mode is checked first, so a new end picked for an expired ticket doesn't show until access
 * goes on again.
 */
function validText(ticket: ShieldTicket, { end }: TicketDraft, mode: TicketMode, now: number): string {
  if (mode === 'revoked') return 'Revoked'
  if (mode === 'expired') return `Ended ${whenEnded(ticket, now)}`
  // Nothing is found for 'never', which leads to the text about revoking.
  const choice = END_CHOICES.find(({ value }) => value === end)
  return choice ? `In ${choice.label}` : 'When you revoke it'
}

/** The rule for each provider, and the key that its calls would use. */
export const providerLines = ({ rules }: TicketDraft, vaultKeys: VaultKeys) =>
  SHIELD_PROVIDERS.map(({ id, name }) => {
    const rule = rules[id] ?? 'never'
    // Takes the first key only. An empty list gives undefined, but a provider with no list at all
    // would throw.
    const [key] = vaultKeys[id]
    const noKey = rule === 'never' ? 'No key yet' : 'No key yet, so calls will fail. Add one in Keys.'
    return { id, name, rule, key: key ? `Uses ${key.title} from your vault` : noKey, fails: !key && rule !== 'never' }
  })
