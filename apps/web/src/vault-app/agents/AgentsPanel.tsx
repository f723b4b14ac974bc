/*
 * This connects the agents screen to the open vault. Data goes down as props from the app's state
 * and view, and the screen's callbacks lead back into the app's actions, which refresh, flag or
 * open items. The objects that make calls are created once per mount, so they outlast every
 * render.
 */
import { useState } from 'react'
import { AgentsScreen } from '../../screens/agents/console/AgentsScreen.tsx'
import type { PanelProps } from '../open-vault/panel-props.ts'
import { openPanel, setUnsaved } from '../open-vault/selection.ts'
import { createKeyFlows } from '../shield/create-key-flows.ts'
import { openShieldGateway } from '../shield/open-shield-gateway.ts'
import { isLocalVault } from '../state.ts'
import { refreshPendingCounts } from '../sync/refresh-pending-counts.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { personalVault } from '../vaults/personal-vault.ts'
import { agentCalls } from './agent-calls.ts'
import { flagItemsTouchedByAgents } from './flag-items-touched-by-agents.ts'

export function AgentsPanel({ app, state, view }: PanelProps) {
  // The initializer runs on the first render only. Called directly, `agentCalls` would make a new
  // object on each render.
  const [calls] = useState(() => agentCalls(app))
  const [gateway] = useState(() => openShieldGateway(app))
  // The key flows share the gateway that the screen also gets, so both work through one object.
  const [keyFlows] = useState(() => createKeyFlows(app, gateway))
  return (
    <AgentsScreen
      logins={{
        calls,
        accountsMode: state.mode === 'accounts',
        isLocal: isLocalVault(state),
        items: view.userItems,
        deletedItemIds: state.open.deletedItemIds,
        personalVault: personalVault(app),
        waitingQuestions: state.open.waitingQuestions,
        requestDrafts: app.requestDrafts,
        onChanged: () => void refreshPendingCounts(app),
        // The screen gets the items that this refresh has decrypted, as `view.userItems` still
        // holds those of the last render.
        onRefreshItems: async () => (await refreshVault(app)).decrypted,
        onFlagForRotation: (touched) => flagItemsTouchedByAgents(app, touched),
        onOpenItem: (itemId) => openPanel(app, itemId),
      }}
      shield={{
        gateway,
        items: view.userItems,
        keyFlows,
      }}
      onUnsavedChange={(isUnsaved) => setUnsaved(app, isUnsaved)}
    />
  )
}
