import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { useEffect, useState } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { plainText } from '../../../lib/plain-text.ts'

const NONE: ReadonlyMap<string, string> = new Map()

/** The names of the owner's build servers, by their ids. They are read once one of them is in the log. */
export function useMachineNames(
  calls: Pick<AgentCalls, 'listMachines'>,
  events: readonly VaultAuditEvent[],
): ReadonlyMap<string, string> {
  const [names, setNames] = useState(NONE)
  const unnamed = events.find(({ channel, agentId }) => channel === 'machine' && !names.has(agentId))?.agentId
  useEffect(() => {
    if (!unnamed) return
    const show = (machines: Awaited<ReturnType<AgentCalls['listMachines']>>) =>
      setNames(new Map(machines.map(({ machineUid, label }) => [machineUid, plainText(label)])))
    // Without names, their ids are shown.
    calls.listMachines().then(show, () => {})
  }, [calls, unnamed])
  return names
}
