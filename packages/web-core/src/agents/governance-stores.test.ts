/*
 * Puts the two governance stores through the same broker runs against one started server, once
 * with the owner's session and once with an agent's credential, so that both must behave alike
 * where the broker is concerned. Each test makes its own agent and grant, and reads results back
 * through the owner's API or the server's store. A transport handed to the store lets a test
 * change the server's state, or spoil an answer, at an exact moment of a run. What only the
 * agent's store does, keeping a handle until the result is reported, is tested separately, as are
 * the bodies both stores send.
 */
import {
  type ExecutionReceipt,
  type GovernanceStore,
  type SecretMaterial,
  STALE,
  type UseReservationRequest,
  UseResultUnknownError,
  VaultAgentBroker,
} from '@orvane-tavra/agent-broker'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { type Agent, startAgentServer } from '../../../../apps/server/src/agents/test/agent-server.ts'
import { type ApiRequestOptions, type HttpTransport, OrvaneTavraApi } from '../api/index.ts'
import { AGENT_USE_ERROR_CODES, AgentCredentialGovernanceStore, ApiGovernanceStore } from './index.ts'

const TARGET = { type: 'item', id: 'login-1' } as const
const PURPOSE = 'Read the invoices'
const LOGIN: SecretMaterial = { kind: 'login', username: 'ada', password: 'hunter2', origin: 'https://bank.example' }

/**
 * Shared by all tests here, so lists read from it also hold records of other agents. That is why
 * approvals, receipts and events are filtered by grant before they are compared.
 */
let server: Awaited<ReturnType<typeof startAgentServer>>
beforeAll(async () => {
  server = await startAgentServer()
})
afterAll(() => server.stop())

/**
 * Both kinds of client act on the same account and differ in the token alone. With `fetchImpl` a
 * test can watch or replace the traffic of one store, while the other clients stay untouched.
 */
const apiOf = (token: string, fetchImpl?: HttpTransport) =>
  new OrvaneTavraApi({ baseUrl: server.url, userId: server.accountId, token, fetchImpl })
/**
 * The agent is ignored, but the parameter has to stay: `describe.each` calls this and
 * `agentsStore` in the same way.
 */
const ownersStore = (_agent: Agent, transport?: HttpTransport) =>
  new ApiGovernanceStore(apiOf(server.sessionToken, transport))
const agentsStore = ({ credential }: Agent, transport?: HttpTransport) =>
  new AgentCredentialGovernanceStore(apiOf(credential, transport))

/**
 * A new grant stands at revision 1, and each use raises it. A second reservation on the same grant
 * therefore has to pass 2, or it is refused as a conflict.
 */
const reservationBy = ({ grantId, agentId }: Agent, expectedRevision = 1): UseReservationRequest => ({
  grantId,
  expectedRevision,
  agentId,
  runId: 'run-1',
  operation: 'USE',
  target: TARGET,
  purpose: PURPOSE,
  approvalId: null,
  inputDigest: '',
  traceId: '',
  actorId: '',
  destination: null,
})

