import { createContext, useContext } from 'react'
import { agentName } from './agent-names.ts'

/** What the owner has called their build servers, by the ids under which these act. */
export const MachineNames = createContext<ReadonlyMap<string, string>>(new Map())

export function useAgentName(): (agentId: string) => string {
  const machines = useContext(MachineNames)
  return (agentId) => machines.get(agentId) ?? agentName(agentId)
}

/** What an agent is called, and below it the id under which it acts. */
export function AgentName({ agentId }: { agentId: string }) {
  const name = useAgentName()(agentId)
  return (
    <span className="agent-name">
      <b>{name}</b> {name !== agentId && <small>{agentId}</small>}
    </span>
  )
}
