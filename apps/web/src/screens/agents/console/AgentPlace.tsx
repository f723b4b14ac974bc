/*
 * Works out what the page of one agent shows from the lists of the console, and puts the events
 * that can't be attributed below it. The active tokens give the installs, the installs and the
 * wanted uid give the chosen one, and that uid then narrows both the audit and the grants. Nothing
 * is fetched or stored here, so new props are enough to bring the page up to date.
 */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { withUseResults } from '@orvane-tavra/web-core/agent-console'
import { useEffect, useRef } from 'react'
import { agentStatus } from '../grants/grant-status.ts'
import { agentCanConnect } from '../identities/agent-presets.ts'
import { agentInstalls, pickInstall } from '../identities/agent-tokens.ts'
import { attributeAgentAudit } from '../log/attribute-agent-audit.ts'
import { AgentPage, type AgentPageProps } from '../passports/AgentPage.tsx'
import { grantsForAgent } from '../passports/installs.ts'
import { UnattributedActivity } from '../passports/UnattributedActivity.tsx'
import type { AgentData } from './agent-data.ts'
import type { AgentOverview } from './agent-overview.ts'
import type { OpenAgent } from './use-console-place.ts'

interface AgentPlaceProps
  extends Pick<
    AgentPageProps,
    | 'calls'
    | 'items'
    | 'deletedItemIds'
    | 'targets'
    | 'connectionUnknown'
    | 'onPickInstall'
    | 'onSaved'
    | 'onOpenShield'
    | 'onBack'
    | 'onUnsavedChange'
  > {
  agent: OpenAgent
  data: AgentData
  overview: AgentOverview
  /**
   * One moment for the status and for both lists of events, so that they are judged alike within a
   * render.
   */
  now: number
}

/** The page of one agent, with what belongs to the chosen install. */
export function AgentPlace({ agent, data, overview, now, ...page }: AgentPlaceProps) {
  const { agentId } = agent
  // Held here and not in AgentPage, because the key below mounts AgentPage anew for another
  // install, while this component and its single focus call stay.
  const heading = useRef<HTMLHeadingElement>(null)
  // Not for each install: whoever picks one goes on from there.
  useEffect(() => heading.current?.focus({ preventScroll: true }), [])

  const installs = agentInstalls(overview.activeTokens, agentId)
  const agentUid = pickInstall(installs, agent.agentUid)
  const audit = attributeAgentAudit(data.audit, agentId, agentUid, data.bindings, installs.length)
  const grants = grantsForAgent(overview.activeGrants, agentId, agentUid, data.bindings)
  const asOfNow = (events: readonly VaultAuditEvent[]) => withUseResults(events, data.approvals, now)
  return (
    <>
      <AgentPage
        {...page}
        heading={heading}
        key={agentUid ?? agentId}
        agentId={agentId}
        agentUid={agentUid}
        installs={installs}
        canConnect={installs.length > 0 || agentCanConnect(agentId)}
        grants={grants}
        status={agentStatus(grants, data.approvals, now)}
        events={asOfNow(audit.attributed)}
      />
      <UnattributedActivity agentId={agentId} events={asOfNow(audit.unattributed)} targets={page.targets} />
    </>
  )
}
