import type { ReactNode } from 'react'
import { openTabByKey } from '../../../ui/open-tab-by-key.ts'
import type { OnUnsavedChange } from '../../../ui/use-unsaved.ts'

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

interface AgentsTabsProps<Id extends string> {
  /** Read out when the keyboard arrives. */
  name: string
  tabs: readonly {
    id: Id
    label: ReactNode
  }[]
  /** Null where the open page belongs to no tab. */
  selected: Id | null
  /** The id of the element that holds the open page. */
  panelId: string
  onOpen: (id: Id) => void
}

/** The sections of one half. */
export function AgentsTabs<Id extends string>({ name, tabs, selected, panelId, onOpen }: AgentsTabsProps<Id>) {
  // The keyboard gets to the tabs also from a page that belongs to none.
  const stop = selected ?? tabs[0]?.id
  return (
    <div className="agents-tabs" role="tablist" aria-label={name} onKeyDown={openTabByKey}>
      {tabs.map(({ id, label }) => {
        const isSelected = id === selected
        return (
          <button
            key={id}
            type="button"
            role="tab"
            className="menu-row"
            aria-selected={isSelected}
            aria-controls={isSelected ? panelId : undefined}
            tabIndex={id === stop ? 0 : -1}
            onClick={() => onOpen(id)}
          >
            {label}
          </button>
        )
      })}
    </div>
  )
}
