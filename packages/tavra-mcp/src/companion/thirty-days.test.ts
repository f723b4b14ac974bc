/**
 * A month of daily work: an AI app on the owner's computer, an agent with a credential of its own and a build server, each
 * with five jobs at once. The agents go too fast every day, and the owner answers at once, late, or on the next day.
 */
import { VaultAgentBroker } from '@orvane-tavra/agent-broker'
import { AgentCredentialGovernanceStore } from '@orvane-tavra/web-core/agents'
import { OrvaneTavraApi, reduceSyncChanges } from '@orvane-tavra/web-core/api'
import { expect, it } from 'vitest'
import { aGrantRequest, aPublicKeyRecord } from '../../../../apps/server/src/agents/machines/test/ada-with-machines.ts'
import { startAgentServer } from '../../../../apps/server/src/agents/test/agent-server.ts'
import { aGrant } from '../../../../apps/server/src/agents/test/records.ts'
import type { UseRow } from '../../../../apps/server/src/agents/uses/use-table.ts'
import { query } from '../../../../apps/server/src/database/query.ts'
import { anItem, aVault } from '../../../web-core/test/a-vault.ts'
import type { UseCredentialInput } from '../tools/tool-inputs.ts'
import { createUnlockedOrvaneTavraMcpCompanion } from './companion.ts'

const DAYS = 30
const JOBS = 5
const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const SITE = 'https://bank.example'
const PURPOSE = 'Read the invoices'

/** Tries to get on, and returns whether the job is done. Fails when the agent is told no. */
type Job = () => Promise<boolean>

type Server = Awaited<ReturnType<typeof startAgentServer>>

/** The owner with an unlocked vault, and a page that shows what it has read last. */
async function anOwner(server: Server) {
  const api = new OrvaneTavraApi({ baseUrl: server.url, token: server.sessionToken, userId: server.accountId })
  const home = await aVault({ userId: server.accountId })
  const { record } = await anItem(home, { url: SITE })
  await api.putVault(home.vault)
  await api.putItem(record)
  // Read after both puts, so the state holds the vault and the login. It is not read again during
  // the month.
  const remote = reduceSyncChanges({}, (await api.sync()).changes)

  const approved = new Set<string>()
  let shown: string[] = []

  /** Opens the page, which the owner reads for a while before they answer. */
  async function look() {
    // Keeps ids only. What is asked for after this call stays out of `shown` until the next look.
    shown = (await api.listAgentApprovals('pending')).map(({ id }) => id)
  }

  /** Approves what the page has shown. The server may have withdrawn some of it meanwhile. */
  async function answer() {
    for (const id of shown) {
      // A refusal becomes an object with only its code, so `'record' in decided` tells the
      // outcomes apart. Only an accepted decision counts as approved, and a code other than the
      // two below fails the test.
      const decided = await api.decideAgentApproval(id, 'approve').catch(({ code }) => ({ code }))
      if ('record' in decided) approved.add(id)
      else expect(['request_expired', 'forbidden']).toContain(decided.code)
    }
    shown = []
  }
  return { api, session: home.session, remote, loginId: record.id, approved, look, answer }
}

type Owner = Awaited<ReturnType<typeof anOwner>>

/** A new agent with two grants. Under the first, the owner has to approve every use. */
async function anAgent(server: Server, { api, loginId }: Owner, agentId: string) {
  const { credential } = await api.issueAgentCredential({ agentId, label: 'Laptop', channel: 'mcp' })
  const agentApi = new OrvaneTavraApi({ baseUrl: server.url, token: credential, userId: api.userId })
  // The most that one grant serves here is 3 uses a day for 30 days, 90 in all, so `maxUses` never
  // runs out.
  const about = { ownerUserId: api.userId, agentId, target: { type: 'item', id: loginId }, maxUses: 1000 } as const
  const grants = (['per_use', 'none'] as const).map((approvalMode) => {
    const id = `${agentId}-${approvalMode}`
    return server.store.putAgentGrant(api.userId, aGrant({ ...about, id, approvalMode })).record.id
  })
  // Even jobs take the `per_use` grant, odd ones the `none` grant: jobs 0, 2 and 4 need the owner,
  // 1 and 3 do not.
  return { agentApi, grantOf: (job: number) => grants[job % 2]! }
}

