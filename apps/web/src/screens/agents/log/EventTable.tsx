/*
 * Shows each event as a table row of its own, in the order given. Long lists are drawn in parts:
 * useLongList hands back the events to draw and the control that adds more. The words for the deed
 * and the result come from the helpers that the other lists use too, so an event reads the same
 * everywhere.
 */
import type { AuditEventNow } from '@orvane-tavra/web-core/agent-console'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { AgentName } from '../identities/AgentName.tsx'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { formatAgentTime } from './agent-time.ts'
import { verbOfEvent } from './event-words.ts'
import { ResultTag } from './ResultTag.tsx'

interface EventTableProps {
  events: readonly AuditEventNow[]
  targets: AgentTargets
}

export function EventTable({ events, targets }: EventTableProps) {
  const { shown, showMore } = useLongList(events)
  // The wrapper holds the control as well as the table, so the focus can be kept inside it when
  // the control goes away after the last part.
  return (
    <div className="group" {...useKeptFocus<HTMLDivElement>()}>
      <table className="card events" aria-label="Audit events">
        <thead>
          <tr>
            <th>Time</th>
            <th>Who</th>
            <th>What</th>
            <th>Item</th>
            <th>Result</th>
          </tr>
        </thead>
        <tbody>
          {shown.map((event) => (
            <tr key={event.id}>
              <td>
                <time dateTime={event.createdAt}>{formatAgentTime(event.createdAt)}</time>
              </td>
              <td>
                <AgentName agentId={event.agentId} />
              </td>
              <td>
                {event.operation} · {verbOfEvent(event)}
              </td>
              <td>
                <b>{targets.label({ type: event.targetType, id: event.targetId })}</b>
              </td>
              <td>
                <ResultTag status={event.status} />
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      {showMore}
    </div>
  )
}
