/*
 * Lists what an agent's grants reach, one line per grant with its target, operations and exposure.
 * Grants aren't merged: two for the same login make two lines.
 */
import type { AgentGrantView } from '@orvane-tavra/web-core/records'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { ExposureLine } from '../exposure/ExposureLine.tsx'
import { agentName } from '../identities/agent-names.ts'
import { type AgentTargets, TargetTile } from '../targets/agent-targets.tsx'

interface AgentConnectionsProps {
  agentId: string
  grants: readonly AgentGrantView[]
  targets: AgentTargets
}

export function AgentConnections({ agentId, grants, targets }: AgentConnectionsProps) {
  // Called before the empty case is looked at, so that the hooks keep their order when the first
  // grant arrives. The control for more stands outside that choice, after the list or its note.
  const { shown, showMore } = useLongList(grants, 50)
  return (
    <section className="group">
      <p className="note">The logins {agentName(agentId)} reaches through its passport.</p>
      <h2>Logins</h2>
      {grants.length === 0 ? (
        <p className="note">No logins in this passport.</p>
      ) : (
        <ul className="card card-lines">
          {shown.map((grant) => (
            <li key={grant.id} className="line connection">
              <TargetTile targets={targets} target={grant.target} />
              <span className="row-text">
                <b>{targets.label(grant.target)}</b>
                <small>{grant.operations.join(', ')}</small>
              </span>
              <ExposureLine grant={grant} />
            </li>
          ))}
        </ul>
      )}
      {showMore}
    </section>
  )
}
