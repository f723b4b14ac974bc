import type { AuditEventNow } from '@orvane-tavra/web-core/agent-console'
import { useAgentName } from '../identities/AgentName.tsx'
import { type AgentTargets, TargetTile } from '../targets/agent-targets.tsx'
import { formatAgentTime } from './agent-time.ts'
import { verbOfEvent } from './event-words.ts'
import { ResultTag } from './ResultTag.tsx'

interface EventRowProps {
  event: AuditEventNow
  targets: AgentTargets
  /** Also names the run, and says how the event ended: for the pages that tell all about one agent. */
  full?: boolean
}

/** A line of an `ol` or `ul` with the class `log`: what an agent did with which login, and when. */
export function EventRow({ event, targets, full = false }: EventRowProps) {
  const target = { type: event.targetType, id: event.targetId }
  const label = targets.label(target)
  const nameOf = useAgentName()
  const deed = (
    <>
      {nameOf(event.agentId)} {verbOfEvent(event)} ·
    </>
  )
  return (
    <li>
      <TargetTile targets={targets} target={target} size="small" />
      <span className="row-text">
        {full ? (
          <>
            <b>
              {deed} {label}
            </b>
            <small>
              {event.operation} · {event.runId || 'Governed access'}
            </small>
          </>
        ) : (
          <span>
            {deed} {event.operation} <b>{label}</b>
          </span>
        )}
      </span>
      <span className="log-end">
        <time dateTime={event.createdAt}>{formatAgentTime(event.createdAt)}</time>
        {full && <ResultTag status={event.status} />}
      </span>
    </li>
  )
}
