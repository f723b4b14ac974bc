/*
 * Runs the owner's worker and plays both of its partners: the Windows host at its input and
 * output, and the browser extension whose messages the host carries. A test starts a worker, lets
 * it connect, and says messages as the host. It then answers what the browser receives and checks
 * what comes back to the host. The order counts, since a call stays under way until its browser
 * request is answered or refused. The tests go from single requests to uncertain uses, large
 * messages and the removal of agents, and end with breaches of the link, after which the worker
 * must exit.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { grant, receipt } from '../../../../../packages/tavra-mcp/src/test/tool-service.ts'
import { anOwnerWorker, OWNER_SID } from '../../../test/an-owner-worker.ts'
import { encodeNativeIpcFrame } from '../native-ipc-frame.ts'

/**
 * Only names the file and doesn't create it, so the ledger begins with nothing remembered.
 */
const aReplayStore = async () => join(await aFolder(), 'replays.json')
const aWorker = async (agentIds?: string[]) => anOwnerWorker(await aReplayStore(), agentIds)
/**
 * For tests that begin after the handshake: the first message a worker takes must initialise it,
 * and any other ends it.
 */
async function aServingWorker() {
  const worker = await aWorker()
  await worker.connects()
  return worker
}

const USE = { grantId: 'grant-1', itemId: 'item-1' }
const USED = { status: 'succeeded', output: { used: true, kind: 'login' }, receipt }
const ACTIVITY = { auditEvents: [], executionReceipts: [] }
const GRANTS = { grants: [grant] }

it('has the browser answer an agent, under the name that Windows gave it', async () => {
  // The path is kept here, since a second worker must open the same file further down.
  const file = await aReplayStore()
  const worker = anOwnerWorker(file)
  await worker.connects()
  const asked = worker.asks('codex', 'listAccess')
  worker.says(asked)
  const request = await worker.browserReceives()
  expect(request).toMatchObject({
    kind: 'orvane-tavra-mcp-request',
    agentId: 'codex',
    method: 'listAccess',
    params: {},
  })
  // By now, no crash can make the request run a second time.
  expect(await readFile(file, 'utf8')).toContain('codex:request-1')
  // The password stands for any member that a result shouldn't have. The exact comparison below
  // fails if it reaches the agent.
  worker.browserAnswers(request, { ...GRANTS, password: 'hunter2' })
  const response = { version: 1, requestId: 'request-1', ok: true, result: GRANTS }
  expect(await worker.receives('response')).toEqual({
    ...{ kind: 'response', callId: asked.callId, response, uncertainUse: false },
  })

  // The same request again: on this worker, and on one after it.
  const again = { ...worker.asks('codex', 'listAccess'), request: asked.request }
  // The call is new, but the request in it is the old one with its id. The ledger finds
  // codex:request-1 and the agent is denied, although the first run succeeded.
  worker.says(again)
  const refused = { version: 1, requestId: 'request-1', ok: false, error: 'denied' }
  expect(await worker.receives('response')).toMatchObject({ response: refused })
  // SIGKILL leaves the worker no time to save anything, so the next one can know the request only
  // from what was stored before the browser was asked.
  worker.worker.kill('SIGKILL')
  const next = anOwnerWorker(file)
  await next.connects()
  next.says(again)
  expect(await next.receives('response')).toMatchObject({ response: refused })
  // Messages that a test has waited for are no longer in these lists. Had a repeat been passed on
  // to the browser, its request would be left here.
  expect([...worker.received, ...next.received]).toEqual([])
})

it('refuses bad requests and serves on', async () => {
  const worker = await aServingWorker()
  // Each row is a method, its params, and members that replace those of the request itself. The
  // first row claims another agent's id inside the request, where only the host's word on the
  // connection counts.
  const bad: [string, object?, object?][] = [
    ['listAccess', {}, { agentId: 'claude' }],
    ['listAccess', {}, { version: 2 }],
    ['listAccess', {}, { requestId: 'a b' }],
    ['listAccess', {}, { params: null }],
    ['listAccess', { everything: true }],
    ['delegate'],
    ['requestAccess', { site: 'https://a.example', purpose: 'x'.repeat(16_384), operation: 'use' }],
  ]
  for (const [method, params, over] of bad) {
    worker.says(worker.asks('codex', method, params, over))
    // Waiting for each refusal before the next request shows that every one is answered, and that
    // none of them ends the worker.
    expect(await worker.receives('response')).toMatchObject({ response: { ok: false, error: 'denied' } })
  }
  worker.says(worker.asks('codex', 'profile'))
  // An error from the browser is an answer too, but its code and message stop at the worker: the
  // agent gets the same bare denial as for a malformed request.
  worker.browserAnswers(await worker.browserReceives(), { code: 'VAULT_LOCKED', message: 'Unlock the vault' })
  const { response } = await worker.receives('response')
  // Seven bad requests came before, so this one has number 8.
  expect(response).toEqual({ version: 1, requestId: 'request-8', ok: false, error: 'denied' })
})

