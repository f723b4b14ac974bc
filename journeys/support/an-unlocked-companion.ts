/*
 * Builds an MCP companion for one agent on top of an owner's open vault. The owner's `api` issues
 * a credential for the agent, and the companion gets both that `api` and a second client that
 * signs its calls with the credential. Filling in a login is left to the caller's `fillIn`.
 */
import { createUnlockedOrvaneTavraMcpCompanion } from '@orvane-tavra/tavra-mcp/companion'
import { OrvaneTavraApi, reduceSyncChanges } from '@orvane-tavra/web-core/api'
import type { anOwner } from './an-owner.ts'
import type { RunningVault } from './running-vault.ts'

/** What the companion holds beside the open vault, for one agent. */
export async function anUnlockedCompanion(
  vault: RunningVault,
  owner: Awaited<ReturnType<typeof anOwner>>,
  agentId: string,
  fillIn: (login: { username: string; password: string }, origin: string) => Promise<void>,
) {
  const { accountId, api, session } = owner
  const issued = await api.issueAgentCredential({ agentId, label: 'This computer', channel: 'extension' })
  // Synced once, so the companion sees the vault as it was here. Items that the owner saves later
  // are missing from `getRemote`.
  const { changes } = await api.sync()
  return createUnlockedOrvaneTavraMcpCompanion({
    api,
    agentApi: new OrvaneTavraApi({ baseUrl: vault.origin, token: issued.credential, userId: accountId }),
    getSession: () => session,
    getRemote: () => reduceSyncChanges({}, changes),
    getConnectionContext: () => ({
      actorId: agentId,
      initiatingUserId: accountId,
      agentId,
      scope: { type: 'account', id: accountId },
      effectiveCapabilities: ['vault.use'],
    }),
    recheckAuthority: () => ({ allowed: true }),
    injectLogin: ({ material, destination }) => fillIn(material, destination.value),
  })
}
