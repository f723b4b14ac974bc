/** What the command palette offers besides the items. A new place is a new row. */
import { ITEM_TYPE_ORDER, ITEM_TYPES } from '@orvane-tavra/web-core'
import { type ListFilter, type NewItemType, PANELS, type PanelId } from '../../../lib/places.ts'

export interface PaletteAction {
  label: string
  run: () => void
  /** The action leads to a place in the vault, so the palette shows "Go to" beside it. */
  go?: true
  /** The panel that the action opens. */
  panel?: PanelId
}

interface VaultMoves {
  isDark: boolean
  isCalm: boolean
  openPanel: (id: PanelId, type?: NewItemType) => void
  setListFilter: (filter: ListFilter) => void
  toggleTheme: () => void
  toggleCalm: () => void
  syncNow: () => void
  lockVault: () => void
}

export function paletteActions(vault: VaultMoves): PaletteAction[] {
  const create = (label: string, type: NewItemType): PaletteAction => ({
    label: `New ${label.toLowerCase()}`,
    panel: PANELS.newItem,
    run: () => vault.openPanel(PANELS.newItem, type),
  })
  const goTo = (label: string, panel: PanelId): PaletteAction => ({
    label,
    go: true,
    panel,
    run: () => vault.openPanel(panel),
  })

  return [
    ...ITEM_TYPE_ORDER.map((type) => create(ITEM_TYPES[type].label, type)),
    create('One-time code', 'one_time_code'),
    { label: 'API secrets', go: true, run: () => vault.setListFilter({ type: 'api_secret', collection: null }) },
    goTo('Agent access', PANELS.agents),
    goTo('Shared with me', PANELS.shared),
    goTo('Security', PANELS.health),
    goTo('Import', PANELS.import),
    goTo('Settings', PANELS.settings),
    { label: vault.isDark ? 'Light mode' : 'Dark mode', run: vault.toggleTheme },
    { label: vault.isCalm ? 'Turn off Calm mode' : 'Calm mode', run: vault.toggleCalm },
    { label: 'Sync now', run: vault.syncNow },
    { label: 'Lock vault', run: vault.lockVault },
  ]
}
