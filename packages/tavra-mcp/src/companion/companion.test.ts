/** An AI client, the companion around an unlocked vault, and the whole vault server behind it. */
import { type CredentialUse, createGrant } from '@orvane-tavra/agent-broker'
import { OrvaneTavraApi, reduceSyncChanges, type SyncState } from '@orvane-tavra/web-core/api'
import type { VaultSession } from '@orvane-tavra/web-core/vault'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startAgentServer } from '../../../../apps/server/src/agents/test/agent-server.ts'
import { anItem, aVault } from '../../../web-core/test/a-vault.ts'
import { connect } from '../test/clients.ts'
import type { UseCredentialResult } from '../tools/tool-results.ts'
import { createOrvaneTavraMcpHandler } from '../transports/http-handlers.ts'
import { type CompanionOptions, type ConnectionContext, createUnlockedOrvaneTavraMcpCompanion } from './companion.ts'
import { createOrvaneTavraMcpHost, type McpHostOptions } from './host.ts'

const SITE = 'https://bank.example'

let server: Awaited<ReturnType<typeof startAgentServer>>
/**
 * Acts with the owner's session: it stores the vault, issues credentials and grants, and decides
 * approvals.
 */
let owner: OrvaneTavraApi
let unlocked: VaultSession
let remote: SyncState
let loginId: string

/** Null while the vault is locked. */
let session: VaultSession | null
/**
 * Takes the place of the code that fills in the login page. Its calls show which secrets reached
 * it, and its status comes back in the tool's output.
 */
const fillIn = vi.fn((_use: CredentialUse): unknown => ({ status: 'filled' }))

// One server, account and login serve all the tests. The sync state is read once, after the vault
// and the item are stored, so that it contains the login.
beforeAll(async () => {
  server = await startAgentServer()
  owner = new OrvaneTavraApi({ baseUrl: server.url, token: server.sessionToken, userId: server.accountId })
  const home = await aVault({ userId: server.accountId })
  const { record } = await anItem(home, { url: `${SITE}/login` })
  await owner.putVault(home.vault)
  await owner.putItem(record)
  remote = reduceSyncChanges({}, (await owner.sync()).changes)
  unlocked = home.session
  loginId = record.id
})
// Tests lock the vault by setting this to null, so each one starts unlocked. Clearing the mock
// forgets its calls but keeps what it returns.
beforeEach(() => {
  session = unlocked
  fillIn.mockClear()
})
afterAll(() => server.stop())

/** A new agent with a grant for the login, its companion, and an AI client that talks to it. */
async function anAgent(over: Partial<CompanionOptions> = {}) {
  // A fresh name for each agent keeps the grants and records of one test out of the lists that
  // another one reads.
  const agentId = `reader-${crypto.randomUUID()}`
  const { credential } = await owner.issueAgentCredential({ agentId, label: 'Laptop', channel: 'mcp' })
  const target = { type: 'item', id: loginId } as const
  const asked = { id: crypto.randomUUID(), ownerUserId: owner.userId, agentId, target, maxUses: 3 }
  const grant = createGrant({ ...asked, operations: ['USE'], purpose: 'Read the invoices' })
  await owner.putAgentGrant({ ...grant, unmetered: true })

  const agentApi = new OrvaneTavraApi({ baseUrl: server.url, token: credential, userId: owner.userId })
  const companion = createUnlockedOrvaneTavraMcpCompanion({
    api: owner,
    agentApi,
    // Read at each call, so a test can lock or unlock the vault after the companion has been
    // built.
    getSession: () => session,
    getRemote: () => remote,
    getConnectionContext: () => ({
      actorId: 'ai-app',
      initiatingUserId: owner.userId,
      agentId,
      scope: { type: 'device', id: 'laptop' },
      effectiveCapabilities: ['vault.use'],
    }),
    // This revision turns up again in the receipt of a use, which ties the receipt to the check
    // that allowed it.
    recheckAuthority: () => ({ allowed: true, revision: 'tab-7' }),
    injectLogin: fillIn,
    ...over,
  })
  const client = await connect(createOrvaneTavraMcpHandler({ service: companion.service }), 'legacy')

  /** Returns what the tool answers, or the text with which it fails. */
  async function call(name: string, input: Record<string, unknown> = {}): Promise<unknown> {
    // A success has structured content. A failure has only text, which the helper failure()
    // matches in part.
    const { structuredContent, content } = await client.callTool({ name, arguments: input })
    return structuredContent ?? content
  }
  // With a grant and an item it asks for a use anew; with an operation handle it resumes the one
  // already asked for.
  const use = (input: object = { grantId: grant.id, itemId: loginId }) => call('tavra_use_credential', { ...input })

  /** Starts a use, which the owner then approves. Returns what the agent resumes it with. */
  async function anApprovedUse(): Promise<{ operationHandle: string }> {
    // The approval's id goes to the owner, and only the handle is kept, as the agent resumes with
    // nothing else.
    const { operationHandle, approval } = (await use()) as { operationHandle: string; approval: { id: string } }
    await owner.decideAgentApproval(approval.id, 'approve')
    return { operationHandle }
  }
  return { agentApi, companion, grantId: grant.id, call, use, anApprovedUse }
}

