/** What the owner reads about the ticket of an agent elsewhere. Its days and times are those of UTC, as its daily limit is. */
import type { CloudTicket, ShieldCall } from '@orvane-tavra/desktop-bridge'
import { formatUsd } from '../pieces/amounts.ts'
import { UNKNOWN } from '../pieces/calls-today.ts'
import type { Tone } from '../pieces/ShieldTag.tsx'

/**
 * Worked out from the ticket's fields at the time of display. The ticket itself carries no such
 * state.
 */
export type CloudTicketState = 'live' | 'suspended' | 'revoked' | 'ended' | 'expired'

interface CloudCallLine {
  key: string
  time: string
  result: string
  tone: Tone
  cost: string
}

/**
 * Applies per ticket, after sorting, so it's the oldest calls that drop out.
 */
const SHOWN_CALLS = 20

// biome-ignore format: a table reads by its columns
const STATES: Readonly<Record<CloudTicketState, [label: string, tone: Tone]>> = {
  live:      ['Live',      'ok'],
  suspended: ['Suspended', 'danger'],
  revoked:   ['Revoked',   'neutral'],
  ended:     ['Ended',     'neutral'],
  expired:   ['Expired',   'neutral'],
}

/**
 * A relay state without an entry here, such as ended, reads as not connected.
 */
const RELAY: Readonly<Record<string, string>> = {
  connected: 'Connected to the relay',
  connecting: 'Connecting to the relay',
  offline: 'Relay offline',
}

const CHECK_FIRST = 'Check your OpenRouter account before making another.'
/**
 * Has a name of its own because it also stands in for reasons that SUSPENSIONS doesn't list.
 */
const OVERRUN = `tavra stopped this ticket because OpenRouter charged more than tavra had reserved for one request. ${CHECK_FIRST}`
const SUSPENSIONS: Readonly<Record<string, string>> = {
  overrun: OVERRUN,
  cost_unknown: `tavra stopped this ticket because it couldn't read what OpenRouter charged for a request. ${CHECK_FIRST}`,
  usage_mismatch: `tavra stopped this ticket because your OpenRouter key has spent more than tavra has counted for it. ${CHECK_FIRST}`,
}
const ENDED =
  'Ended when you pressed Lock, signed out, stopped all agents, quit or restarted tavra, or when the disk was full. Make a new ticket to use it again.'

// biome-ignore format: a table reads by its columns
const CALL_RESULTS = new Map<string, [tag: string, tone: Tone]>([
  ['ok',              ['OK',             'ok']],
  ['limit',           ['DAILY LIMIT',    'warn']],
  ['busy',            ['ASKED TO WAIT',  'neutral']],
  ['limit_total',     ['TOTAL LIMIT',    'warn']],
  ['stopped',         ['STOPPED',        'danger']],
  ['overrun',         ['OVER RESERVE',   'danger']],
  ['locked',          ['LOCKED',         'neutral']],
  ['provider_error',  ['PROVIDER ERROR', 'danger']],
  ['not_sent',        ['NOT SENT',       'danger']],
  ['disk_full',       ['DISK FULL',      'danger']],
  ['no_key',          ['NO KEY',         'danger']],
  ['unpriced',        ['NOT PRICED',     'warn']],
  ['no_output_limit', ['NO LIMIT SET',   'warn']],
])

/**
 * The order of the checks decides where several apply. A suspension comes first, so that its
 * warning about costs stays visible even after the ticket is revoked.
 */
function cloudTicketState(ticket: CloudTicket, now: number): CloudTicketState {
  const { suspended, revokedAt, expiresAt, endedEarly, relay } = ticket
  if (suspended) return 'suspended'
  if (revokedAt) return 'revoked'
  // A ticket whose time is up at exactly this moment has expired. One that ended early is left to
  // the next line, since its expiry isn't what ended it.
  if (!endedEarly && expiresAt && Date.parse(expiresAt) <= now) return 'expired'
  // An offline relay doesn't end a ticket: it stays live, and the facts tell of the connection.
  return relay === 'ended' ? 'ended' : 'live'
}

