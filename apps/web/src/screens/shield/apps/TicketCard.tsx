/*
 * Draws a ticket from texts that were worked out before: the route, the facts and the stamp come
 * from `summary`, and `mode` only picks the look of the stamp. It keeps no state, so it follows
 * the draft whenever the parent passes a new summary.
 */
import type { ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { ShieldMark } from '../pieces/ShieldMark.tsx'
import type { TicketMode } from './ticket-mode.ts'
import type { ticketSummary } from './ticket-summary.ts'

interface TicketCardProps {
  name: string
  /**
   * Where the ticket has none, the header leaves the number out.
   */
  ticketNo: ShieldTicket['ticketNo']
  /**
   * Becomes part of a class name for modes other than `active`, so `expired` needs a style called
   * `stamp-expired`.
   */
  mode: TicketMode
  /**
   * Taken from the function itself, so a change to what it returns shows up here as a type error.
   */
  summary: ReturnType<typeof ticketSummary>
}

/** What an app's rules come to, drawn like a ticket for a journey. */
export function TicketCard({ name, ticketNo, mode, summary }: TicketCardProps) {
  // The keys are the labels on the card and its React keys, and their order here is the order
  // shown.
  const facts = {
    Never: summary.never,
    'Daily cap': summary.cap,
    Valid: summary.valid,
    'Spent today': summary.spent,
    Seat: 'This computer',
  }
  return (
    <section className="ticket" aria-label={`${name}'s ticket`}>
      <header>
        <span className="tile" aria-hidden="true">
          <ShieldMark width={26} />
        </span>
        <span>tavra · ticket</span>
        {ticketNo && <span>No. {ticketNo}</span>}
      </header>
      <dl className="ticket-road">
        <div>
          <dt>From</dt>
          <dd>{name}</dd>
        </div>
        <div>
          <dt>
            <i aria-hidden="true">→</i>To
          </dt>
          <dd>{summary.to}</dd>
        </div>
      </dl>
      <dl className="ticket-facts">
        {Object.entries(facts).map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <div className="ticket-tear" />
      <p className="ticket-stub">
        <span className={mode === 'active' ? 'stamp' : `stamp stamp-${mode}`}>{summary.stamp}</span>
        <span>
          Admit one app
          <br />
          Key stays in your vault
        </span>
      </p>
    </section>
  )
}
