/*
 * Draws one cloud ticket from a finished row: its limits, what it has spent, its facts and its
 * latest calls. Texts, tones and percentages arrive ready from cloudTicketRow, so nothing is
 * worked out again here. Only a live ticket gets a button to revoke it, and the click goes up to
 * the tab, which does the work.
 */
import { useLongList } from '../../../ui/use-long-list.tsx'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import { CloudLimits } from './CloudLimits.tsx'
import type { CloudTicketRow } from './cloud-ticket-row.ts'

interface CloudTicketCardProps {
  ticket: CloudTicketRow
  /** Whether a ticket is being revoked. */
  busy: boolean
  /**
   * Takes no id, since the tab has already bound the ticket's own.
   */
  onRevoke: () => void
}

export function CloudTicketCard({ ticket, busy, onRevoke }: CloudTicketCardProps) {
  // The bar follows the total limit, not the daily one. Its percentage is capped at 100 while the
  // text isn't, so $25 spent of $20 fills the bar and still reads as $25.00 of $20.00.
  const { name, provider, state, stateLabel, tone, daily, total, today, inTotal, totalPct, facts, note, calls } = ticket
  return (
    <article className="card pass">
      <header className="line">
        <h3>
          {name} <span>· {provider}</span>
        </h3>
        <div className="actions">
          <ShieldTag tone={tone}>{stateLabel}</ShieldTag>
          {state === 'live' && (
            <button type="button" className="button" aria-label={`Revoke ${name}`} disabled={busy} onClick={onRevoke}>
              Revoke
            </button>
          )}
        </div>
      </header>
      <p className="note">
        <CloudLimits provider={provider} daily={daily} total={total} />
      </p>
      <div className="spend">
        <progress className="bar" max={100} value={totalPct} aria-label={inTotal} />
        <code>
          {today} · {inTotal}
        </code>
      </div>
      <p className="note">{facts.join(' · ')}</p>
      {note && (
        <p className="banner">
          <span>{note}</span>
        </p>
      )}
      {calls.length > 0 && <Calls name={name} calls={calls} />}
    </article>
  )
}

/** The latest few, so that the buttons of the tickets below are near. */
function Calls({ name, calls }: Pick<CloudTicketRow, 'name' | 'calls'>) {
  // Nothing is sorted here: that the first calls are the latest rests on cloudTicketRow, which
  // puts the newest first.
  const { shown, showMore } = useLongList(calls, 5)
  return (
    <>
      <table className="calls calls-cloud" aria-label={`Calls on ${name}`}>
        <thead>
          <tr>
            <th>Time (UTC)</th>
            <th>Result</th>
            <th className="cost">Cost</th>
          </tr>
        </thead>
        <tbody>
          {shown.map(({ key, time, result, tone, cost }) => (
            <tr key={key}>
              <td>{time}</td>
              <td>
                <ShieldTag tone={tone}>{result}</ShieldTag>
              </td>
              <td className="cost">{cost}</td>
            </tr>
          ))}
        </tbody>
      </table>
      {showMore && <div className="actions">{showMore}</div>}
    </>
  )
}
