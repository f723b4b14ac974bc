/*
 * Lists agent events in the order given, as many as useLongList hands back, or a note when there
 * are none.
 */
import type { AuditEventNow } from '@orvane-tavra/web-core/agent-console'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { EventRow } from '../log/EventRow.tsx'
import type { AgentTargets } from '../targets/agent-targets.tsx'

interface ActivityListProps {
  events: readonly AuditEventNow[]
  targets: AgentTargets
}

export function ActivityList({ events, targets }: ActivityListProps) {
  const { shown, showMore } = useLongList(events)
  // Stays below the hook, which React must see called on each render.
  if (events.length === 0) return <p className="note">No agent activity yet.</p>
  return (
    <>
      <ol className="card card-lines log">
        {shown.map((event) => (
          <EventRow key={event.id} event={event} targets={targets} full />
        ))}
      </ol>
      {showMore}
    </>
  )
}
