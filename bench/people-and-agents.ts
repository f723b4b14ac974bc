/*
 * Builds the whole scene for measuring what people and agents wait for: a server on a database
 * file, an owner with one sealed login, and clients that may reach it in different ways. The API
 * clients made here send through the replay's `record`, so a caller can take the requests of one
 * action and send them again to the bare server. Setup goes through the same transport, so its
 * exchanges are recorded too and have to be taken out before the first measurement. The steps
 * build on each other: the login exists before the grants that name it, and the request for access
 * before its approval.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { createUnlockedOrvaneTavraMcpCompanion } from '@orvane-tavra/tavra-mcp/companion'
import { createInitialVault, type ItemPayload } from '@orvane-tavra/web-core'
import { OrvaneTavraApi, reduceSyncChanges } from '@orvane-tavra/web-core/api'
import { generateSharingIdentity } from '@orvane-tavra/web-core/sharing'
import { aGrantRequest, aPublicKeyRecord } from '../apps/server/src/agents/machines/test/ada-with-machines.ts'
import { aGrant } from '../apps/server/src/agents/test/records.ts'
import { aConnectingClient } from '../apps/server/src/hosted-mcp/test/connecting-client.ts'
import { startHostedServer } from '../apps/server/src/hosted-mcp/test/hosted-server.ts'
import { CiphertextStore } from '../apps/server/src/store/ciphertext-store.ts'
import { startReplay } from './replay.ts'

export const AI_APP = 'claude-orvane-tavra'
export const AGENT = 'bot'
/**
 * The credential, the connection context and the grant of the local companion all carry this id,
 * and have to agree on it.
 */
const LOCAL_APP = 'claude-desktop-orvane-tavra'
export const LOGIN: ItemPayload = {
  type: 'login',
  title: 'Bank',
  url: 'https://example.com/sign-in',
  username: 'ada@example.org',
  password: 'a long secret',
}

export type PeopleAndAgents = Awaited<ReturnType<typeof startPeopleAndAgents>>

/**
 * A server whose database is a file, and an owner whose vault is open. They have connected an AI app over the network,
 * another one on their own computer, an agent with a credential, and a machine.
 */