async function anAiApp(server: Server, owner: Owner) {
  const agentId = 'claude'
  const { agentApi, grantOf } = await anAgent(server, owner, agentId)
  const { api, session, remote, loginId } = owner
  const scope = { type: 'device', id: 'laptop' }
  const { service } = createUnlockedOrvaneTavraMcpCompanion({
    api,
    agentApi,
    getSession: () => session,
    getRemote: () => remote,
    getConnectionContext: () => ({
      actorId: 'app',
      initiatingUserId: api.userId,
      agentId,
      scope,
      effectiveCapabilities: ['vault.use'],
    }),
    // The connection itself is never refused, so what holds a job up comes from the grants, the
    // limit and the approvals.
    recheckAuthority: () => ({ allowed: true }),
    injectLogin: () => ({ status: 'filled' }),
    clock: () => new Date(server.now()),
  })

  return function newJob(job: number): Job {
    const start = { grantId: grantOf(job), itemId: loginId }
    // Carries the state of one job from try to try: first the grant and item, then the handle of
    // the use that waits.
    let next: UseCredentialInput = start
    return async () => {
      const answer = await service.useCredential(next).catch((error) => {
        // The owner took too long, so the app begins anew.
        if (error.code === 'HANDLE_UNAVAILABLE') return service.useCredential(start)
        throw error
      })
      // After a new beginning this stores the new handle in place of the lost one, so the next try
      // resumes the right use.
      if (answer.status === 'awaiting_approval') next = { operationHandle: answer.operationHandle }
      return answer.status === 'succeeded'
    }
  }
}

async function anAgentWithItsOwnCredential(server: Server, owner: Owner) {
  const agentId = 'bookkeeper'
  const { agentApi, grantOf } = await anAgent(server, owner, agentId)
  // Rejects, so a job that edits or shares by mistake fails the test.
  const unused = () => Promise.reject(new Error('not part of this test'))
  const broker = new VaultAgentBroker({
    governance: new AgentCredentialGovernanceStore(agentApi, { clock: () => new Date(server.now()) }),
    authority: { recheck: async () => ({ allowed: true }) },
    secretResolver: {
      describe: async () => ({ kind: 'login', origin: SITE }),
      resolve: async () => ({ kind: 'login', username: 'ada', password: 'a long secret', origin: SITE }),
      edit: unused,
      share: unused,
    },
    runtime: { id: 'filler', useCredential: async () => ({}) },
    clock: () => new Date(server.now()),
  })

  return function newJob(job: number, day: number): Job {
    // The run id is the same at each try of a job and differs between jobs and days, such as
    // `day-3-job-2`. The checks at the end compare it with the run of the approval.
    const ids = {
      actorId: agentId,
      initiatingUserId: owner.api.userId,
      runId: `day-${day}-job-${job}`,
      traceId: 'trace',
    }
    const context = { ...ids, agentId, scope: { type: 'account', id: owner.api.userId } }
    const target = { type: 'item', id: owner.loginId } as const
    const use = { grantId: grantOf(job), operation: 'USE', target, purpose: PURPOSE, context } as const
    return async () => (await broker.execute(use)).status === 'succeeded'
  }
}

async function aBuildServer(server: Server) {
  const ownerUserId = server.accountId
  const enrolment = { environment: 'build', label: 'Build server', publicKeyRecord: aPublicKeyRecord({ ownerUserId }) }
  const asOwner = (method: string, path: string, body: object) => server.send(server.sessionToken, method, path, body)
  const { machineUid, token } = (await asOwner('POST', '/api/machines', { ...enrolment, days: 31 })).body
  // The path ends in the same `login-1` that the jobs below ask for as their item.
  const path = `/api/machines/${machineUid}/grants/login-1`
  expect(await asOwner('PUT', path, aGrantRequest(machineUid, { ownerUserId }))).toMatchObject({ status: 200 })

  return function newJob(job: number, day: number): Job {
    // A use counts as done only once its result is reported under the handle. No approval is
    // awaited here: an answer other than 200 fails the test at once.
    return async () => {
      const asked = { itemId: 'login-1', runId: `build-${day}-${job}` }
      const used = await server.send(token, 'POST', '/api/machine/v1/use', asked)
      expect(used).toMatchObject({ status: 200 })
      const report = `/api/machine/v1/use/${used.body.handle}/result`
      return (await server.send(token, 'POST', report, { result: 'ok' })).status === 201
    }
  }
}

