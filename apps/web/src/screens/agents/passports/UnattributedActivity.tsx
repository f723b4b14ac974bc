/*
 * Lists the events of an agent that belong to no single install, under a note that explains why
 * they stand apart. The caller has to choose the events beforehand, as nothing is filtered here.
 */
import type { AuditEventNow } from '@orvane-tavra/web-core/agent-console'
import { agentName } from '../identities/agent-names.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { ActivityList } from './ActivityList.tsx'
import './passports.css'

interface UnattributedActivityProps {
  agentId: string
  events: readonly AuditEventNow[]
  targets: AgentTargets
}

/** What may have come from any install of an agent. Stands below the page of the agent. */
export function UnattributedActivity({ agentId, events, targets }: UnattributedActivityProps) {
  // Without events the heading and the note go too, since the note would speak of activity that
  // isn't there.
  if (events.length === 0) return null
  return (
    <section className="agents group unattributed">
      <header>
        <h2>Unattributed</h2>
        <p className="note">
          Activity under {agentName(agentId)} that can’t be tied to one install, such as refusals. It may come from any
          install with this name.
        </p>
      </header>
      <ActivityList events={events} targets={targets} />
    </section>
  )
}
