import type { ReactNode } from 'react'
import { openTabByKey } from '../../../ui/open-tab-by-key.ts'
import type { OnUnsavedChange } from '../../../ui/use-unsaved.ts'
import type { AgentOverview } from './agent-overview.ts'
import { AGENT_SECTIONS, type AgentSectionId } from './agent-sections.tsx'

/** What each half of the agents panel gets. */
export interface HalfProps {
  /** The choice between logins and Shield. */
  halfSwitch: ReactNode
  onUnsavedChange?: OnUnsavedChange
}

interface AgentsNavProps extends Pick<HalfProps, 'halfSwitch'> {
  /** The tabs of the half's sections. */
  children?: ReactNode
}

export function AgentsNav({ halfSwitch, children }: AgentsNavProps) {
  return (
    <nav className="agents-nav" aria-label="Agents">
      <h1>Agent access</h1>
      {halfSwitch}
      {children}
    </nav>
  )
}

interface AgentTabListProps {
  /** Until it is loaded, nothing is said of how much there is. */
  overview: AgentOverview & { isLoaded: boolean }
  selected: AgentSectionId
  /** The id of the element that holds the open section. */
  panelId: string
  onSelect: (section: AgentSectionId) => void
}

export function AgentTabList({ overview, selected, panelId, onSelect }: AgentTabListProps) {
  return (
    <div className="agents-tabs" role="tablist" aria-label="Agent access sections" onKeyDown={openTabByKey}>
      {AGENT_SECTIONS.map(({ id, label, countIn, note }, index) => {
        const count = countIn?.(overview) ?? 0
        const isSelected = id === selected
        return (
          <button
            key={id}
            // On a phone the tabs are one line to push along.
            ref={isSelected ? bringIntoSight : undefined}
            type="button"
            role="tab"
            className="menu-row"
            aria-selected={isSelected}
            data-waiting={(id === 'approvals' && count > 0) || undefined}
            aria-controls={isSelected ? panelId : undefined}
            tabIndex={isSelected ? 0 : -1}
            onClick={() => onSelect(id)}
          >
            {note && <span className="agents-step roomy">{index + 1}</span>}{' '}
            <span>
              {label} {note && <small className="roomy">{overview.isLoaded ? note(count) : '…'}</small>}
            </span>{' '}
            {count > 0 && <span className={id === 'approvals' ? 'tag tag-warn' : 'tag'}>{count}</span>}
          </button>
        )
      })}
    </div>
  )
}

export function bringIntoSight(tab: HTMLElement | null) {
  tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}