it('nobody gets stuck in thirty days, and the owner has read about every use that they have to approve', async () => {
  const server = await startAgentServer()
  const { store, accountId } = server
  // One use a minute is less than five jobs at once need, so even grants without approval run into
  // pauses that the owner has to lift.
  store.accountGrantCaps.setLimits(accountId, { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 1 })
  const owner = await anOwner(server)
  const newJobs = [
    await anAiApp(server, owner),
    await anAgentWithItsOwnCredential(server, owner),
    await aBuildServer(server),
  ]

  // Picked by `day % 3`: day 0 has no absence, day 1 has 40 minutes, day 2 has 12 hours.
  const awayMs = [0, 40 * MINUTE_MS, 12 * HOUR_MS]
  for (let day = 0; day < DAYS; day++) {
    // The companion holds this same client, so the new token is set for the owner's page and the
    // AI app together.
    owner.api.token = server.signIn()
    let jobs = newJobs.flatMap((newJob) => Array.from({ length: JOBS }, (_, job) => newJob(job, day)))
    for (let tries = 1; jobs.length > 0; tries++) {
      expect(tries, 'tries of a job that is stuck').toBeLessThan(30)
      // All open jobs try at the same time, and a single rejection ends the test. The results keep
      // the order of `jobs`, which the filter below relies on.
      const isDone = await Promise.all(jobs.map((job) => job()))
      jobs = jobs.filter((_, job) => !isDone[job])
      server.advance(MINUTE_MS)
      // Twice on such a day, the owner leaves the open page alone, and answers what it shows when they are back.
      if (tries === 4 || tries === 9) server.advance(awayMs[day % awayMs.length]!)
      // Answering comes before looking, so the owner decides on what the previous round showed. A
      // request made in try 1 is seen after it, approved after try 2 and can succeed in try 3.
      await owner.answer()
      await owner.look()
    }
    server.advance(10 * HOUR_MS)
  }

  const uses = query<UseRow>(store.db, 'SELECT * FROM v1_agent_uses').all()
  // Two agents with 5 jobs on 30 days make 300 rows. A use made twice would exceed that, and the
  // build server's jobs are not among them.
  expect(uses).toHaveLength(2 * JOBS * DAYS)
  // One use can carry two approvals, one for its grant and one for the pause, and then gives two
  // entries. Empty ids drop out.
  const served = uses.flatMap((use) =>
    [use.approval_id, use.cap_approval_id].flatMap((id) => (id ? [{ id, use }] : [])),
  )
  // An id that served two uses would make the set smaller than the list.
  expect(new Set(served.map(({ id }) => id)).size, 'each approval serves once').toBe(served.length)
  for (const { id, use } of served) {
    // `approved` holds only ids that the page had shown, which proves that the owner read about
    // the use first.
    expect(owner.approved).toContain(id)
    const { grant_id: grantId, run_id: runId, target_id: targetId } = use
    expect(store.getAgentApproval(accountId, id)).toMatchObject({ grantId, runId, targetId, status: 'consumed' })
  }
  // These uses may still have an approval for a pause. Comparing whole sets also shows that both
  // `none` grants were really used.
  const withoutApproval = uses.filter(({ approval_id }) => !approval_id)
  expect(new Set(withoutApproval.map(({ grant_id }) => grant_id))).toEqual(new Set(['claude-none', 'bookkeeper-none']))
  expect(uses.filter(({ cap_approval_id }) => cap_approval_id).length, 'pauses').toBeGreaterThan(DAYS)
  await server.stop()
})
