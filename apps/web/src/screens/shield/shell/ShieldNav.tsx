import { openTabByKey } from '../../../ui/open-tab-by-key.ts'
import { bringIntoSight } from '../../agents/console/AgentsNav.tsx'
import { SHIELD_TABS, SHIELD_VIEWS } from './shield-views.tsx'
import type { ShieldView } from './view-props.ts'

interface AccessLampProps {
  /** Whether AI apps may use keys. Null until that is known. */
  isOn: boolean | null
}

function AccessLamp({ isOn }: AccessLampProps) {
  if (isOn === null) return null
  return (
    <span>
      <i className={isOn ? 'lamp lamp-on' : 'lamp'} />
      {isOn ? 'On' : 'Off'}
    </span>
  )
}

/** Leads to the switch that stops every AI app, and shows how it stands. */
export function AccessButton({ isOn, isOpen, onOpen }: AccessLampProps & { isOpen: boolean; onOpen: () => void }) {
  return (
    <button type="button" className="button access" aria-current={isOpen ? 'page' : undefined} onClick={onOpen}>
      AI access <AccessLamp isOn={isOn} />
    </button>
  )
}

/** Before Shield is turned on there is nothing to switch. */
export function AccessLabel() {
  return (
    <p className="access">
      AI access <AccessLamp isOn={false} />
    </p>
  )
}

interface ShieldTabsProps {
  view: ShieldView
  /** The id of the element that holds the open view. */
  panelId: string
  onOpen: (view: ShieldView) => void
}

export function ShieldTabs({ view, panelId, onOpen }: ShieldTabsProps) {
  const { tab: selected } = SHIELD_VIEWS[view]
  return (
    <div className="agents-tabs" role="tablist" aria-label="Shield" onKeyDown={openTabByKey}>
      {SHIELD_TABS.map(({ id, label }, index) => {
        const isSelected = id === selected
        // The keyboard gets to the tabs also from a view that belongs to none.
        const isStop = isSelected || (selected === null && index === 0)
        return (
          <button
            key={id}
            // On a phone the tabs are one line to push along.
            ref={isSelected ? bringIntoSight : undefined}
            type="button"
            role="tab"
            className="menu-row"
            aria-selected={isSelected}
            aria-controls={isSelected ? panelId : undefined}
            tabIndex={isStop ? 0 : -1}
            // The browser leaves a tab where it is as long as a part of it can be seen.
            onFocus={(event) => bringIntoSight(event.currentTarget)}
            onClick={() => onOpen(id)}
          >
            {label}
          </button>
        )
      })}
    </div>
  )
}