describe.each([
  ["the owner's session", ownersStore],
  ["an agent's credential", agentsStore],
])('with %s', (_whose, storeOf) => {
  /** Fills the login in, as an agent's companion does. */
  function fillIn(agent: Agent, governance: GovernanceStore) {
    const { agentId, grantId } = agent
    // The broker is real, and so is the store under test. Authority, secrets and runtime are stubs
    // that succeed at once, so a run that stops or fails does so because of the grant or its
    // approval.
    const broker = new VaultAgentBroker({
      governance,
      authority: { recheck: async () => ({ allowed: true, revision: 'tab-7' }) },
      secretResolver: {
        describe: async () => ({ kind: 'login', origin: 'https://bank.example' }),
        resolve: async () => LOGIN,
        // The runs here ask for USE, so a call of `edit` or `share` would be a mistake and
        // rejects.
        edit: () => Promise.reject(),
        share: () => Promise.reject(),
      },
      runtime: { id: 'filler', useCredential: async () => ({ adapterId: 'filler' }) },
    })
    const scope = { type: 'account', id: server.accountId }
    // The run's id is fixed on purpose. Approvals are looked up by grant and run, so calling
    // `fillIn` again is another try of the same use, not a new one.
    const ids = { actorId: 'companion', initiatingUserId: server.accountId, runId: 'run-1', traceId: 'trace-1' }
    const context = { agentId, scope, ...ids }
    return broker.execute({ grantId, operation: 'USE', target: TARGET, purpose: PURPOSE, context })
  }

  it('a use waits for the owner, is counted once and ends in a receipt', async () => {
    const agent = server.anAgent(undefined, { approvalMode: 'per_use' })
    const store = storeOf(agent)
    const owner = apiOf(server.sessionToken)
    const waiting = await fillIn(agent, store)
    // The second try must find the pending approval and return it. If it asked anew, the id would
    // differ here and `others` below wouldn't be empty.
    expect(await fillIn(agent, store)).toEqual(waiting)
    const [approval, ...others] = (await owner.listAgentApprovals()).filter(({ grantId }) => grantId === agent.grantId)
    expect(others).toEqual([])
    expect(waiting).toMatchObject({ status: 'awaiting_approval', approval: { id: approval!.id } })

    // The owner decides between two tries. The store isn't told: the third try finds the approval
    // by its binding and spends it.
    await owner.decideAgentApproval(approval!.id, 'approve')
    const done = await fillIn(agent, store)
    const receipt = { status: 'succeeded', useOrdinal: 1, approvalId: approval!.id, authorityRevision: 'tab-7' }
    expect(done).toMatchObject({ status: 'succeeded', receipt })
    const receipts = (await owner.listAgentReceipts()).filter(({ grantId }) => grantId === agent.grantId)
    expect(receipts).toEqual([expect.objectContaining({ ...receipt, runtimeAdapterId: 'filler' })])
    const events = (await owner.listAgentAudit()).filter(({ grantId }) => grantId === agent.grantId)
    // The log comes newest first, so it is turned round to read as a sequence. The second try
    // leaves no entry of its own. With the agent's store these entries come from the server, since
    // its `appendAudit` sends nothing.
    const steps = events.map(({ eventType }) => eventType).toReversed()
    expect(steps).toEqual(['approval.requested', 'execution.started', 'execution.succeeded'])
    expect(await store.getGrant(agent.grantId)).toMatchObject({ usedCount: 1 })
  })

  // The jobs start together, so a job may reserve with a revision that another has already
  // overtaken. Such a conflict must not surface as a failure while uses are left.
  it('five jobs that use one grant at once all do, and no more than it allows', async () => {
    const agent = server.anAgent(undefined, { maxUses: 5 })
    const store = storeOf(agent)
    const jobs = await Promise.all(Array.from({ length: 5 }, () => fillIn(agent, store)))
    // A job that didn't succeed gives false instead of a number, which makes the comparison fail.
    // Sorting is needed because the jobs may finish in any order.
    const ordinals = jobs.map((job) => job.status === 'succeeded' && job.receipt.useOrdinal)
    expect(ordinals.toSorted()).toEqual([1, 2, 3, 4, 5])
    await expect(fillIn(agent, store)).rejects.toMatchObject({ code: 'GRANT_DENIED' })
  })

  it('a use about which the owner is asked just when the grant changes is asked about under the changed grant', async () => {
    const agent = server.anAgent(undefined, { approvalMode: 'per_use' })
    // Replaces itself with an empty function after the first call, so the grant changes once. A
    // request that is sent again then meets a grant that holds still.
    let change = () => {
      const grant = server.store.getAgentGrant(server.accountId, agent.grantId)!
      server.store.putAgentGrant(server.accountId, { ...grant, maxUses: 4, revision: 2 }, 1)
      change = () => {}
    }
    // The change is stored before the request is passed on. The server thus receives a question
    // about revision 1 when the grant is already at 2, and the approval that results must name 2.
    const store = storeOf(agent, (url, init) => {
      if (init?.method === 'POST' && String(url).endsWith('/approvals')) change()
      return fetch(url, init)
    })
    const asked = { status: 'awaiting_approval', approval: { grantRevision: 2, status: 'pending' } }
    expect(await fillIn(agent, store)).toMatchObject(asked)
  })

  it('an approval that another try has used meanwhile is no refusal: the owner is asked again', async () => {
    const agent = server.anAgent(undefined, { approvalMode: 'per_use' })
    const waiting = await fillIn(agent, storeOf(agent))
    if (waiting.status !== 'awaiting_approval') throw new Error('the owner has to approve the use')
    await apiOf(server.sessionToken).decideAgentApproval(waiting.approval.id, 'approve')

    // Holds the result of the competing try and also marks that it has run. Once it has an entry,
    // later listings of approvals pass straight through.
    const others: Awaited<ReturnType<typeof fillIn>>[] = []
    // Just before the outer try reads its approvals, a whole other try runs and spends the
    // approved one. The outer try finds it used and has to ask again, now under revision 2,
    // because the other use raised the revision.
    const store = storeOf(agent, async (url, init) => {
      const isFirst = others.length === 0 && String(url).includes('/approvals?')
      if (isFirst) others.push(await fillIn(agent, storeOf(agent)))
      return fetch(url, init)
    })
    expect(await fillIn(agent, store)).toMatchObject({ status: 'awaiting_approval', approval: { grantRevision: 2 } })
    expect(others).toMatchObject([{ status: 'succeeded' }])
  })

  it('a use reads none of the approvals of earlier runs', async () => {
    const agent = server.anAgent(undefined, { approvalMode: 'per_use' })
    const runs = Array.from({ length: 50 }, (_, run) => `earlier-${run}`)
    // Written straight into the server's store, so that the 50 old approvals exist without 50 runs
    // of the broker.
    for (const runId of runs) server.store.requestAgentApproval(server.accountId, server.aRequestOf(agent, { runId }))
    const read: string[] = []
    const store = storeOf(agent, async (url, init) => {
      const answer = await fetch(url, init)
      // The body of a response can be read once, so a clone is read here and the original is left
      // for the store.
      read.push(await answer.clone().text())
      return answer
    })
    const waiting = await fillIn(agent, store)
    if (waiting.status !== 'awaiting_approval') throw new Error('the owner has to approve the use')
    await apiOf(server.sessionToken).decideAgentApproval(waiting.approval.id, 'approve')
    expect(await fillIn(agent, store)).toMatchObject({ status: 'succeeded' })
    expect(read.join()).not.toContain('earlier-')
  })

  it('a request that the server has withdrawn by itself has no answer: the owner is asked again', async () => {
    const agent = server.anAgent(undefined, { approvalMode: 'per_use' })
    const store = storeOf(agent)
    const first = await fillIn(agent, store)
    if (first.status !== 'awaiting_approval') throw new Error('the owner has to approve the use')
    // The status is a denial, as if the owner had refused, but `decidedBy` is `STALE`.
    // `findApproval` returns null for it, so `requestApproval` goes on to make a new request.
    server.store.decideAgentApproval(server.accountId, first.approval.id, 'deny', STALE)
    const asked = { id: expect.not.stringMatching(first.approval.id), status: 'pending' }
    expect(await fillIn(agent, store)).toMatchObject({ status: 'awaiting_approval', approval: asked })
  })

  it('an approval that was denied is returned again, and no second one is asked for', async () => {
    const agent = server.anAgent(undefined, { approvalMode: 'per_use' })
    const store = storeOf(agent)
    await fillIn(agent, store)
    const [asked] = await apiOf(agent.credential).listAgentApprovals()
    await apiOf(server.sessionToken).decideAgentApproval(asked!.id, 'deny')
    // The stored approval serves as its own binding, so it matches itself. The denied record comes
    // back with its old id, which shows that no new request was made.
    expect(await store.requestApproval({ ...asked!, inputSummary: {} })).toMatchObject({
      id: asked!.id,
      status: 'denied',
    })
    // The same binding with another run matches nothing: an answer holds for the run that asked.
    expect(await store.findApproval({ ...asked!, runId: 'run-2' })).toBeNull()
  })

  // The four answers reach `reservationAnswer` in different ways: as an error that isn't an
  // `ApiRequestError`, with a status of 500 or more, with a status below 500 but without the
  // server's code, and as a success whose body is no reservation.
  it.each<[string, (answer: Response) => Response | Promise<never>]>([
    ['is lost on its way back', () => Promise.reject(new TypeError('fetch failed'))],
    ['is replaced by a failing proxy', () => new Response('{}', { status: 502 })],
    ['is replaced by a proxy that lost patience', () => new Response('<h1>Too slow</h1>', { status: 408 })],
    ["is replaced by a proxy's page", () => new Response('<h1>Welcome</h1>')],
  ])('a reservation has an unknown result when its answer %s', async (_about, lose) => {
    const agent = server.anAgent()
    // The request goes through first and only its answer is spoiled. The use is therefore counted,
    // as the last line checks, although the caller sees a failure.
    const store = storeOf(agent, async (url, init) => lose(await fetch(url, init)))
    await expect(store.reserveUse(reservationBy(agent))).rejects.toThrow(UseResultUnknownError)
    expect(server.store.getAgentGrant(server.accountId, agent.grantId)?.usedCount).toBe(1)
  })

  it('a reservation of a changed grant is refused', async () => {
    const agent = server.anAgent()
    // The grant stands at 1, so 9 can't match. The server's own code comes with this refusal,
    // which is why it passes through unchanged instead of becoming an unknown result.
    const refused = storeOf(agent).reserveUse(reservationBy(agent, 9))
    await expect(refused).rejects.toMatchObject({ name: 'ApiRequestError', code: 'revision_conflict' })
  })
})

