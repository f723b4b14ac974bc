/** What the list of connected apps says about each. */
import type { ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { amountInCap, capText, durationText } from '../pieces/amounts.ts'
import { SHIELD_PROVIDERS, shieldAppName } from '../pieces/apps-and-providers.ts'
import type { Tone } from '../pieces/ShieldTag.tsx'
import { type TicketState, ticketState } from '../pieces/ticket-state.ts'

const TAGS: Record<TicketState, { tag: string; tone: Tone }> = {
  active: { tag: 'ACTIVE', tone: 'ok' },
  warning: { tag: 'CAN SKIP SHIELD', tone: 'warn' },
  hold: { tag: 'ON HOLD', tone: 'warn' },
  limit: { tag: 'DAILY LIMIT REACHED', tone: 'danger' },
  expired: { tag: 'EXPIRED', tone: 'danger' },
  revoked: { tag: 'REVOKED', tone: 'danger' },
}

interface Circumstances {
  /** Whether the desktop app's vault is locked. */
  locked: boolean
  now: number
}

export function appRowView(ticket: ShieldTicket, circumstances: Circumstances) {
  const state = ticketState(ticket, circumstances)
  const allowed = SHIELD_PROVIDERS.filter(({ id }) => (ticket.rules[id] ?? 'never') !== 'never')
  return {
    state,
    ...TAGS[state],
    name: shieldAppName(ticket.app),
    providers: allowed.map(({ name }) => name).join(', ') || 'No providers allowed',
    ends: endsText(ticket, state, circumstances),
    meter: ticketMeter(ticket, state),
    spark: state === 'revoked' || state === 'expired' ? null : sparkPath(ticket.history),
  }
}

function endsText({ revokedAt, expiresAt }: ShieldTicket, state: TicketState, { locked, now }: Circumstances): string {
  const from = (time: string | null | undefined) => durationText(now - Date.parse(time!))
  if (state === 'revoked') return `Revoked ${from(revokedAt)} ago`
  if (state === 'expired') return `Ended ${from(expiresAt)} ago`
  // The lock has ended the access for good, whatever time the ticket had left.
  if (locked) return 'To renew after you unlock'
  if (state === 'limit') return 'Resets at midnight UTC'
  return expiresAt ? `Ends in ${from(expiresAt)}` : 'Until you revoke it'
}

/** How much of its daily cap an app has used. */
function ticketMeter({ dailyCap, spentToday }: ShieldTicket, state: TicketState) {
  const used = state === 'revoked' ? 0 : spentToday
  const pct = dailyCap.amount > 0 ? Math.min(100, Math.round((100 * used) / dailyCap.amount)) : 0
  const cap = capText(dailyCap)
  const spent = amountInCap(used, dailyCap)
  const insteadOfCap: Partial<Record<TicketState, string>> = {
    revoked: 'revoked, no more spend',
    expired: 'access ended',
    limit: `of ${cap}, limit reached`,
  }
  const isDim = state === 'hold' || state === 'revoked'
  return {
    spent,
    of: insteadOfCap[state] ?? `of ${cap} daily cap`,
    pct,
    level: isDim ? 'dim' : pct >= 100 ? 'danger' : pct >= 80 ? 'warn' : 'ok',
    label: `${spent} of ${cap} daily cap used`,
  }
}

/** In the units of the drawing, which is 240 by 28. */
const SPARK = { width: 240, floor: 28, lowest: 26, rise: 22 }

/** What an app has used so far, as a line that only rises. Null where there is too little to draw. */
export function sparkPath(history: readonly number[] = []) {
  if (history.length < 2) return null
  const totals: number[] = []
  for (const amount of history) totals.push((totals.at(-1) ?? 0) + Math.max(0, amount))
  const scale = Math.max(totals.at(-1)!, 1)
  const points = totals.map((total, index) => {
    const x = (index / (totals.length - 1)) * SPARK.width
    const y = SPARK.lowest - (total / scale) * SPARK.rise
    return `${x.toFixed(1)} ${y.toFixed(1)}`
  })
  const line = `M${points.join(' L')}`
  return { line, area: `${line} L${SPARK.width} ${SPARK.floor} L0 ${SPARK.floor} Z` }
}
