/*
 * Ties each panel id to a small component that turns the common PanelProps into the props of one
 * screen. PANELS_SHOWN and screenOf both come from the same table, so what the shell offers and
 * what can be drawn stay in step. The components hold no state: they read from `state` and `view`,
 * and bind `app` into the actions they pass on.
 */
import { lazy, type ReactNode, Suspense } from 'react'
import { ALL_ITEMS, PANELS, type PanelId } from '../../lib/places.ts'
import { HealthScreen } from '../../screens/health/HealthScreen.tsx'
import { ImportScreen } from '../../screens/import/ImportScreen.tsx'
import { SettingsScreen } from '../../screens/settings/SettingsScreen.tsx'
import { SharedWithMePanel } from '../../screens/sharing/incoming/SharedWithMePanel.tsx'
import { VaultsPanel } from '../../screens/vaults/VaultsPanel.tsx'
import { addUnlockPasskey, removeUnlockPasskey } from '../account/unlock-passkeys.ts'
import { loadAgentsPanel } from '../agents/load-agent-pages.ts'
import { findBreaches } from '../health/find-breaches.ts'
import { findMissing, importItems } from '../items/add-items.ts'
import { KeptItemEditor } from '../items/KeptItemEditor.tsx'
import { saveVaultItem } from '../items/save-vault-item.ts'
import { AllSettings } from '../settings/AllSettings.tsx'
import { listIncomingShares, openShare, readTitle } from '../sharing/incoming-shares.ts'
import { listAccess } from '../sharing/list-access.ts'
import type { PanelProps } from './panel-props.ts'
import { closePanel, openPanel, openTotpSetup, setListFilter, setUnsaved, shareVault } from './selection.ts'

/** What each panel shows. The shell draws no way to a panel that has no row here. */
// biome-ignore format: a table reads by its columns
const SCREENS = new Map<string | null, (props: PanelProps) => ReactNode>([
  [PANELS.newItem,  NewItem],
  [PANELS.agents,   Agents],
  [PANELS.health,   Health],
  [PANELS.vaults,   Vaults],
  [PANELS.shared,   SharedWithMe],
  [PANELS.import,   Import],
  [PANELS.settings, CompactSettings],
  [PANELS.account,  AllSettings],
])

/**
 * A new row in the table is enough to make its panel reachable. The cast hides that the keys are
 * typed as string or null, so use only ids from PANELS there.
 */
export const PANELS_SHOWN = new Set(SCREENS.keys()) as ReadonlySet<PanelId>

/**
 * Gives undefined for null and for the id of an item, since only panels are keys.
 */
export const screenOf = (panel: string | null) => SCREENS.get(panel)

/**
 * Made once, outside the component. Made during a render, it would be a new component type each
 * time, and the panel would lose its state.
 */
const AgentsPanel = lazy(loadAgentsPanel)

function Agents(props: PanelProps) {
  return (
    <Suspense fallback={<p role="status">Loading agents…</p>}>
      <AgentsPanel {...props} />
    </Suspense>
  )
}

/**
 * The key decides whether typed text survives. Asking for a new login while writing one keeps the
 * id, and so the editor. Asking for another type makes a new id, and React mounts a fresh editor.
 */
function NewItem({ app, state, view }: PanelProps) {
  const { newItem } = state.open
  return (
    <KeptItemEditor
      key={newItem.id}
      app={app}
      textId={newItem.id}
      initialType={newItem.type}
      typed={newItem.typed}
      collections={view.collections}
      onSave={(payload) => saveVaultItem(app, payload, null, { draft: newItem })}
      onCancel={() => closePanel(app)}
    />
  )
}

/**
 * The breach check gets the same items as the screen, so both speak of one set. Without a key
 * bundle the list of passkeys is empty.
 */
function Health({ app, state, view }: PanelProps) {
  return (
    <HealthScreen
      // Without conflict copies: two versions of one item don't count as a reused password.
      items={view.listedItems}
      passkeys={state.remote.keyBundle?.passkeys ?? []}
      onFindBreaches={(check) => findBreaches(app, view.listedItems, check)}
      onOpenItem={(id) => openPanel(app, id)}
      onOpenTotpSetup={(id) => openTotpSetup(app, id)}
      // With an account, a lock signs out, and an unlock passkey can't sign in again.
      onAddPasskey={state.mode === 'dev-token' ? (label) => addUnlockPasskey(app, label) : undefined}
      onRemovePasskey={(credentialId) => removeUnlockPasskey(app, credentialId)}
    />
  )
}

function Vaults({ app, state, view }: PanelProps) {
  function openVault(vaultId: string) {
    // Takes the first match in the order of the view. A vault without items has nothing to open,
    // so the list of all items is shown instead.
    const first = view.userItems.find(({ record }) => record.vaultId === vaultId)
    if (first) openPanel(app, first.record.id)
    else setListFilter(app, ALL_ITEMS)
  }
  return (
    <VaultsPanel
      vaults={[...state.remote.vaults.values()]}
      items={view.userItems}
      onListAccess={(target) => listAccess(app, target)}
      onOpenVault={openVault}
      onShareVault={(vault) => shareVault(app, vault)}
    />
  )
}

/**
 * The identity comes some time after the unlock, so the key id may be undefined at first.
 */
function SharedWithMe({ app, state }: PanelProps) {
  return (
    <SharedWithMePanel
      ownKeyId={state.open.sharingIdentity?.keyId}
      refreshed={state.open.incomingShares}
      onList={() => listIncomingShares(app)}
      onReadTitle={(itemId) => readTitle(app, itemId)}
      onOpen={(share) => openShare(app, share)}
    />
  )
}

/**
 * While the screen reports something unsaved, goTo holds back each move elsewhere, even the one
 * from onViewItems, until the person has answered.
 */
function Import({ app }: PanelProps) {
  return (
    <ImportScreen
      onFindMissing={(payloads) => findMissing(app, payloads)}
      onImport={(payloads, onProgress) => importItems(app, payloads, onProgress)}
      onViewItems={() => setListFilter(app, ALL_ITEMS)}
      onUnsavedChange={(isUnsaved) => setUnsaved(app, isUnsaved)}
    />
  )
}

function CompactSettings({ app, preferences }: PanelProps) {
  return <SettingsScreen compact preferences={preferences} onImport={() => openPanel(app, PANELS.import)} />
}
