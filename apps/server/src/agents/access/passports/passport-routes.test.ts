/*
 * Sends requests to the passport routes of a running server and compares the answers with the
 * reference cases of the specification. All tests but the last share one server, and before each
 * of them the agent gets a new install, so that `path()` leads to one without a passport. `named`
 * replaces ids and times that differ from run to run, which lets whole bodies be compared. The
 * order of the tests matters at the end: the one about a fresh sign-in leaves the shared session
 * too old for others.
 */
import cases from '@orvane-tavra/passport-spec/reference-cases.json' with { type: 'json' }
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { startTestServer } from '../../../../test/test-server.ts'
import { query } from '../../../database/query.ts'
import { immediate } from '../../../database/transaction.ts'
import { startAgentServer } from '../../test/agent-server.ts'
import { aUseOf } from '../../uses/test/ada-with-agents.ts'
import { rowOf } from './test/ada-and-her-agent.ts'

const { responses } = cases

let server: Awaited<ReturnType<typeof startAgentServer>>
let agentUid: string
let credential: string
beforeAll(async () => {
  server = await startAgentServer()
})
afterAll(() => server.stop())
// Passports belong to an install, so a new `agentUid` is enough to start again at version 1
// without emptying the database. The account, its session and its items stay.
beforeEach(() => {
  const { accountId, agentCredentials } = server
  const session = { accountId, fresh: true }
  // A new install of the same name.
  for (const { credentialId } of agentCredentials.list(session)) agentCredentials.revoke(session, credentialId)
  const issued = agentCredentials.issue(session, { agentId: 'bot', label: 'Laptop', channel: 'cli' })
  agentUid = issued.record.agentUid
  credential = issued.credential
})

const path = () => `/api/agent/v1/passports/${agentUid}`
const read = () => server.send(server.sessionToken, 'GET', path())
const save = (body: unknown, session = server.sessionToken) => server.send(session, 'POST', path(), body)
const allowed = { version: 1, rows: [rowOf('item login-1 allowed')] }

/** The answer with the names of the reference in place of what the server has made up. */
function named({ status, body }: { status: number; body: unknown }) {
  // The quotes are part of the patterns for ids and times, so only whole JSON strings are
  // replaced. The account's id is replaced wherever it occurs, also inside a longer string.
  const text = JSON.stringify(body)
    .replaceAll(/"ot-[^"]+"/g, '"GRANT_ID"')
    .replaceAll(server.accountId, 'ACCOUNT_ID')
    .replaceAll(/"\d{4}-[^"]+Z"/g, '"CREATED_AT"')
  return { status, body: JSON.parse(text) }
}

// Each request builds on the one before. The first save names no base and makes version 1; the
// same rows with base 1 change nothing and give 200. The same body without a base then claims that
// there is no version yet, which is a conflict.
it('answers as the reference says', async () => {
  expect(await read()).toEqual({ status: 200, body: responses.access.none })
  expect(named(await save(allowed))).toEqual({ status: 201, body: responses.save.changed })
  expect(named(await save({ ...allowed, baseVersion: 1 }))).toEqual({ status: 200, body: responses.save.unchanged })
  expect(await save(allowed)).toEqual({ status: 409, body: responses.save.conflict })
  expect(named(await read())).toEqual({ status: 200, body: responses.list })
  // Compares two parts of the reference with each other, not with the server: the record in its
  // list has to be its example of a version.
  expect(responses.list.records).toEqual([responses.version])
})

it('refuses a use that the owner has to approve as the reference says', async () => {
  const { body } = await save({ version: 1, rows: [rowOf('item login-1 ask')] })
  const use = async (headers: Record<string, string>) => {
    const answer = await fetch(`${server.url}/api/agent/v1/use`, {
      method: 'POST',
      headers: { authorization: `Bearer ${credential}`, ...headers },
      body: JSON.stringify(aUseOf(body.record.grants[0])),
    })
    return { status: answer.status, body: await answer.json() }
  }
  // The status is 403 both times. Only a client that sends the header is told by the body that the
  // owner's approval is what is missing.
  expect(await use({})).toEqual({ status: 403, body: responses.use.refused })
  const knowsApprovals = { 'x-orvane-tavra-approval-contract': '2' }
  expect(await use(knowsApprovals)).toEqual({ status: 403, body: responses.use.approvalRequired })
})

it.each([
  ['GET', 'an install of nobody', () => server.send(server.sessionToken, 'GET', '/api/agent/v1/passports/agt_none')],
  [
    'POST',
    'an install of nobody',
    () => server.send(server.sessionToken, 'POST', '/api/agent/v1/passports/agt_none', allowed),
  ],
])('refuses %s for %s', async (_method, _about, send) => {
  expect(await send()).toEqual({ status: 403, body: responses.forbidden })
})