const failure = (text: string) => [{ type: 'text', text: expect.stringContaining(text) }]

it.each([
  ["the agent's own credential", {}],
  ["the owner's session", { agentApi: null }],
])(
  'with %s, an agent uses a login that the owner approves, sees what it did, and gives its access up',
  async (_with, over) => {
    // The null for agentApi replaces the agent's own client, so both ways of reaching the server
    // must give the same answers.
    const { grantId, call, use } = await anAgent(over)
    expect(await call('tavra_profile')).toEqual({ id: owner.userId })
    expect(await call('tavra_list_access')).toMatchObject({ grants: [{ id: grantId, approvalMode: 'per_use' }] })

    const waiting = await use()
    expect(waiting).toMatchObject({ status: 'awaiting_approval', approval: { grantId, status: 'pending' } })
    const { operationHandle, approval } = waiting as { operationHandle: string; approval: { id: string } }
    // Resuming before the owner has decided gives the same handle and the same approval, and
    // nothing is filled in.
    expect(await use({ operationHandle })).toEqual(waiting)
    expect(fillIn).not.toHaveBeenCalled()

    await owner.decideAgentApproval(approval.id, 'approve')
    const used = await use({ operationHandle })
    expect(used).toMatchObject({
      status: 'succeeded',
      output: { used: true, kind: 'login', origin: SITE, status: 'filled' },
      receipt: { grantId, approvalId: approval.id, useOrdinal: 1, authorityRevision: 'tab-7' },
    })
    const filled = {
      destination: { type: 'origin', value: SITE },
      material: { username: 'ada', password: 'a long secret' },
    }
    // Exactly one call with one argument fits here. The password has to arrive at this point, and
    // the check on the serialized answers below makes sure that the agent doesn't see it.
    expect(fillIn.mock.calls).toMatchObject([[filled]])

    const activity = await call('tavra_recent_activity')
    expect(activity).toMatchObject({ executionReceipts: [{ grantId, status: 'succeeded' }] })
    expect(JSON.stringify([used, activity])).not.toContain('a long secret')

    expect(await call('tavra_revoke_access', { grantId })).toMatchObject({ grant: { id: grantId, status: 'revoked' } })
    expect(await call('tavra_list_access')).toEqual({ grants: [] })
    // A use asked for after the revocation fails, even though only one of the grant's three uses
    // was spent.
    expect(await use()).toEqual(failure('DENIED'))
  },
)

it.each([
  ["the agent's own credential", {}],
  ["the owner's session", { agentApi: null }],
])('with %s, an agent that was too fast goes on with the same use once its owner lets it', async (_with, over) => {
  const limits = { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 1 }
  // One use a minute, so that the second one in this test comes too soon.
  server.store.accountGrantCaps.setLimits(owner.userId, limits)
  const { use, anApprovedUse } = await anAgent(over)
  expect(await use(await anApprovedUse())).toMatchObject({ status: 'succeeded' })

  const handle = await anApprovedUse()
  const paused = await use(handle)
  // The handle stays the same, but the use waits again, for a new approval, although the owner had
  // already approved it once.
  expect(paused).toMatchObject({ ...handle, status: 'awaiting_approval', approval: { status: 'pending' } })
  // Asking again while that approval is pending changes nothing.
  expect(await use(handle)).toEqual(paused)
  await owner.decideAgentApproval((paused as { approval: { id: string } }).approval.id, 'approve')
  // The ordinal is 2: the attempt that was held back didn't count as a use.
  expect(await use(handle)).toMatchObject({ status: 'succeeded', receipt: { useOrdinal: 2 } })
  // The limit belongs to the account, which all tests share. Left at one use a minute, it would
  // hold back later ones.
  server.store.accountGrantCaps.setLimits(owner.userId, { ...limits, agentUsesPerMinute: 30 })
})

