/*
 * Lets a test revoke a credential in the middle of a request, by sending the body in two pieces
 * with the revocation between them.
 */
import { expect } from 'vitest'
import type { Agent, startAgentServer } from './agent-server.ts'

type AgentServer = Awaited<ReturnType<typeof startAgentServer>>

/** Sends a request of which the end only arrives once the agent's credential is revoked. */
export async function sendWhileRevoked(server: AgentServer, agent: Agent, path: string, body: object) {
  const text = JSON.stringify(body)
  const credential = () => server.agentCredentials.list(server).find(({ agentId }) => agentId === agent.agentId)

  async function* slowly() {
    yield text.slice(0, 10)
    // Revoking waits for a recorded use of the credential, so that it falls after the request was
    // let in.
    await expect.poll(() => credential()?.lastUsedAt).not.toBeNull()
    agent.revoke()
    yield text.slice(10)
  }
  // Node's fetch refuses a streamed body without `duplex: 'half'`.
  const request = { method: 'POST', headers: { authorization: `Bearer ${agent.credential}` }, duplex: 'half' }
  return fetch(server.url + path, { ...request, body: slowly() } as unknown as RequestInit)
}
