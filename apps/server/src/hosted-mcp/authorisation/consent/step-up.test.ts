/*
 * Checks when a client may ask for consent again with a scope that names a waiting approval, and
 * so get tokens for the connection it has. Each case builds its own connected client with a grant,
 * an approval and an operation, changes at most a thing or two, and then asks for a code. The
 * server, its account and its clock are shared by all cases, so records get fresh ids, connections
 * are counted before and after, and time only moves forward.
 */
import { randomUUID } from 'node:crypto'
import type { VaultApproval } from '@orvane-tavra/agent-broker'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { aGrant, anApproval } from '../../../agents/test/records.ts'
import { query } from '../../../database/query.ts'
import { aConnectingClient } from '../../test/connecting-client.ts'
import { type HostedServer, startHostedServer } from '../../test/hosted-server.ts'

const agentId = 'claude-orvane-tavra'
const UNAVAILABLE = 'invalid_scope: The approval scope is unavailable'

let server: HostedServer
beforeAll(async () => {
  server = await startHostedServer()
})
afterAll(() => server.stop())

/** A connected client whose use waits for the owner's approval. */
async function aWaitingClient() {
  const { store, accountId, clock } = server
  const { agentCredentials } = server.accounts.service
  const client = await aConnectingClient(server)
  const tokens = await client.connect()
  // The client has connected once, so whichever of its token rows comes back names the same
  // connection.
  const findConnection = 'SELECT credential_id FROM remote_mcp_tokens WHERE client_id = ?'
  const { credential_id: credentialId } = query<{ credential_id: string }>(store.db, findConnection).get(
    client.clientId,
  )!
  const { record: grant } = store.putAgentGrant(
    accountId,
    aGrant({ id: randomUUID(), ownerUserId: accountId, agentId }),
  )
  // The step-up compares the install that the grant is bound to with the agentUid of the
  // connection. Without this binding every request would be refused, and the cases below would
  // prove nothing.
  agentCredentials.bindGrant(accountId, grant.id, agentCredentials.find(credentialId)!.agentUid)
  const asked: VaultApproval = anApproval({ id: randomUUID(), ownerUserId: accountId, agentId, grantId: grant.id })
  const { record: approval } = store.requestAgentApproval(accountId, asked)
  // The operation is written straight into the table. Its run and target are copied from the
  // stored approval, because the step-up checks that the approval is for this very use. The time
  // comes from the server's clock, which also measures how old an operation may be.
  query(
    store.db,
    `INSERT INTO remote_mcp_operations (operation_id, account_id, credential_id, grant_id, target_id, run_id, approval_id,
       created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(randomUUID(), accountId, credentialId, grant.id, approval.targetId, approval.runId, approval.id, clock.now())
  return { client, tokens, credentialId, grant, approval, scope: `mcp approval:${approval.id}` }
}

type Waiting = Awaited<ReturnType<typeof aWaitingClient>>

const decide = ({ id }: VaultApproval, decision: 'approve' | 'deny') =>
  server.store.decideAgentApproval(server.accountId, id, decision, 'ada')
const countConnections = () => server.accounts.service.agentCredentials.list({ accountId: server.accountId }).length

it.each([
  ['waits', () => {}],
  ['has just been approved', ({ approval }: Waiting) => decide(approval, 'approve')],
])('a client that asks again for a use that %s gets new tokens for its connection', async (_about, happens) => {
  const waiting = await aWaitingClient()
  happens(waiting)
  const { client, credentialId, scope } = waiting
  const before = countConnections()
  const { status, body } = await client.redeem(await client.askForCode({ scope }))
  // The tokens carry plain mcp, without the approval that was asked for. An unchanged count shows
  // that the code was issued for the existing credential and that no new connection was begun.
  expect([status, body.scope, countConnections()]).toEqual([200, 'mcp', before])
  const ofConnection = 'SELECT count(*) AS count FROM remote_mcp_tokens WHERE credential_id = ?'
  // Connecting stored an access and a refresh token, and redeeming the second code stored two more
  // for the same credential: 2 + 2 = 4.
  expect(query(server.store.db, ofConnection).get(credentialId)).toMatchObject({ count: 4 })
})

// Each row holds what happens after the use has begun to wait, and what the request then says
// differently. Whichever condition fails, the client reads the same message and can't tell them
// apart.
it.each([
  ['for another app', () => {}, { agent_id: 'cursor-orvane-tavra' }],
  ['once the owner has denied the use', ({ approval }: Waiting) => decide(approval, 'deny'), {}],
  [
    'for an approval that is for another use',
    ({ approval }: Waiting) =>
      query(server.store.db, "UPDATE remote_mcp_operations SET run_id = 'other' WHERE approval_id = ?").run(
        approval.id,
      ),
    {},
  ],
  [
    'once the grant is another install’s',
    ({ grant }: Waiting) =>
      query(server.store.db, 'DELETE FROM v1_agent_grant_bindings WHERE grant_id = ?').run(grant.id),
    {},
  ],
  [
    'once the grant has changed',
    ({ grant }: Waiting) => server.store.putAgentGrant(server.accountId, { ...grant, revision: 2, maxUses: 1 }, 1),
    {},
  ],
  ['once the grant is revoked', ({ grant }: Waiting) => server.store.revokeAgentGrant(server.accountId, grant.id), {}],
  [
    'once its connection is revoked',
    ({ credentialId }: Waiting) =>
      server.accounts.service.agentCredentials.revokeSelf({ userId: server.accountId, credentialId }),
    {},
  ],
  [
    'after a stolen token has ended its connection',
    async ({ client, tokens }: Waiting) => {
      // The first refresh replaces the token. The same old token comes back a minute later, and
      // that second use is what ends the connection.
      await client.refresh(tokens.refresh_token)
      server.clock.advance(60_000)
      await client.refresh(tokens.refresh_token)
    },
    {},
  ],
])('gets none %s', async (_when, happens, change) => {
  const waiting = await aWaitingClient()
  // Some rows return a promise and others don't; awaiting covers both.
  await happens(waiting)
  await expect(waiting.client.askForCode({ scope: waiting.scope, ...change })).rejects.toThrow(UNAVAILABLE)
})

it('another client never gets into the connection, and ten minutes later nobody does', async () => {
  const { client, scope } = await aWaitingClient()
  const other = await aConnectingClient(server)
  // The other client has a live token of its own, so it is refused because that token belongs to
  // another connection.
  await other.connect()
  await expect(other.askForCode({ scope })).rejects.toThrow(UNAVAILABLE)
  // Access tokens last 900 seconds, so the client's own token is still valid after these 600. What
  // has run out is the time in which the operation can be found.
  server.clock.advance(10 * 60_000)
  await expect(client.askForCode({ scope })).rejects.toThrow(UNAVAILABLE)
})