it.each([
  ["the agent's own credential", {}],
  ["the owner's session", { agentApi: null }],
])(
  'with %s, an agent that remembers nothing between its tries still gets each use that its owner approves',
  async (_with, over) => {
    const limits = { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 1 }
    server.store.accountGrantCaps.setLimits(owner.userId, limits)
    // The companion takes its time from the server, so both judge the age of an approval by the
    // same clock.
    const { use } = await anAgent({ ...over, clock: () => new Date(server.now()) })
    const outcomes: string[] = []
    // No handle is passed, so each try must find by itself what the owner approved for an earlier
    // one. The approval is given right after each wait, which lets the next try go one step
    // further.
    for (let tries = 0; tries < 5; tries++) {
      const answer = (await use()) as UseCredentialResult
      outcomes.push(answer.status)
      if (answer.status === 'awaiting_approval') await owner.decideAgentApproval(answer.approval.id, 'approve')
    }
    // The second use needs two answers: one for itself, and one because the agent was too fast.
    const [waits, isUsed] = ['awaiting_approval', 'succeeded']
    expect(outcomes).toEqual([waits, isUsed, waits, waits, isUsed])
    server.store.accountGrantCaps.setLimits(owner.userId, { ...limits, agentUsesPerMinute: 30 })
  },
)

it('an approval counts for a new try only as long as the owner can remember what it was for', async () => {
  let isLate = false
  // The clock looks at isLate on each reading, so the test can move the companion ten minutes
  // ahead and back while the server's time stays as it is.
  const { use, anApprovedUse } = await anAgent({ clock: () => new Date(server.now() + (isLate ? 10 * 60_000 : 0)) })
  await anApprovedUse()
  isLate = true
  // At ten minutes the earlier approval is no longer taken up, and the owner is asked again.
  expect(await use()).toMatchObject({ status: 'awaiting_approval' })
  isLate = false
  // Back at the normal time the approval counts once more, so it was its age that ruled it out,
  // not the try in between.
  expect(await use()).toMatchObject({ status: 'succeeded' })
})

it('nothing is answered while the vault is locked, and an approved use goes on after the next unlock', async () => {
  const { companion, call, use, anApprovedUse } = await anAgent()
  const handle = await anApprovedUse()
  session = null
  expect(companion.isUnlocked()).toBe(false)
  expect(await call('tavra_profile')).toEqual(failure('VAULT_LOCKED: Orvane Tavra is locked'))
  // The refused try must not use up the handle, since the same one succeeds after the unlock.
  expect(await use(handle)).toEqual(failure('VAULT_LOCKED'))
  expect(fillIn).not.toHaveBeenCalled()

  session = unlocked
  expect(await use(handle)).toMatchObject({ status: 'succeeded' })
})

it('a lock after the last check fills nothing in, and the use is reported as failed', async () => {
  const { call, use, anApprovedUse } = await anAgent({
    recheckAuthority({ stage }) {
      // Locks the vault during the last check and still allows the use. The lock thus falls
      // between the permission and the filling in, where the login must be read from the session.
      if (stage === 'pre_execution') session = null
      return { allowed: true }
    },
  })
  expect(await use(await anApprovedUse())).toEqual(failure('EXECUTION_FAILED'))
  expect(fillIn).not.toHaveBeenCalled()
  // The activity can't be read while the vault is locked, so it is opened again before the receipt
  // is looked at.
  session = unlocked
  expect(await call('tavra_recent_activity')).toMatchObject({ executionReceipts: [{ status: 'failed' }] })
})

