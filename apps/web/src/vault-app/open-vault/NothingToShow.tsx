import { PANELS } from '../../lib/places.ts'
import { ProviderRow } from '../../screens/import/ProviderRow.tsx'
import { EmptyVault } from '../../screens/items/list/EmptyStates.tsx'
import { isLocalVault } from '../state.ts'
import type { PanelProps } from './panel-props.ts'
import { openPanel } from './selection.ts'

/** Stands in place of the items when there are none to show. */
export function NothingToShow({ app, state, view }: Omit<PanelProps, 'preferences'>) {
  const { filter, query, unreadableCount, isAddingItems } = state.open
  if (filter.trash && query) return <p className="empty quiet">Nothing in Trash matches your search.</p>
  if (filter.trash) {
    return (
      <div className="empty">
        <h2>Trash is empty</h2>
        <p className="quiet">Deleted items can't be restored.</p>
      </div>
    )
  }
  // A vault whose items can't be opened, or are still being added, isn't empty.
  if (query || view.userItems.length > 0 || unreadableCount > 0 || isAddingItems) {
    return <p className="empty quiet">Nothing here yet.</p>
  }
  const openImport = () => openPanel(app, PANELS.import)
  return (
    <EmptyVault
      isLocal={isLocalVault(state)}
      onCreate={(type) => openPanel(app, PANELS.newItem, type)}
      onImport={openImport}
      providers={<ProviderRow onImport={openImport} />}
    />
  )
}
