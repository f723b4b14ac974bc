import { useState } from 'react'
import { AgentsSection } from '../../screens/agents/console/AgentsSection.tsx'
import { flagItemsTouchedByAgents } from '../actions/flag-items-touched-by-agents.ts'
import type { PanelProps } from '../open-vault/panel-props.ts'
import { personalVault } from '../personal-vault.ts'
import { refreshPendingCounts } from '../refresh/refresh-pending-counts.ts'
import { refreshVault } from '../refresh/refresh-vault.ts'
import { openPanel, setUnsaved } from '../selection.ts'
import { agentCalls } from './agent-calls.ts'

export function AgentsPanel({ app, state, view }: PanelProps) {
  const [calls] = useState(() => agentCalls(app))
  return (
    <AgentsSection
      calls={calls}
      accountsMode={state.mode === 'accounts'}
      items={view.userItems}
      deletedItemIds={state.open.deletedItemIds}
      personalVault={personalVault(app)}
      requestDrafts={app.requestDrafts}
      onChanged={() => void refreshPendingCounts(app)}
      onRefreshItems={async () => (await refreshVault(app)).decrypted}
      onFlagForRotation={(touched) => flagItemsTouchedByAgents(app, touched)}
      onOpenItem={(itemId) => openPanel(app, itemId)}
      onUnsavedChange={(isUnsaved) => setUnsaved(app, isUnsaved)}
    />
  )
}