// The credential is a valid one of the agent that the passport is about, and still it may neither
// read nor change it.
it('is for people alone, and has no other method', async () => {
  for (const method of ['GET', 'POST']) {
    const { status, body } = await server.send(credential, method, path(), method === 'POST' ? allowed : undefined)
    expect([status, body.error]).toEqual([403, 'forbidden_principal'])
  }
  expect(await server.send(server.sessionToken, 'PUT', path(), allowed)).toEqual({
    status: 404,
    body: { error: 'not_found' },
  })
})

it('refuses null as a body, like any other wrong one', async () => {
  const body = { error: 'invalid_request', message: 'invalid passport request' }
  expect(await save('null')).toEqual({ status: 400, body })
})

describe('with as many rows as there can be', () => {
  // The shortest and the longest ids: many values for their length, and many bytes.
  const shortIds = Array.from({ length: 10_000 }, (_, index) => index.toString(36))
  // The short ids have one to three characters: the last, 9999 in base 36, is `7pr`. Padding keeps
  // the long ones different from each other and from the short ones, as no base 36 digit is a
  // hyphen.
  const longIds = shortIds.map((id) => id.padStart(120, '-'))
  const passportOf = (ids: readonly string[], mode = 'allowed') =>
    ids.map((targetId) => ({ targetType: 'item', targetId, operation: 'USE', mode }))

  beforeAll(() => {
    const { store, accountId } = server
    const add = query(
      store.db,
      `INSERT INTO vault_items (id, vault_id, user_id, revision, record_json, sync_seq, updated_at)
       VALUES (?, 'home', ?, 1, '{}', 0, '')`,
    )
    // One transaction for all 20,000 items, which would otherwise be committed one by one. They
    // have to exist, because a row that allows a missing item is refused.
    immediate(store.db, () => {
      for (const id of [...shortIds, ...longIds]) add.run(id, accountId)
    })
  })

  it.each([
    ['short', shortIds],
    ['long', longIds],
  ])('saves and reads them, whose ids are %s, and a change of one touches no other grant', async (_about, ids) => {
    const rows = passportOf(ids)
    const first = await save({ version: 1, rows })
    expect([first.status, first.body.record.grants.length]).toEqual([201, 10_000])

    rows[7]!.mode = 'ask'
    const second = await save({ version: 1, rows, baseVersion: 1 })
    expect(second.status).toBe(201)
    // Grants are compared by their whole text. If the second save touched any field of another
    // grant, such as its revision or time, that grant would show up as changed too.
    const before = new Set(first.body.record.grants.map((grant: object) => JSON.stringify(grant)))
    const changed = second.body.record.grants.filter((grant: object) => !before.has(JSON.stringify(grant)))
    expect(changed).toEqual([expect.objectContaining({ approvalMode: 'per_use', purpose: 'Passport v2' })])

    // Both versions come back with all their rows, so the answer holds 20,000 of them.
    const { records } = (await read()).body
    expect(records.map(({ version, rows }: { version: number; rows: object[] }) => [version, rows.length])).toEqual([
      [1, 10_000],
      [2, 10_000],
    ])
  })

  it('says when there are too many', async () => {
    const rows = passportOf([...shortIds, 'login-1'])
    const body = { error: 'invalid_request', message: 'passport rows must be an array' }
    expect(await save({ version: 1, rows })).toEqual({ status: 400, body })
  })
})

it('after "Stop all agents" a kept row is a conflict with the very version that the client named', async () => {
  await save(allowed)
  const { status } = await server.send(server.sessionToken, 'POST', '/api/agent/v1/stop-all', { version: 1 })
  expect(status).toBe(200)
  const rows = [...allowed.rows, rowOf('vault home never')]
  // The base is the newest version, so it is not out of date. The conflict comes from the kept
  // row, whose grant was ended by the stop; the added refusal alone would be accepted.
  expect(await save({ version: 1, rows, baseVersion: 1 })).toEqual({ status: 409, body: responses.save.conflict })
})

// Last, since it makes the session too old for the other tests.
it('takes a fresh sign-in for more access', async () => {
  const { old, fresh } = server.anOldAndAFreshSession()
  // Without a passport before it, any row that allows something is a widening. The refusal leaves
  // no version behind, so the same body is accepted next without a base.
  expect(await save(allowed, old)).toEqual({ status: 401, body: responses.reauth })
  expect(await save(allowed, fresh)).toMatchObject({ status: 201 })
})

it('without accounts there are no passports', async () => {
  const plain = await startTestServer()
  // Reading gives an empty list instead of an error, so a client can ask without knowing how the
  // server is set up. Only the save is answered as not found.
  const [list, saved] = [await plain.send('GET', path()), await plain.send('POST', path(), { body: allowed })]
  expect([list.status, list.body]).toEqual([200, { version: 1, records: [] }])
  expect([saved.status, saved.body]).toEqual([404, { error: 'not_found' }])
  await plain.stop()
})