// Writing such a request as JSON again throws within decide, which turns the error into a denial.
// Outside that try, the error would reach terminate, and one agent could end the service for all.
// With a deep requestId there is no string to send back, so the denial carries an empty id.
it.each(['requestId', 'params'])('serves on after a request with %s too deep to be written again', async (member) => {
  const worker = await aServingWorker()
  const asked = worker.asks('codex', 'listAccess', {}, { [member]: 'deep' })
  // The brackets are put into the finished text, because JSON.stringify would fail here on the
  // nested value just as it does in the worker.
  const body = Buffer.from(JSON.stringify(asked).replace('"deep"', '['.repeat(8000) + ']'.repeat(8000)))
  // The frame is built by hand for the same reason: four bytes of length, lowest byte first, and
  // then the body.
  const header = Buffer.alloc(4)
  header.writeUInt32LE(body.length)
  worker.worker.stdin.write(Buffer.concat([header, body]))
  // Only the callId ties the answer to the request in both cases, since the requestId may be lost.
  expect(await worker.receives('response')).toMatchObject({ callId: asked.callId, response: { error: 'denied' } })
  worker.says(worker.asks('codex', 'profile'))
  expect(await worker.browserReceives()).toMatchObject({ method: 'profile' })
})

it('lets an agent make one use at a time, and others meanwhile', async () => {
  const worker = await aServingWorker()
  worker.says(worker.asks('codex', 'useCredential', USE))
  // This use stays unanswered until the end of the test, and so remains under way through all that
  // follows.
  const first = await worker.browserReceives()
  worker.says(worker.asks('codex', 'useCredential', USE))
  // Refused without asking the browser. Nothing is uncertain yet, because the first use may still
  // report its result.
  expect(await worker.receives('response')).toMatchObject({ response: { ok: false }, uncertainUse: false })
  worker.says(worker.asks('codex', 'listAccess'), worker.asks('claude', 'useCredential', USE))
  // The two requests may arrive in either order, so the loop only counts, and the answer is chosen
  // by the method.
  for (const _other of ['listAccess', 'useCredential']) {
    const request = await worker.browserReceives()
    worker.browserAnswers(request, request.method === 'listAccess' ? GRANTS : USED)
    expect(await worker.receives('response')).toMatchObject({ response: { ok: true } })
  }
  // The refused second use and the other calls have not disturbed the first one: its result still
  // finds its way back.
  worker.browserAnswers(first, USED)
  expect(await worker.receives('response')).toMatchObject({ response: { ok: true, result: { status: 'succeeded' } } })
})

it.each([
  ['nobody waited for its result any more', 'cancel'],
  ['the browser lost its result', 'USE_RESULT_UNKNOWN'],
])('lets an agent use nothing more after a use until it has read its activity, since %s', async (_why, how) => {
  const worker = await aServingWorker()
  const lost = worker.asks('codex', 'useCredential', USE)
  worker.says(lost)
  const request = await worker.browserReceives()
  // The cancel has to come before the browser's answer. It aborts the call, so the worker sends no
  // response for it, and the test waits for none.
  if (how === 'cancel') worker.says({ kind: 'cancel', callId: lost.callId })
  // After a cancel even a successful use counts as uncertain, because the agent was never told of
  // it.
  worker.browserAnswers(request, how === 'cancel' ? USED : { code: how, message: 'lost' })
  if (how !== 'cancel') {
    expect(await worker.receives('response')).toMatchObject({ response: { ok: false }, uncertainUse: true })
  }
  // The callId shows that this is the answer to the new use and not a late one to the lost use.
  // The flag stays true, so the host learns that the refusal comes with an open question.
  const isRefused = async () => {
    const asked = worker.asks('codex', 'useCredential', USE)
    worker.says(asked)
    expect(await worker.receives('response')).toMatchObject({
      ...{ callId: asked.callId, response: { error: 'denied' }, uncertainUse: true },
    })
  }
  await isRefused()

  // Reading the activity is the one way out of the doubt. It goes through the browser like any
  // other request, and so can fail too.
  const looks = async (result: object) => {
    worker.says(worker.asks('codex', 'recentActivity'))
    worker.browserAnswers(await worker.browserReceives(), result)
    return worker.receives('response')
  }
  // A failed look tells the agent nothing about the lost use, so the block must hold.
  expect(await looks({ code: 'VAULT_LOCKED', message: 'locked' })).toMatchObject({ response: { ok: false } })
  await isRefused()
  // An empty activity is enough: what counts is that the agent got an answer, not what it says.
  expect(await looks(ACTIVITY)).toMatchObject({ response: { ok: true } })
  worker.says(worker.asks('codex', 'useCredential', USE))
  worker.browserAnswers(await worker.browserReceives(), USED)
  expect(await worker.receives('response')).toMatchObject({ response: { ok: true }, uncertainUse: false })
})

