/*
 * Calls the grant routes over HTTP, as an agent with its credential and as the owner with a
 * session token, and checks what each may see and change. One server and one store serve nearly
 * all tests, so each test enrols its own agents or uses new grant ids instead of relying on an
 * empty store. Where an answer alone proves too little, the tests look into the store or at the
 * grant's binding.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startTestServer } from '../../../../test/test-server.ts'
import { query } from '../../../database/query.ts'
import { type Agent, startAgentServer } from '../../test/agent-server.ts'
import { aGrant } from '../../test/records.ts'

const GRANTS = '/api/agent/grants'

let server: Awaited<ReturnType<typeof startAgentServer>>
beforeAll(async () => {
  server = await startAgentServer()
})
afterAll(() => server.stop())

const asOwner = (method: string, path: string, body?: unknown) => server.send(server.sessionToken, method, path, body)
const asAgent = ({ credential }: Agent, method: string, path: string) => server.send(credential, method, path)
/**
 * Goes through the list route, which shows grants without binding them, so a test can call it at
 * any point without changing who holds a grant.
 */
const idsSeenBy = async (agent: Agent) =>
  (await asAgent(agent, 'GET', GRANTS)).body.records.map(({ id }: AccessGrant) => id)
const storedGrant = (id: string) => server.store.getAgentGrant(server.accountId, id)
/**
 * The random id keeps grants of different tests apart in the shared store, and the owner is the
 * account that the session token stands for.
 */
const ownedGrant = (over: Partial<AccessGrant>) => aGrant({ id: randomUUID(), ownerUserId: server.accountId, ...over })

const notFound = { status: 404, body: { error: 'not_found' } }
const invalid = (message: string) => ({ status: 400, body: { error: 'invalid_request', message } })
const wrongCaller = { status: 403, body: { error: 'forbidden_principal' } }

/** A second install of the agent's name that lives beside the first one, as only old databases have it. */
function besideIt({ agentId }: Agent): Agent {
  // Enrols under a name of its own first and is renamed by SQL afterwards. Both tables hold the
  // name, so both have to change. The returned object is the one from before the renaming; callers
  // need only its credential.
  const second = server.anAgent()
  for (const table of ['v1_agents', 'v1_agent_credentials']) {
    query(server.store.db, `UPDATE ${table} SET agent_id = ? WHERE agent_uid = ?`).run(agentId, second.agentUid)
  }
  return second
}

describe('an agent', () => {
  it('keeps a grant that it reads, and to the next install of its name the grant is missing', async () => {
    const first = server.anAgent()
    const second = besideIt(first)
    const { grantId } = first
    expect(await idsSeenBy(first)).toEqual([grantId])
    // Only reading the grant itself binds it.
    expect(await idsSeenBy(second)).toEqual([grantId])

    // This read binds the grant to the first install. From here on the second gets a 404 and an
    // empty list, although its name still matches, while the first can repeat its read with the
    // same result.
    const read = await asAgent(first, 'GET', `${GRANTS}/${grantId}`)
    expect(read).toMatchObject({ status: 200, body: { record: { id: grantId, effectiveMode: 'allowed' } } })
    expect(await asAgent(second, 'GET', `${GRANTS}/${grantId}`)).toEqual(notFound)
    expect(await idsSeenBy(second)).toEqual([])
    expect(await asAgent(first, 'GET', `${GRANTS}/${grantId}`)).toEqual(read)
  })

  it("can't tell another agent's grant from a missing one, and doesn't take it", async () => {
    const [agent, other] = [server.anAgent(), server.anAgent()]
    expect(await asAgent(agent, 'GET', `${GRANTS}/${other.grantId}`)).toEqual(notFound)
    expect(await asAgent(agent, 'GET', `${GRANTS}/missing`)).toEqual(notFound)
    // The names are compared before the grant is bound, so a read under another name stops early
    // and leaves the grant free for its own agent.
    expect(server.agentCredentials.grantBoundTo(server.accountId, other.grantId)).toBeNull()
  })

  it('never learns which installs there are', async () => {
    const agent = server.anAgent()
    // Without this read there would be no binding, and the owner's list below would have none to
    // show.
    await asAgent(agent, 'GET', `${GRANTS}/${agent.grantId}`)
    const { body } = await asAgent(agent, 'GET', GRANTS)
    expect(Object.keys(body)).toEqual(['records'])
    expect((await asOwner('GET', GRANTS)).body.bindings).toMatchObject({ [agent.grantId]: agent.agentUid })
  })

  it.each([
    ['PUT', (id: string) => `${GRANTS}/${id}`],
    ['POST', (id: string) => `${GRANTS}/${id}/revoke`],
    ['POST', (id: string) => `${GRANTS}/${id}/reserve`],
    ['GET', (id: string) => `/api/agent/v1/passports/${id}/access`],
  ])('may not %s what only the owner decides', async (method, pathOf) => {
    const agent = server.anAgent()
    // The path for passports gets a grant's id too. That makes no difference, because the agent is
    // turned away for what it is, whatever the id names.
    expect(await asAgent(agent, method, pathOf(agent.grantId))).toMatchObject(wrongCaller)
  })
})

