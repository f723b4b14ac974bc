/*
 * Checks who gets past the front door of the gateway and how refusals reach the sender. Requests
 * are made with node:http instead of the helper's own send, which gives control over the host and
 * origin headers, over writing a body in pieces and over the reuse of sockets.
 */
import { once } from 'node:events'
import { Agent, request as httpRequest } from 'node:http'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import { aGateway, CHAT_ROUTE } from '../test/a-gateway.ts'

it.each<[string, { method?: string; headers?: Record<string, string> }, number]>([
  ['a page of the browser', { headers: { origin: 'https://example.org' } }, 403],
  ['a name that leads here', { headers: { host: 'localhost' } }, 403],
  ['a request that only reads', { method: 'GET' }, 403],
  ['no token', { headers: { authorization: '' } }, 401],
  ['a token of somebody else', { headers: { authorization: `Bearer ${'a'.repeat(43)}` } }, 401],
])('refuses %s', async (_what, changes, status) => {
  const { gateway, origin, connect } = await aGateway()
  const { token } = await connect()
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json', ...changes.headers }
  // The merged headers come after the changes, or a case that changes one header would lose the
  // others, and its refusal could have another cause.
  const sent = httpRequest(`${origin}${CHAT_ROUTE}`, { method: 'POST', ...changes, headers }).end()
  const [answer] = await once(sent, 'response')
  const isToken = status === 401
  expect([answer.statusCode, JSON.parse(await text(answer))]).toEqual([
    status,
    { error: isToken ? 'app_unauthorized' : 'local_app_only' },
  ])
  expect(answer.headers['x-should-retry']).toBe(isToken ? 'false' : undefined)
  // These refusals happen before a connection is known, so they leave no row in the activity.
  expect(gateway.activity()).toEqual([])
})

it.each(['keep-alive', 'close'])('tells an app that is still sending why it is refused (%s)', async (connection) => {
  const { origin, connect } = await aGateway()
  const { token } = await connect()
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json', connection }
  const request = httpRequest(`${origin}${CHAT_ROUTE}`, { method: 'POST', headers })
  // Listening starts before the first write, since the answer may arrive while the body is still
  // being sent.
  const answered = once(request, 'response')
  // With the answer, the connection ends, whatever is still on its way.
  request.on('error', () => {})
  // Eight pieces of 1 MiB pass the limit early, and the pauses let the refusal arrive while more
  // is being written.
  for (let sent = 0; sent < 8; sent++) {
    request.write(Buffer.alloc(2 ** 20, ' '))
    await wait(2)
  }
  request.end()
  const [answer] = await answered
  expect([answer.statusCode, await text(answer)]).toEqual([413, '{"error":"request_too_large"}'])
})

it('takes the next call of an app that has sent too much', async () => {
  const { origin, connect } = await aGateway()
  const { token } = await connect()
  // With a single socket, the second call of each pair has to wait until the agent is done with
  // the first.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  onTestFinished(() => agent.destroy())
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  async function send(body: string) {
    const [answer] = await once(
      httpRequest(`${origin}${CHAT_ROUTE}`, { method: 'POST', headers, agent }).end(body),
      'response',
    )
    // An answer that nobody reads would hold the only socket, and the next call would wait for
    // ever.
    answer.resume()
    return answer.statusCode
  }
  // The 2 MiB body is refused with 413, and the small one right behind it must still get 200. Ten
  // rounds give a problem of timing more chances to show.
  for (let n = 0; n < 10; n++) expect(await Promise.all([send(' '.repeat(2 ** 21)), send('{}')])).toEqual([413, 200])
})
