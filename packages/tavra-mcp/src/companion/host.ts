import type { OrvaneTavraApi } from '@orvane-tavra/web-core/api'
import { assertFunctions } from '../required-functions.ts'
import type { McpHost } from '../service/mcp-host.ts'

type GivenMembers = Pick<McpHost, 'getProfile' | 'getTrustedContextSeed'> & Required<Pick<McpHost, 'requestAccess'>>

export interface McpHostOptions extends GivenMembers {
  /** The owner's own client. */
  api: OrvaneTavraApi
  /**
   * Reads the grants. An agent's own client gets them as they hold for this agent, which can mean more approvals than the
   * stored grant asks for.
   */
  grantReadApi?: OrvaneTavraApi
  getWebMcpTools?: McpHost['getWebMcpTools'] | null
}

/** An approval that waits longer than these for its use is one that nobody comes back for. */
const NEWEST_APPROVED = 100

/** Connects the tools to the owner's account through the vault server's API. */
export function createOrvaneTavraMcpHost(options: McpHostOptions): McpHost {
  const { api, grantReadApi = api, getProfile, getTrustedContextSeed, requestAccess, getWebMcpTools } = options
  if (!api) throw new TypeError('api is required')
  assertFunctions(options, ['getProfile', 'getTrustedContextSeed', 'requestAccess'])
  // Among the newest records of all agents, an agent's own could be missing. It would take a use for one that never happened.
  const servedAgent = async () => (await getTrustedContextSeed()).agentId
  return {
    getProfile,
    getTrustedContextSeed,
    requestAccess,
    ...(getWebMcpTools && { getWebMcpTools }),
    listGrants: () => grantReadApi.listAgentGrants(),
    getGrant: (grantId) => grantReadApi.getAgentGrant(grantId),
    revokeGrant: (grantId) => api.revokeAgentGrant(grantId),
    listApproved: () => grantReadApi.listAgentApprovals('approved', NEWEST_APPROVED),
    listAudit: async (limit) => api.listAgentAudit(limit, { agent: await servedAgent() }),
    listReceipts: async (limit) => api.listAgentReceipts(limit, await servedAgent()),
  }
}
