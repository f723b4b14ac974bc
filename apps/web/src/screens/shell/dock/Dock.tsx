import { type ReactNode, useId } from 'react'
import { ALL_ITEMS, type ListFilter, PANELS, type PanelId } from '../../../lib/places.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { AgentsFlyout, ItemsFlyout, SharingFlyout, VaultsFlyout } from './flyouts.tsx'
import { useFlyout } from './use-flyout.ts'

export interface DockProps {
  panels: ReadonlySet<PanelId>
  /** How many items there are behind each row of the items' flyout, by its label. */
  counts: Readonly<Partial<Record<string, number>>>
  filter: ListFilter
  /** The open panel or item. */
  selectedId: string | null
  collections: readonly { name: string; count: number }[]
  collectionsOpen: boolean
  onToggleCollections: () => void
  onFilter: (filter: ListFilter) => void
  onOpen: (id: PanelId) => void
  onShare: () => void
  /** How many requests of agents wait for approval, and how many shares wait to be accepted. */
  approvals: number
  shares: number
}

interface DockEntry {
  name: 'agents' | 'items' | 'vaults' | 'health' | 'sharing' | 'settings'
  label: string
  /** The panels of the section; its button opens the first of them. Every other place belongs to the items. */
  panels: readonly PanelId[]
  /** A menu with more places to go, or only the section's name. */
  Flyout: ((props: FlyoutProps) => ReactNode) | string
  hasPopup?: true
}

/** `choose` runs `act` and closes the flyout. */
export type FlyoutProps = DockProps & { choose: (act: () => void) => void }

// biome-ignore format: a table reads by its columns
const ENTRIES: readonly DockEntry[] = [
  { name: 'agents',   label: 'Agents view',   panels: [PANELS.agents], Flyout: AgentsFlyout,  hasPopup: true },
  { name: 'items',    label: 'Items view',    panels: [],              Flyout: ItemsFlyout,   hasPopup: true },
  { name: 'vaults',   label: 'Vaults view',   panels: [PANELS.vaults], Flyout: VaultsFlyout },
  { name: 'health',   label: 'Health view',   panels: [PANELS.health], Flyout: 'Health' },
  { name: 'sharing',  label: 'Sharing view',  panels: [PANELS.shared], Flyout: SharingFlyout, hasPopup: true },
  { name: 'settings', label: 'Settings view', panels: [PANELS.account, PANELS.settings, PANELS.import], Flyout: 'Settings' },
]

/** There is room for two digits. */
const MOST_COUNTED = 99

const sectionOf = (id: string | null) =>
  ENTRIES.find(({ panels }) => panels.some((panel) => panel === id))?.name ?? 'items'

export function Dock(props: DockProps) {
  const { panels, selectedId, approvals, onFilter, onOpen } = props
  const waitingId = useId()
  const flyout = useFlyout<DockEntry['name']>()
  const current = sectionOf(selectedId)

  function activate({ name, panels: [panel], Flyout }: DockEntry) {
    if (name === current && typeof Flyout !== 'string') return flyout.toggle(name)
    if (panel) onOpen(panel)
    else onFilter(ALL_ITEMS)
    // It would cover the section.
    flyout.close()
  }

  function choose(act: () => void) {
    act()
    flyout.close()
  }

  return (
    <nav className="dock" aria-label="Dock" {...flyout.dockEvents}>
      {ENTRIES.filter(({ panels: [panel] }) => !panel || panels.has(panel)).map((entry) => {
        const { name, label, Flyout, hasPopup } = entry
        const isOpen = flyout.open === name
        const isWaitedFor = name === 'agents' && approvals > 0
        return (
          <div key={name} className="dock-entry" {...flyout.entryEvents(name)}>
            <button
              type="button"
              className="dock-button"
              aria-label={label}
              aria-current={name === current ? 'page' : undefined}
              aria-haspopup={hasPopup}
              aria-expanded={isOpen}
              aria-describedby={isWaitedFor ? waitingId : undefined}
              onClick={() => activate(entry)}
            >
              <Icon name={name} />
              {isWaitedFor && (
                <span className="tag dock-count" id={waitingId}>
                  {approvals > MOST_COUNTED ? `${MOST_COUNTED}+` : approvals} <span className="unseen">waiting</span>
                </span>
              )}
            </button>
            {isOpen && (typeof Flyout === 'string' ? <Tip text={Flyout} /> : <Flyout {...props} choose={choose} />)}
          </div>
        )
      })}
    </nav>
  )
}

function Tip({ text }: { text: string }) {
  return (
    <div className="menu dock-tip" role="tooltip">
      {text}
    </div>
  )
}