/** A result that is so long as JSON. */
function grantsOf(bytes: number) {
  const grants = Array.from({ length: 400 }, () => ({ ...grant, purpose: '' }))
  const missing = bytes - JSON.stringify({ grants }).length
  // Spreads the missing characters evenly, so that no single purpose grows long: 1000 of them give
  // the first 200 grants three each and the other 200 two. Each x is one byte in JSON. A result
  // that is already longer than asked for stays as it is.
  for (let n = 0; n < missing; n++) grants[n % grants.length]!.purpose += 'x'
  return { grants }
}

it('takes much at once, and refuses an answer that is too long to pass on', async () => {
  const worker = await aServingWorker()
  worker.says(worker.asks('codex', 'listAccess'), worker.asks('claude', 'listAccess'))
  const requests = [await worker.browserReceives(), await worker.browserReceives()]
  // As long as the extension may send it, and so too long with what stands around it afterwards.
  const [first, second] = requests
  // This result has 261,964 bytes and the one below 261,744. Those 220 bytes decide whether it
  // still fits once it is wrapped in a response. The refusal concerns this call alone, and the
  // other agent is served afterwards.
  worker.browserAnswers(first!, grantsOf(262_144 - 180))
  expect(await worker.receives('response')).toMatchObject({ response: { error: 'denied' } })
  worker.browserAnswers(second!, grantsOf(262_144 - 400))
  expect(await worker.receives('response')).toMatchObject({ response: { ok: true } })
  // More than one frame may hold, in a single write, and more messages than there may be requests.
  const chatter = { kind: 'browser', message: { kind: 'chatter', text: 'x'.repeat(20_000) } }
  // Thirty messages make over 600,000 characters. They don't count towards the 16 calls and
  // removals that may wait, and the request behind them must still be read.
  worker.says(...Array(30).fill(chatter), worker.asks('codex', 'profile'))
  expect(await worker.browserReceives()).toMatchObject({ method: 'profile' })
})

it('takes everything back from an agent that is removed', async () => {
  const worker = await aServingWorker()
  // Gives one answer to each request of the worker, in order. A removal that asks more often than
  // there are answers would never report back, so the length of the list is part of what is
  // tested.
  const removes = async (answers: object[]) => {
    worker.says({ kind: 'revoke-agent', agentId: 'codex' })
    const asked = []
    for (const answer of answers) {
      const request = await worker.browserReceives()
      asked.push([request.agentId, request.method, request.params])
      worker.browserAnswers(request, answer)
    }
    return { asked, ...(await worker.receives('revoked')) }
  }
  const revoked = { ...grant, status: 'revoked' }
  // Only two of the three grants are still active, so two revocations are expected. The list that
  // follows them must show no active grant before the removal counts as done.
  const two = { grants: [grant, revoked, { ...grant, id: 'grant-2' }] }
  const done = { revoked: true, grant: revoked }
  expect(await removes([two, done, done, { grants: [revoked] }])).toEqual({
    kind: 'revoked',
    agentId: 'codex',
    ok: true,
    asked: [
      ['codex', 'listAccess', {}],
      ['codex', 'revokeAccess', { grantId: 'grant-1' }],
      ['codex', 'revokeAccess', { grantId: 'grant-2' }],
      ['codex', 'listAccess', {}],
    ],
  })
  // The grant is still active after every revocation. After three rounds of listing and revoking,
  // the worker gives up and says so.
  expect(await removes([GRANTS, done, GRANTS, done, GRANTS, done])).toMatchObject({ ok: false })
  expect(await removes([GRANTS, { code: 'VAULT_LOCKED', message: 'locked' }])).toMatchObject({ ok: false })
  // No browser answer is prepared: an agent that wasn't registered at the start is turned down
  // before the browser is asked.
  worker.says({ kind: 'revoke-agent', agentId: 'somebody' })
  expect(await worker.receives('revoked')).toEqual({ kind: 'revoked', agentId: 'somebody', ok: false })
})