it("the owner's session reads a grant as its category makes it", async () => {
  const api = apiOf(server.sessionToken)
  const { grantId } = server.anAgent()
  // The original method is taken before it is replaced. Otherwise the replacement would call
  // itself without end.
  const read = api.getAgentGrant.bind(api)
  api.getAgentGrant = async (id) => ({ ...(await read(id))!, categoryApprovalRequired: true })
  expect(await new ApiGovernanceStore(api).getGrant(grantId)).toMatchObject({ approvalMode: 'per_use' })
})

describe('the result of a use by an agent', () => {
  /** An agent's store in which one use waits for its result. */
  async function inUse() {
    const agent = server.anAgent()
    const store = agentsStore(agent)
    const { grant } = await store.reserveUse(reservationBy(agent))
    // The cast allows a receipt with few fields: `saveReceipt` of this store reads the grant, the
    // ordinal, the status and some optional details.
    const report = (over: Partial<ExecutionReceipt>) =>
      store.saveReceipt({ grantId: grant.id, useOrdinal: 1, status: 'succeeded', ...over } as ExecutionReceipt)
    return { agent, store, report }
  }

  it.each<[unknown, string]>([
    ...AGENT_USE_ERROR_CODES.map((code): [unknown, string] => [code, code]),
    ['password=hunter2', 'other'],
    [undefined, 'other'],
  ])('names the failure %s with %s, and never describes it', async (errorCode, stored) => {
    const { report } = await inUse()
    // The message in `error` is never sent. What is stored there is the code: a listed one as it
    // is, anything else as "other", even when the code itself holds a secret.
    const receipt = await report({ status: 'failed', error: 'hunter2 was refused', errorCode })
    expect(receipt).toMatchObject({ status: 'failed', error: stored })
  })

  it("is reported once, with as much of the authority's revision as the server takes", async () => {
    const { agent, store, report } = await inUse()
    // Leaves two uses open at once, so that the handles must be kept apart by ordinal. Reporting
    // the first takes away its handle alone, and the second can still be reported.
    expect(await store.reserveUse(reservationBy(agent, 2))).toMatchObject({ useOrdinal: 2 })
    // The 200 characters are cut to 120 before they are sent. The error code is left out because
    // the use succeeded, so the receipt's `error` is null.
    const result = { authorityRevision: 'r'.repeat(200), errorCode: 'timeout' }
    expect(await report(result)).toMatchObject({ useOrdinal: 1, authorityRevision: 'r'.repeat(120), error: null })
    await expect(report(result)).rejects.toThrow('no use is waiting for this result')
    expect(await report({ useOrdinal: 2 })).toMatchObject({ useOrdinal: 2 })
  })

  it('comes after the approval was consumed', async () => {
    const { store } = await inUse()
    // The method refuses whatever state the use is in, because the reservation has already
    // consumed the approval on the server.
    await expect(store.consumeApproval()).rejects.toThrow('approval is consumed by the use itself')
  })
})

it('sends no field that is empty', async () => {
  const sent: unknown[] = []
  const api = new OrvaneTavraApi()
  // Replaces the transport step, so no server is needed. The body is parsed back from its JSON
  // text, in which undefined fields no longer appear.
  api.request = async (_path: string, { body }: ApiRequestOptions = {}) => {
    sent.push(JSON.parse(body!))
    return {} as never
  }
  const request = reservationBy({ grantId: 'grant-1', agentId: 'bot' } as Agent)
  await new ApiGovernanceStore(api).reserveUse(request)
  await new AgentCredentialGovernanceStore(api).reserveUse(request)
  // A missing vault is sent as null, not left out: both stores fall back to null for it, and to
  // undefined for the other optional fields.
  const target = { targetType: 'item', targetId: 'login-1', targetVaultId: null }
  const use = { expectedRevision: 1, runId: 'run-1', operation: 'USE', ...target, purpose: PURPOSE }
  expect(sent).toEqual([
    { agentId: 'bot', ...use },
    { version: 1, grantId: 'grant-1', ...use },
  ])
})
