import { randomUUID } from 'node:crypto'
import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import { aClock } from '../../../test/clock.ts'
import { startTestServer } from '../../../test/test-server.ts'
import { anAccountService } from '../../accounts/test/an-account-service.ts'
import type { AccountsAuth } from '../../api/auth-config.ts'
import type { ServerOptions } from '../../server.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { anItem, aVault } from '../../store/test/records.ts'
import { aGrant, anApproval } from './records.ts'

export interface Agent {
  agentId: string
  agentUid: string
  credential: string
  grantId: string
  revoke: () => void
}

/** The whole server with an owner who has the login "login-1", and with as many agents as a test needs. */
export async function startAgentServer(
  settings: Partial<AccountsAuth> = {},
  {
    store: given,
    ...options
  }: Pick<ServerOptions, 'receiptSigner' | 'cloudTickets'> & { store?: CiphertextStore } = {},
) {
  const clock = aClock()
  const store = given ?? new CiphertextStore(undefined, clock.now)
  const accounts = anAccountService({ store, now: clock.now })
  const { agentCredentials } = accounts.service
  const auth = { mode: 'accounts', accounts: accounts.service, ...settings } as const
  const server = await startTestServer({ store, auth, ...options })
  const { accountId, sessionToken } = await accounts.signUp('ada@example.org')
  store.putVault(accountId, 'home', aVault({ id: 'home', userId: accountId }))
  store.putItem(accountId, 'login-1', anItem({ id: 'login-1', vaultId: 'home', userId: accountId }))

  /** A new install with a grant for the login. Without a name it gets one that no other agent has. */
  function anAgent(agentId: string = randomUUID(), over: Partial<AccessGrant> = {}): Agent {
    const asked = { agentId, label: 'Laptop', channel: 'cli' }
    const { credential, record } = agentCredentials.issue({ accountId, fresh: true }, asked)
    const grant = aGrant({ id: randomUUID(), ownerUserId: accountId, agentId, ...over })
    store.putAgentGrant(accountId, grant)
    const revoke = () => agentCredentials.revoke({ accountId, fresh: true }, record.credentialId)
    return { agentId, agentUid: record.agentUid, credential, grantId: grant.id, revoke }
  }

  /** What the agent sends to ask for a use of its grant. */
  function aRequestOf({ agentId, grantId }: Agent, over: Partial<VaultApproval> = {}) {
    return anApproval({ id: randomUUID(), ownerUserId: accountId, agentId, grantId, ...over })
  }

  async function send(bearer: string, method: string, path: string, body?: unknown) {
    const answer = await server.send(method, path, { as: null, headers: { authorization: `Bearer ${bearer}` }, body })
    return { status: answer.status, body: answer.body }
  }

  /** Returns a session of the owner that is too old to change what protects the account, and one that is fresh. */
  function anOldAndAFreshSession() {
    clock.advance(60 * 60_000)
    return { old: sessionToken, fresh: signIn() }
  }

  /** Returns a new session of the owner. */
  function signIn(): string {
    const issued = accounts.signIn('ada@example.org')
    if (!('sessionToken' in issued)) throw new Error('the owner has no second step')
    return issued.sessionToken
  }

  async function stop() {
    accounts.service.close()
    await server.stop()
  }

  return {
    url: server.url,
    store,
    agentCredentials,
    accountId,
    sessionToken,
    now: clock.now,
    advance: clock.advance,
    anOldAndAFreshSession,
    signIn,
    signUp: accounts.signUp,
    anAgent,
    aRequestOf,
    send,
    stop,
  }
}
