import type { AgentAccessRow, AgentGrantView } from '@orvane-tavra/web-core/records'
import { useEffect, useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'

interface ReadAccess {
  agentUid: string
  /** Null when it couldn't be read. */
  rows: AgentAccessRow[] | null
}

/**
 * What the server says that an install may do, as far as it is known. It is read again whenever the account's grants are,
 * and when one of them has ended.
 */
export function useInstallAccess(
  calls: AgentCalls,
  agentUid: string | undefined,
  connectionUnknown: boolean,
  grants: readonly AgentGrantView[],
  activeCount: number,
) {
  const [read, setRead] = useState<ReadAccess | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new passport changes the grants too
  useEffect(() => {
    if (!agentUid) return
    let isOvertaken = false
    const finish = (rows: AgentAccessRow[] | null) => {
      if (!isOvertaken) setRead({ agentUid, rows })
    }
    calls.listAgentPassportAccess(agentUid).then(finish, () => finish(null))
    return () => {
      isOvertaken = true
    }
  }, [calls, agentUid, grants, activeCount])

  // What was read for another install says nothing about this one.
  const rows = read?.agentUid === agentUid ? read?.rows : undefined
  return { access: rows ?? null, hasFailed: agentUid ? rows === null : connectionUnknown }
}
