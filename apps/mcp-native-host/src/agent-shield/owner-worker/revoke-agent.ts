import { randomUUID } from 'node:crypto'
import {
  assertTavraBridgeParams,
  assertTavraBridgeResponse,
  TAVRA_MCP_BRIDGE_VERSION,
  type TavraBridgeMethod,
  type TavraBridgeRequest,
} from '@orvane-tavra/tavra-mcp/bridge'

const MAX_ROUNDS = 3

/** Revokes every active grant of an agent that is being removed. Fails unless a last look has found none. */
export async function revokeAgent(
  agentId: string,
  channel: { request(message: TavraBridgeRequest): Promise<unknown> },
): Promise<void> {
  async function ask<Method extends TavraBridgeMethod>(method: Method, params?: object) {
    const id = `isolated-revoke-${randomUUID()}`
    const response = await channel.request({
      kind: 'orvane-tavra-mcp-request',
      version: TAVRA_MCP_BRIDGE_VERSION,
      id,
      agentId,
      method,
      params: assertTavraBridgeParams(method, params),
    })
    const answer = assertTavraBridgeResponse(response, id, method)
    if (!answer.ok) throw new Error('revoke refused')
    return answer.result
  }

  // The owner may give the agent more while it loses what it had.
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const { grants } = await ask('listAccess')
    const active = grants.filter(({ status }) => status === 'active')
    if (active.length === 0) return
    for (const { id } of active) await ask('revokeAccess', { grantId: id })
  }
  throw new Error('grants remain')
}
