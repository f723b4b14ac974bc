/*
 * Makes calls through a whole gateway and then asks it for the usage, once for each form that the
 * question may take.
 */
import { expect, it } from 'vitest'
import { aGateway, CHAT, CHAT_ROUTE } from '../test/a-gateway.ts'

it('answers an app with the calls that it asks for, newest first', async () => {
  const { connect } = await aGateway()
  const [app, other] = [await connect(), await connect()]
  const ids: (string | null)[] = []
  // The calls go one after another, and `unshift` puts the latest first, as the report does.
  for (let n = 0; n < 3; n++) ids.unshift((await app.send(CHAT_ROUTE, CHAT)).headers.get('x-tavra-operation'))
  const operations = ids.map((id) => ({ id, chargedNanos: null, settled: true }))
  // An operation's id begins with its day.
  const day = ids[0]!.slice(0, 10)
  const used = { day, cap: { kind: 'requests', limit: 100 }, used: 3, remaining: 97 }
  const usage = async (body: string, from = app) => (await from.send('/tavra/usage', body)).json()
  expect(await usage('')).toEqual({ ...used, operations })
  expect(await usage('{"ids":[]}')).toEqual({ ...used, operations })
  expect(await usage(JSON.stringify({ ids: [ids[1]] }))).toEqual({ ...used, operations: [operations[1]] })
  // Both connections share one app's count, but neither sees the other's operations.
  expect(await usage('', other)).toEqual({ ...used, operations: [] })
  // The last body has 4,098 bytes with its quotes, two too many.
  for (const body of ['[]', '{"ids":["x"]}', '{"ids":[],"app":1}', '{"ids":{}}', '{', `"${'x'.repeat(4096)}"`]) {
    expect(await usage(body)).toEqual({ error: 'invalid_usage_request' })
  }
})
