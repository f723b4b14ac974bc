import type { ReactNode } from 'react'
import { AgentLogo } from '../identities/AgentLogo.tsx'
import { agentName } from '../identities/agent-names.ts'

interface AskProps {
  agentId: string
  /** The label of the agent's install. An AI app chooses it itself. */
  install?: string | null
  /** For example "wants to use". */
  wants: string
  /** The picture of what it wants. */
  tile: ReactNode
  /** What it wants. */
  children: ReactNode
}

/** Who wants what. */
export function Ask({ agentId, install, wants, tile, children }: AskProps) {
  const name = agentName(agentId)
  return (
    <p className="ask">
      <AgentLogo agentId={agentId} />
      <span>
        <b>{name}</b>{' '}
        <small>
          {name !== agentId && agentId} {install && <q dir="auto">{install}</q>}
        </small>
      </span>{' '}
      <span className="ask-wants">{wants}</span> {tile}
      <span>{children}</span>
    </p>
  )
}