it('a login that was filled in is never told as failed, even when the report is lost', async () => {
  const { agentApi, use, anApprovedUse } = await anAgent()
  const handle = await anApprovedUse()
  // The original is taken out first, so that the replacement can pass other requests on without
  // calling itself.
  const { fetch } = agentApi
  agentApi.fetch = async (url, init) => {
    // Loses only the report on the outcome. Everything before it, the filling in included, goes on
    // as usual.
    if (url.endsWith('/result')) throw new TypeError('fetch failed')
    return fetch(url, init)
  }
  // The login has been filled in, so calling this a failure would invite the agent to try again.
  // It is told that the result is unknown.
  expect(await use(handle)).toEqual(failure('USE_RESULT_UNKNOWN: Orvane Tavra lost the credential-use result.'))
  expect(fillIn).toHaveBeenCalledOnce()
  // The handle is spent, so resuming with it can't fill the login in a second time.
  expect(await use(handle)).toEqual(failure('HANDLE_UNAVAILABLE'))
})

it('an agent finds its last use, however much other agents have done since', async () => {
  const [agent, busy] = [await anAgent(), await anAgent()]
  await agent.use(await agent.anApprovedUse())
  // The other agent's use comes last, so it holds the newest record of the account. With a limit
  // of 1, the agent finds its own only if records are chosen by agent before they are counted.
  await busy.use(await busy.anApprovedUse())
  const outcome = { grantId: agent.grantId, status: 'succeeded' }
  expect(await agent.call('tavra_recent_activity', { limit: 1 })).toMatchObject({
    ...{ auditEvents: [outcome], executionReceipts: [outcome] },
  })
})

it("a connection of another account gets neither records nor the owner's logins", async () => {
  const { call, use } = await anAgent({
    // The companion's clients belong to the owner, while the connection names another user. Both
    // reading and using must fail on that mismatch.
    getConnectionContext: () => ({
      actorId: 'ai-app',
      initiatingUserId: 'bob',
      agentId: 'reader',
      scope: { type: 'device', id: 'laptop' },
      effectiveCapabilities: ['vault.use'],
    }),
  })
  expect(await call('tavra_list_access')).toEqual(failure('AUTH_CONTEXT_INVALID'))
  expect(await use()).toEqual(failure('AUTH_CONTEXT_INVALID'))
})

it('a connection without a scope is told that it has none', async () => {
  const { call } = await anAgent({
    // The cast lets a context without its scope past the type check, as a program around the
    // companion might supply it.
    getConnectionContext: () =>
      ({ actorId: 'ai-app', initiatingUserId: owner.userId, agentId: 'reader' }) as ConnectionContext,
  })
  expect(await call('tavra_profile')).toEqual(failure('AUTH_REQUIRED: Orvane Tavra scope is unavailable'))
})

it('a connection that nobody can name gets nothing', async () => {
  const { call } = await anAgent({ getConnectionContext: () => null as never })
  const refusal = 'AUTH_REQUIRED: Orvane Tavra trusted connection context is unavailable'
  expect(await call('tavra_profile')).toEqual(failure(refusal))
})

it('the tools of the open page are there where the extension can list them', async () => {
  const getWebMcpTools = vi.fn(() => ({ available: false }))
  const [without, withTools] = [await anAgent(), await anAgent({ getWebMcpTools })]
  // Without the option the host lacks the method altogether, so its presence tells whether the
  // page's tools can be listed.
  expect(without.companion.host).not.toHaveProperty('getWebMcpTools')
  expect(await withTools.companion.service.listWebMcpTools()).toEqual({ available: false })
})

it('a companion without a client of the owner is not built', () => {
  expect(() => createUnlockedOrvaneTavraMcpCompanion({} as CompanionOptions)).toThrow('api is required')
  expect(() => createOrvaneTavraMcpHost({} as McpHostOptions)).toThrow('api is required')
})

it('no item is opened while the vault is locked', async () => {
  const { companion } = await anAgent()
  session = null
  // Calls the resolver directly, past the service and its own answer to a locked vault. The lock
  // has to hold here too.
  const opened = companion.secretResolver.resolve({ type: 'item', id: loginId }, {} as never)
  await expect(opened).rejects.toMatchObject({ code: 'VAULT_LOCKED', message: 'Orvane Tavra is locked' })
})

it('access requests are refused where nothing passes them on to the owner', async () => {
  // The options in anAgent() contain nothing that handles access requests, so a well-formed one is
  // still refused.
  const { call } = await anAgent()
  const request = { site: SITE, purpose: 'Pay the rent', operation: 'use' }
  expect(await call('tavra_request_access', request)).toEqual(failure('REQUEST_ACCESS_UNAVAILABLE'))
})
