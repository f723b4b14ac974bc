/*
 * Sends requests to a running server to check which caller may use which machine route, and what
 * each gets back. One server and one enrolled machine serve all tests but the last, so a test that
 * revoked this machine would break those after it. The first test takes back only its grant, which
 * leaves the token working for the others.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer } from '../../../test/test-server.ts'
import { startAgentServer } from '../test/agent-server.ts'
import { aGrantRequest, aPublicKeyRecord } from './test/ada-with-machines.ts'

let server: Awaited<ReturnType<typeof startAgentServer>>
let machine: { machineUid: string; token: string }
beforeAll(async () => {
  server = await startAgentServer()
  const publicKeyRecord = aPublicKeyRecord({ ownerUserId: server.accountId })
  const body = { environment: 'build', label: 'Build server', publicKeyRecord }
  const enrolled = await server.send(server.sessionToken, 'POST', '/api/machines', body)
  expect(enrolled.status).toBe(201)
  // The answer to the enrolment is the only place to get the token from, as the server stores no
  // more than a digest of its secret.
  machine = enrolled.body
})
afterAll(() => server.stop())

const notForMachines = { error: 'forbidden_principal', message: "this credential can't use this route" }

it('an owner grants a machine one secret, sees its use, and takes the secret back', async () => {
  const owner = (method: string, path: string, body?: object) => server.send(server.sessionToken, method, path, body)
  const grantPath = `/api/machines/${machine.machineUid}/grants/login-1`
  const request = aGrantRequest(machine.machineUid, { ownerUserId: server.accountId })
  expect(await owner('PUT', grantPath, request)).toEqual({
    status: 200,
    body: { machineUid: machine.machineUid, itemId: 'login-1', mode: 'allowed', generation: 1, dailyLimit: 50 },
  })

  const asked = { itemId: 'login-1', runId: 'run-1' }
  const used = await server.send(machine.token, 'POST', '/api/machine/v1/use', asked)
  expect(used).toMatchObject({ status: 200, body: { generation: 1, item: { id: 'login-1' } } })
  // A function, so that the same handle can be reported twice. The second report finds a result in
  // the row and gets 409.
  const report = () =>
    server.send(machine.token, 'POST', `/api/machine/v1/use/${used.body.handle}/result`, { result: 'ok' })
  expect(await report()).toMatchObject({ status: 201, body: { receipt: { status: 'succeeded', signed: false } } })
  expect(await report()).toEqual({
    status: 409,
    body: { version: 1, error: 'result_already_recorded', message: 'result_already_recorded' },
  })
  expect((await owner('GET', '/api/machines')).body.records).toMatchObject([
    { machineUid: machine.machineUid, label: 'Build server', lastUsedChannel: 'machine' },
  ])

  expect(await owner('DELETE', grantPath)).toEqual({ status: 200, body: { revoked: true } })
  // The token still works, so this is 403 and not 401: usable no longer finds a grant that isn't
  // revoked, and the use is refused as if there had never been one.
  expect(await server.send(machine.token, 'POST', '/api/machine/v1/use', asked)).toMatchObject({
    status: 403,
    body: { error: 'use_refused' },
  })
})

it.each([
  ['the health probe', 'GET', '/healthz'],
  ['a preflight', 'OPTIONS', '/api/machine/v1/use'],
  ['the public keys of receipts', 'GET', '/api/agent/v1/receipt-keys'],
  ['the list of machines', 'GET', '/api/machines'],
  ["the agents' own uses", 'POST', '/api/agent/v1/use'],
  ['an unknown path', 'GET', '/nowhere'],
])('a machine gets nothing at %s', async (_where, method, path) => {
  expect(await server.send(machine.token, method, path)).toEqual({ status: 403, body: notForMachines })
  // Id and secret stay right and only the environment differs from the machine's row. That fails
  // authentication, so the answer is 401, while the real token is recognised and gets 403 for the
  // route.
  const wrong = machine.token.replace('_build_', '_test_')
  expect(await server.send(wrong, method, path)).toMatchObject({ status: 401, body: { error: 'unauthorised' } })
})

it("takes neither an agent nor the owner for a machine, and no machine in somebody else's name", async () => {
  const agent = server.anAgent()
  for (const bearer of [agent.credential, server.sessionToken]) {
    // Both credentials are good but of the wrong kind. The empty body would fail validation too,
    // so the 403 shows that the kind of caller is what gets refused.
    expect(await server.send(bearer, 'POST', '/api/machine/v1/use', {})).toEqual({ status: 403, body: notForMachines })
  }
  expect(await server.send(agent.credential, 'POST', '/api/machines', {})).toMatchObject({ status: 403 })

  // The token is the one that works elsewhere; what is wrong is the header, which names a user
  // other than the machine's owner.
  const headers = { authorization: `Bearer ${machine.token}`, 'x-orvane-tavra-user': 'bob' }
  const answer = await fetch(`${server.url}/api/machine/v1/use`, { method: 'POST', headers, body: '{}' })
  expect(answer.status).toBe(401)
})

it('has no machines with the development token', async () => {
  // This server is separate from the shared one, so afterAll doesn't stop it and the test has to.
  const { send, stop } = await startTestServer()
  expect(await send('GET', '/api/machines')).toMatchObject({ status: 404 })
  await stop()
})
