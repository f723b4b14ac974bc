import { useEffect, useState } from 'react'
import { useStore } from '../../lib/use-store.ts'
import { ApprovalsPage } from '../../screens/agents/questions/ApprovalsPage.tsx'
import type { App } from '../app.ts'
import { vaultView } from '../open-vault/vault-view.ts'
import { refreshPendingCounts } from '../sync/refresh-pending-counts.ts'
import { agentCalls } from './agent-calls.ts'

interface ApprovalsPlaceProps {
  app: App
  /** The request that the address names. */
  requestId: string | null
}

/** The page for a phone that was unlocked to answer an agent. */
export function ApprovalsPlace({ app, requestId }: ApprovalsPlaceProps) {
  const { open, mode } = useStore(app.state)
  const [calls] = useState(() => agentCalls(app))
  const { userItems } = vaultView(open)
  // The vault that the person goes on to counts what waits. After a lock there is none.
  useEffect(() => () => void (app.unlocked && refreshPendingCounts(app)), [app])
  return (
    <ApprovalsPage
      calls={calls}
      items={userItems}
      drafts={app.requestDrafts}
      requestId={requestId}
      accountsMode={mode === 'accounts'}
    />
  )
}
