/**
 * Connections of AI clients. Each stands on one agent credential, whose secret nobody gets: the client shows tokens that
 * come of the owner's consent, and they work only as long as the credential does.
 */
import type { AgentCredentials, AgentIdentity } from '../../../agents/access/credentials/agent-credentials.ts'
import type { AccountSession } from '../../../http/callers.ts'
import { shownName } from '../../clients/client-name.ts'
import { REMOTE_AGENT_IDS } from '../consent/remote-agents.ts'

export const CONNECTION_DAYS = 30
const LABEL_ENDING = ' remote connection'
const MAX_LABEL_LENGTH = 80

export function createConnections(credentials: AgentCredentials) {
  /** Returns the id of the new connection's credential. The owner must have signed in just now. */
  function begin(session: AccountSession, agentId: string, clientName: string): string {
    const name = shownName(clientName, MAX_LABEL_LENGTH - LABEL_ENDING.length) || 'MCP client'
    const asked = { agentId, label: name + LABEL_ENDING, channel: 'mcp', expiresInDays: CONNECTION_DAYS }
    return credentials.issue(session, asked).record.credentialId
  }

  /** Returns the agent of a connection, or null when the connection has ended. */
  function find(accountId: string, credentialId: string): AgentIdentity | null {
    const agent = credentials.find(credentialId)
    return agent?.accountId === accountId && REMOTE_AGENT_IDS.has(agent.agentId) ? agent : null
  }

  return { begin, find }
}

export type Connections = ReturnType<typeof createConnections>