export async function startPeopleAndAgents(folder: string) {
  const server = await startHostedServer({}, new CiphertextStore(join(folder, 'vault.sqlite')))
  const replay = await startReplay(join(folder, 'floor.sqlite'))
  const { accountId, accounts, store } = server

  function apiOf(token: string, userId = accountId) {
    // The user's id defaults to the owner's, so agents and machines act within the owner's
    // account. Only Bob passes his own.
    return new OrvaneTavraApi({ baseUrl: server.url, token, userId, fetchImpl: replay.record })
  }
  const owner = apiOf(server.sessionToken)
  const { session, vault, keyBundle } = await createInitialVault('a vault password', accountId, undefined, undefined, {
    adapter: 'js',
  })
  await owner.putKeyBundle(keyBundle)
  await owner.putVault(vault)
  // The session seals the login here, and what is sent to the server is the resulting record.
  const login = await session.createItem(vault.id, randomUUID(), LOGIN)
  await owner.putItem(login)

  const bob = await accounts.signUp('bob@example.org')
  // Only the public half of Bob's identity is kept, which is what the owner needs to share with
  // him. Of the owner's own, the private half is returned as well.
  const { publicRecord: bobsIdentity } = await generateSharingIdentity(bob.accountId)
  await apiOf(bob.sessionToken, bob.accountId).putSharingIdentity(bobsIdentity)
  const { privatePayload: identity, publicRecord } = await generateSharingIdentity(accountId)
  await owner.putSharingIdentity(publicRecord)

  const client = await aConnectingClient(server)
  let tokens = await client.connect()
  const app = apiOf(tokens.access_token)
  async function callTool(name: string, args: object) {
    const message = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }
    // MCP over HTTP asks clients to accept both types, as a server may answer with either.
    const { result } = await post(app, '/mcp', message, { accept: 'application/json, text/event-stream' })
    // A tool can fail inside a successful HTTP answer. Throwing the whole result shows the reason,
    // and keeps a failed call from being measured as a quick one.
    if (!result.structuredContent) throw new Error(JSON.stringify(result))
    return result.structuredContent
  }
  async function renewTokens() {
    const form = { grant_type: 'refresh_token', client_id: client.clientId, refresh_token: tokens.refresh_token }
    const headers = { 'content-type': 'application/x-www-form-urlencoded' }
    // The whole answer replaces `tokens`, so the next renewal sends the refresh token that came
    // with this one.
    tokens = await app.request('/oauth/token', { method: 'POST', body: String(new URLSearchParams(form)), headers })
    // `callTool` holds on to the same `app`, so changing its token here is enough for later calls
    // to use the new one.
    app.token = tokens.access_token
  }

  async function anAgent(agentId: string) {
    const { credential } = await owner.issueAgentCredential({ agentId, label: 'Laptop', channel: 'cli' })
    return apiOf(credential)
  }
  const agent = await anAgent(AGENT)
  // A snapshot, taken once the login is stored. The companion reduces these same changes at each
  // call, so it sees nothing that is put later, such as `localGrant`.
  const { changes } = await owner.sync()
  const companion = createUnlockedOrvaneTavraMcpCompanion({
    api: owner,
    agentApi: await anAgent(LOCAL_APP),
    getSession: () => session,
    getRemote: () => reduceSyncChanges({}, changes),
    getConnectionContext: () => ({
      actorId: LOCAL_APP,
      initiatingUserId: accountId,
      agentId: LOCAL_APP,
      scope: { type: 'account', id: accountId },
      effectiveCapabilities: ['vault.use'],
    }),
    // The check agrees at once and the injection below does nothing, so neither adds time of its
    // own to a call of the companion.
    recheckAuthority: () => ({ allowed: true }),
    injectLogin: async () => {},
  })

  const enrolment = {
    environment: 'build',
    label: 'Build',
    publicKeyRecord: aPublicKeyRecord({ ownerUserId: accountId }),
  }
  const { machineUid, token } = await post(owner, '/api/machines', enrolment)
  // The request is made for this machine's id, so the machine has to be enrolled first.
  const sealed = aGrantRequest(machineUid, { itemId: login.id, vaultId: vault.id, ownerUserId: accountId })
  const machineGrant = { ...sealed, vaultId: vault.id, dailyLimit: 10_000 }
  const path = `/api/machines/${machineUid}/grants/${login.id}`
  await owner.request(path, { method: 'PUT', body: JSON.stringify(machineGrant) })

  /** A grant of the owner for the login. */
  function aGrantFor(agentId: string, over: Partial<AccessGrant> = {}) {
    // `over` is spread last, so a caller can replace any field, even the target or the id.
    const target = { type: 'item', id: login.id } as const
    return aGrant({ id: randomUUID(), ownerUserId: accountId, agentId, target, ...over })
  }

  const asked = { site: 'example.com', purpose: 'Read the invoices', operation: 'use' }
  const { requestId } = await callTool('tavra_request_access', asked)
  // The limit of 1000 uses leaves room for many measured calls under one grant.
  await owner.approveAgentAccessRequest(requestId, aGrantFor(AI_APP, { maxUses: 1000 }))
  const { record: localGrant } = await owner.putAgentGrant(aGrantFor(LOCAL_APP, { maxUses: 1000 }))

  async function stop() {
    // The session is locked first, then the server stops, and the replay that its clients send
    // through goes last.
    session.lock()
    await server.stop()
    await replay.stop()
  }

  return {
    ...{ store, clock: server.clock, replay, stop },
    ...{ owner, session, vault, login, identity, bobsIdentity, aGrantFor },
    ...{ client, callTool, requestId, renewTokens, agent, companion, localGrant, machine: apiOf(token) },
  }
}

// biome-ignore lint/suspicious/noExplicitAny: each path has its own answer
export function post(api: OrvaneTavraApi, path: string, body: object, headers = {}): Promise<any> {
  return api.request(path, { method: 'POST', body: JSON.stringify(body), headers })
}