describe('the owner', () => {
  it('sees what a grant is worth over all installs of its name', async () => {
    const agent = server.anAgent()
    const read = async (grantId: string) => (await asOwner('GET', `${GRANTS}/${grantId}`)).body.record
    const never = ownedGrant({ agentId: 'never-enrolled' })
    // Stored directly, for an agent name that no install has. With no install to judge by, the
    // labels say "unknown" instead of allowing or refusing.
    server.store.putAgentGrant(server.accountId, never)
    const unknown = { accessDecision: 'unknown', accessReason: 'install_context_required' }
    expect(await read(never.id)).toEqual({
      ...never,
      effectiveMode: 'unknown',
      ...unknown,
      hasItemExceptions: false,
      itemExceptionsTruncated: false,
    })

    expect(await read(agent.grantId)).toMatchObject({ effectiveMode: 'allowed', accessReason: 'grant' })
    // The grant itself isn't touched. Only its install ends, and the same read turns from
    // "allowed" to "never".
    agent.revoke()
    expect(await read(agent.grantId)).toMatchObject({ effectiveMode: 'never', accessReason: 'install_retired' })
  })

  it('writes a grant back as it was read, narrows it and revokes it', async () => {
    const { agentId } = server.anAgent()
    const grant = ownedGrant({ agentId, category: undefined, approvalMode: 'per_use' })
    const path = `${GRANTS}/${grant.id}`
    // JSON drops the undefined category, so this is the grant as the server receives it and sends
    // it back.
    const stored = JSON.parse(JSON.stringify(grant))
    expect(await asOwner('PUT', path, { record: grant })).toEqual({ status: 200, body: { record: stored } })

    const { record: seen } = (await asOwner('GET', path)).body
    // Carries along the labels of the answer that was read. They are gone from the expected
    // record, as is categoryApprovalRequired, and only maxUses and the revision have changed.
    const narrowed = { ...seen, categoryApprovalRequired: true, maxUses: 2, revision: 2 }
    expect(await asOwner('PUT', path, { record: narrowed, ifRevision: 1 })).toEqual({
      status: 200,
      body: { record: { ...stored, maxUses: 2, revision: 2 } },
    })
    // The store is at revision 2 by now, so a write based on revision 1 is refused and told the
    // current one. The revocation below then makes it 3, which shows that the refused write didn't
    // count.
    expect(await asOwner('PUT', path, { record: { ...stored, maxUses: 1, revision: 2 }, ifRevision: 1 })).toEqual({
      status: 409,
      body: { error: 'revision_conflict', currentRevision: 2 },
    })
    const revoked = await asOwner('POST', `${path}/revoke`)
    expect(revoked).toMatchObject({ status: 200, body: { record: { status: 'revoked', revision: 3 } } })
    expect(await asOwner('POST', `${GRANTS}/missing/revoke`)).toEqual({ status: 403, body: { error: 'forbidden' } })
  })

  it.each([
    ['null', null, 'grant must be an object'],
    ['a list', [], 'grant must be an object'],
    ['a text', '"grant"', 'grant must be an object'],
    ['a record that is null', { record: null }, 'grant must be an object'],
    ['an unknown field', { record: { effective: 1 } }, 'unexpected record fields: effective'],
  ])('gets a 400 for %s in place of a grant', async (_about, body, message) => {
    expect(await asOwner('PUT', `${GRANTS}/new`, body)).toEqual(invalid(message))
    // The checks run before the store is written, so a refused body leaves nothing behind under
    // the id.
    expect(storedGrant('new')).toBeNull()
  })

  it('has no installs with the development token', async () => {
    // Needs a server of its own, which runs without agent credentials. The answer then has no
    // "bindings" at all, not an empty one.
    const plain = await startTestServer()
    expect(await plain.send('GET', GRANTS)).toMatchObject({ status: 200, body: { records: [] } })
    expect((await plain.send('GET', GRANTS)).body).not.toHaveProperty('bindings')
    await plain.stop()
  })

  it('sees nothing of an install that the account never had', async () => {
    // An unknown install gets an empty list with status 200, not a 404, since neither grants nor a
    // passport name a target for it.
    const answer = await asOwner('GET', '/api/agent/v1/passports/unknown/access')
    expect(answer).toEqual({ status: 200, body: { version: 1, records: [] } })
  })
})
