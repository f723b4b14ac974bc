import type { AgentCalls } from '../../lib/agent-calls.ts'
import type { AccessCalls } from './earlier-access.ts'

/** The query with which the client sent the owner here. It goes back to the server as it came. */
export type ConsentRequest = Readonly<Record<string, string>>

/** What the server knows of the client that asks. Anybody can register one, under any name. */
export interface AskingClient {
  clientName: string
  /** Where the browser goes afterwards, with its port where it has one. */
  redirectHost: string
  /** The answer stays on this device. */
  loopback: boolean
  /** The apps that a connection can be. */
  agents: readonly { id: string; name: string }[]
  /** What the client's name sounds like. */
  suggestedAgentId: string | null
}

export interface ConsentAnswer {
  /** The address that brings the answer to the client. */
  redirectTo?: unknown
}

/** The calls behind the page. They fail as those of `AgentCalls` do. */
export interface ConsentCalls extends AccessCalls, Pick<AgentCalls, 'getAccountGrantLimits'> {
  describeClient(request: ConsentRequest): Promise<AskingClient>
  approve(request: ConsentRequest, agentId: string): Promise<ConsentAnswer>
  deny(request: ConsentRequest): Promise<ConsentAnswer>
}
