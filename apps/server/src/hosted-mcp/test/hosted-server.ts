import { startTestServer } from '../../../test/test-server.ts'
import { anAccountService } from '../../accounts/test/an-account-service.ts'
import { aSigner } from '../../agents/evidence/receipts/test/sample-receipts.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { anItem, aVault } from '../../store/test/records.ts'
import type { RemoteMcpOptions } from '../remote-mcp.ts'

export const PUBLIC_ORIGIN = 'https://vault.example'
export const REDIRECT = 'http://127.0.0.1:8080/callback'

/**
 * The whole server with the hosted endpoint, an owner who has just signed up and has the login "login-1", and a clock that
 * tests move.
 */
export async function startHostedServer(
  remoteMcpOptions: Partial<RemoteMcpOptions> = {},
  store = new CiphertextStore(),
) {
  const accounts = anAccountService({ store })
  // Client libraries sign with the time of this computer.
  accounts.clock.advance(Date.now() - accounts.clock.now())
  const hosted = { remoteMcp: true, publicOrigin: PUBLIC_ORIGIN, remoteMcpOptions }
  const auth = { mode: 'accounts', accounts: accounts.service, trustProxy: true, ...hosted } as const
  const server = await startTestServer({ store, auth, receiptSigner: aSigner() })
  const { accountId, sessionToken } = await accounts.signUp('ada@example.org')
  store.putVault(accountId, 'home', aVault({ id: 'home', userId: accountId }))
  store.putItem(accountId, 'login-1', anItem({ id: 'login-1', vaultId: 'home', userId: accountId }))

  /** Fetches as a client does, which knows only the public address. */
  function fetchPublic(address: string | URL, init?: RequestInit) {
    return fetch(String(address).replace(PUBLIC_ORIGIN, server.url), init)
  }

  /** Lets the owner decide about a client's request, on the page to which the server sends the browser. */
  async function decide(request: Record<string, unknown>, decision = 'approve', session = sessionToken) {
    const body = { agent_id: 'claude-orvane-tavra', ...request, decision }
    const headers = { authorization: `Bearer ${session}` }
    return server.send('POST', '/oauth/authorize', { as: null, headers, body })
  }

  async function stop() {
    accounts.service.close()
    await server.stop()
  }

  return { ...server, store, clock: accounts.clock, accounts, accountId, sessionToken, fetchPublic, decide, stop }
}

export type HostedServer = Awaited<ReturnType<typeof startHostedServer>>