const CODEX = { appContainerSid: 'S-1-15-2-1-2-3-4-5-6-7', agentId: 'codex' }
/**
 * A valid first message unless the agents or the further members spoil it, so each case below
 * differs from a good one in a single point.
 */
const first = (agents: object[], more = {}) => ({ kind: 'initialise', ownerSid: OWNER_SID, agents, ...more })
it.each<[string, object]>([
  ['another message first', { kind: 'cancel', callId: 'a' }],
  ['no agents', first([])],
  [
    'nine agents',
    first(Array.from({ length: 9 }, (_, n) => ({ ...CODEX, appContainerSid: `S-1-15-2-1-2-3-4-5-6-${n}` }))),
  ],
  ['two agents in one container', first([CODEX, { ...CODEX, agentId: 'claude' }])],
  ['a group of containers', first([{ ...CODEX, appContainerSid: 'S-1-15-2-1' }])],
  ['a member too many', first([CODEX], { token: 'a' })],
])('ends when the host begins with %s', async (_what, message) => {
  // This worker isn't connected yet, so the message under test is the first that it gets.
  const worker = await aWorker()
  worker.says(message)
  // Whatever is thrown while a message is taken leads to terminate, which sets this status and
  // closes both ends.
  expect(await worker.ended).toBe(1)
  expect(worker.log()).toBe('')
})

type Worker = ReturnType<typeof anOwnerWorker>
// The messages are made by functions, because their ids have to come from the worker of the
// running test. With 17 calls, the first 16 fill the room and the last one breaks the link.
it.each<[string, (worker: Worker) => object[]]>([
  ['begins again', () => [first([CODEX])]],
  ['says something unknown', () => [{ kind: 'hello' }]],
  [
    'takes an agent for another',
    ({ asks }) => {
      // The container still belongs to codex, so the name claude doesn't match its registration.
      const asked = asks('codex', 'profile')
      return [{ ...asked, peer: { ...asked.peer, agentId: 'claude' } }]
    },
  ],
  [
    'changes its mind about a connection',
    ({ asks }) => {
      // Both messages are valid alone. The first one ties the connection to the container of
      // codex, and the second names another container for it.
      const { connectionId } = asks('codex', 'profile')
      return [
        { ...asks('codex', 'profile'), connectionId },
        { ...asks('claude', 'profile'), connectionId },
      ]
    },
  ],
  [
    'uses the id of a call that is under way',
    ({ asks }) => {
      // The browser never answers here, so the first call still holds the id when the second one
      // arrives.
      const { callId } = asks('codex', 'profile')
      return [
        { ...asks('codex', 'profile'), callId },
        { ...asks('codex', 'profile'), callId },
      ]
    },
  ],
  ['has 17 calls under way', ({ asks }) => Array.from({ length: 17 }, () => asks('codex', 'profile'))],
  [
    'passes on a browser that knows other agents',
    () => [
      {
        kind: 'browser',
        message: { kind: 'orvane-tavra-mcp-extension-ready', version: 1, allowedAgentIds: ['codex'] },
      },
    ],
  ],
])('ends when the host %s', async (_what, messages) => {
  const worker = await aServingWorker()
  worker.says(...messages(worker))
  expect(await worker.ended).toBe(1)
  expect(worker.log()).toBe('')
})

it('keeps a connection’s agent until the host closes it', async () => {
  const worker = await aServingWorker()
  const { connectionId } = worker.asks('codex', 'profile')
  for (const agentId of ['codex', 'claude']) {
    // Both agents use the same connectionId. Without the close in between, the second round would
    // end the worker.
    worker.says({ ...worker.asks(agentId, 'profile'), connectionId })
    expect(await worker.browserReceives()).toMatchObject({ agentId })
    worker.says({ kind: 'close-peer', connectionId })
  }
})

it('doesn’t start without a place to remember requests', async () => {
  const worker = anOwnerWorker('replays.json')
  // The message is valid, so only the relative path can stop the worker. The ledger is opened
  // before the worker reports that it is ready.
  worker.says(first([CODEX]))
  expect(await worker.ended).toBe(1)
})

it.each([
  ['after a whole message', 0, 0],
  ['in the middle of one', 3, 1],
])('ends when its input ends %s', async (_where, bytes, status) => {
  const worker = await aServingWorker()
  // With 0 bytes the input ends between two messages, which is how a host says goodbye. With 3 it
  // ends inside the four bytes of the length, and the worker treats that as a breach.
  worker.worker.stdin.end(encodeNativeIpcFrame({}, 'response').subarray(0, bytes))
  expect(await worker.ended).toBe(status)
})
