/*
 * Sums up one agent from its grants and events: a table of facts, the exposures of the grants, and
 * the first three events. The events arrive newest first, so those three are the latest, and the
 * button hands over to the caller to show the rest.
 */
import type { AuditEventNow } from '@orvane-tavra/web-core/agent-console'
import type { AgentGrantView } from '@orvane-tavra/web-core/records'
import type { ReactNode } from 'react'
import { plainText } from '../../../lib/plain-text.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { ActivityList } from './ActivityList.tsx'
import { GrantExposures } from './GrantExposures.tsx'
import { earliestExpiry } from './installs.ts'

interface AgentOverviewProps {
  agentId: string
  userId: string
  grants: readonly AgentGrantView[]
  events: readonly AuditEventNow[]
  targets: AgentTargets
  onOpenActivity: () => void
}

export function AgentOverview({ agentId, userId, grants, events, targets, onOpenActivity }: AgentOverviewProps) {
  // The first grant speaks for all of them. Without grants, or with an empty purpose, the general
  // sentence below is shown.
  const purpose = plainText(grants[0]?.purpose ?? '')
  // Adds up what was granted, not what is left: grants of 5 and 1 uses read "6 uses across 2
  // grants".
  const maxUses = grants.reduce((sum, grant) => sum + grant.maxUses, 0)
  // The names double as React keys, so no two may be alike.
  const facts: [string, ReactNode][] = [
    ['Purpose', purpose ? <q key="purpose">{purpose}</q> : 'Governed access to approved vault items'],
    ['Owner', `${userId}. Anything outside this passport needs approval.`],
    ['Runs through', agentId],
    ['Expires', earliestExpiry(grants)],
    [
      'Limits',
      `${maxUses} ${maxUses === 1 ? 'use' : 'uses'} across ${grants.length} ${grants.length === 1 ? 'grant' : 'grants'}`,
    ],
  ]
  return (
    <div className="stack">
      <dl className="card columns">
        {facts.map(([name, value]) => (
          <div key={name}>
            <dt className="note">{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <GrantExposures grants={grants} />
      <section className="group">
        <div className="line">
          <h2>Recent activity</h2>
          <button type="button" className="button" onClick={onOpenActivity}>
            Show full log
          </button>
        </div>
        <ActivityList events={events.slice(0, 3)} targets={targets} />
      </section>
    </div>
  )
}