interface RowOptions {
  /**
   * May hold the calls of other tickets too, in any order.
   */
  activity: readonly ShieldCall[]
  /**
   * In milliseconds since 1970, as it's compared with Date.parse.
   */
  now: number
  /** Whether a lock has paused the ticket. */
  locked: boolean
}

/**
 * Takes the time as an argument instead of reading the clock, so the same input gives the same
 * row. The lock changes only the fact about the connection, not the state.
 */
export function cloudTicketRow(ticket: CloudTicket, { activity, now, locked }: RowOptions) {
  const state = cloudTicketState(ticket, now)
  const [stateLabel, tone] = STATES[state]
  const { dailyCap, lifetimeCap, spentToday, spentTotal } = ticket
  // Both steps make new arrays, so the shared activity keeps its order.
  const calls = activity
    .filter(({ ticketId }) => ticketId === ticket.id)
    .toSorted((one, other) => Date.parse(other.time) - Date.parse(one.time))
  // A total limit of zero gives 0% instead of a division by zero. With 5 of 20 dollars spent the
  // bar gets 25. Facts that came out empty are filtered away, so the card joins them without stray
  // dots.
  return {
    id: ticket.id,
    name: ticket.label || 'Cloud ticket',
    provider: ticket.provider,
    state,
    stateLabel,
    tone,
    daily: dailyCap.amount,
    total: lifetimeCap.amount,
    today: `${spentUsd(spentToday)} of ${formatUsd(dailyCap.amount)} today`,
    inTotal: `${spentUsd(spentTotal)} of ${formatUsd(lifetimeCap.amount)} in total`,
    totalPct: lifetimeCap.amount > 0 ? Math.min(100, Math.round((spentTotal / lifetimeCap.amount) * 100)) : 0,
    facts: [
      (state === 'live' && !locked && RELAY[ticket.relay]) || 'Not connected',
      endText(ticket, state),
      ticket.models.join(', '),
    ].filter(Boolean),
    note: noteOn(ticket, state),
    calls: calls.slice(0, SHOWN_CALLS).map(callLine),
  }
}

/**
 * Follows from what the function returns, so a field added there reaches the card without a second
 * declaration.
 */
export type CloudTicketRow = ReturnType<typeof cloudTicketRow>

/** Says nothing where nobody knows on which day the ticket ended. */
function endText({ expiresAt, revokedAt }: CloudTicket, state: CloudTicketState): string {
  if (state === 'live') return expiresAt ? `Expires ${dayOf(expiresAt)}` : ''
  // Live has no entry because it returned above. A suspended ticket gets no day, even if it was
  // revoked later, as that isn't the day it stopped working.
  const endedAt = { revoked: revokedAt, expired: expiresAt, suspended: null, ended: null }[state]
  return endedAt ? `Ended ${dayOf(endedAt)}` : ''
}

function noteOn({ suspended }: CloudTicket, state: CloudTicketState): string {
  // The state is suspended only when the ticket has a reason, which is what the exclamation mark
  // relies on.
  if (state === 'suspended') return SUSPENSIONS[suspended!] ?? OVERRUN
  return state === 'ended' ? ENDED : ''
}

/**
 * The place in the list is part of the key, because two calls can bear the same time. A result
 * that the table doesn't know is shown as refused.
 */
function callLine({ time, result, costUsd }: ShieldCall, place: number): CloudCallLine {
  const [tag, tone] = CALL_RESULTS.get(result) ?? ['REFUSED', 'danger']
  // Characters 11 to 15 of the ISO text are hours and minutes: 2026-03-02T04:24:00.000Z gives
  // 04:24. A cost of zero is a known cost, and only a missing one shows as unknown.
  return {
    key: `${time} ${place}`,
    time: new Date(time).toISOString().slice(11, 16),
    result: tag,
    tone,
    cost: costUsd == null ? UNKNOWN : spentUsd(costUsd),
  }
}

/**
 * The first ten characters of the ISO text are the day in UTC, whatever the time zone of the
 * computer. The time must be a valid date, or toISOString throws.
 */
const dayOf = (time: string) => new Date(time).toISOString().slice(0, 10)

/** Most calls cost less than a cent, and that isn't nothing. */
const spentUsd = (dollars: number) => (dollars > 0 && dollars < 0.01 ? '<$0.01' : formatUsd(dollars))
