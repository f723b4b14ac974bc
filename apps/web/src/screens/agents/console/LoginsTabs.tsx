import { AgentsTabs } from './AgentsNav.tsx'
import type { AgentOverview } from './agent-overview.ts'
import { AGENT_SECTIONS, type AgentSectionId } from './agent-sections.tsx'

interface LoginsTabsProps {
  /** Until it is loaded, nothing is said of how much there is. */
  overview: AgentOverview & { isLoaded: boolean }
  selected: AgentSectionId
  /** The id of the element that holds the open section. */
  panelId: string
  onOpen: (section: AgentSectionId) => void
}

/** The sections about logins, with how much there is in each. */
export function LoginsTabs({ overview, ...place }: LoginsTabsProps) {
  const tabs = AGENT_SECTIONS.map(({ id, label, countIn, note }, index) => {
    const count = countIn?.(overview) ?? 0
    const isWaiting = id === 'approvals' && count > 0
    return {
      id,
      label: (
        <>
          {note && <span className="agents-step roomy">{index + 1}</span>}{' '}
          <span>
            {label} {note && <small className="roomy">{overview.isLoaded ? note(count) : '…'}</small>}
          </span>{' '}
          {count > 0 && <span className={isWaiting ? 'tag tag-warn' : 'tag'}>{count}</span>}
        </>
      ),
    }
  })
  return <AgentsTabs name="Agent access sections" tabs={tabs} {...place} />
}
