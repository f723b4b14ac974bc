/*
 * Follows calls from the app to the provider and compares both sides: which body, path and headers
 * arrive, and which calls are turned down before the provider hears of them. The fake provider
 * keeps its requests, so the cases can look for the lent key there and for the absence of what the
 * app sent for itself.
 */
import { expect, it } from 'vitest'
import { ALL, aGateway, CHAT, CHAT_ROUTE, MESSAGES } from '../test/a-gateway.ts'
import { aLendingVault, KEY } from '../test/a-lending-vault.ts'
import { AI_CLIENTS } from '../test/ai-clients.ts'

it.each(AI_CLIENTS)('answers %s', async (_what, ask, answer) => {
  const { provider, origin, connect } = await aGateway()
  const { token } = await connect(ALL)
  expect(await ask({ url: origin, token })).toEqual(answer)
  expect(JSON.stringify(provider.requests)).toContain(KEY)
  // The token is only for the gateway; the provider gets the key in its place.
  expect(JSON.stringify(provider.requests)).not.toContain(token)
})

it('sends the provider the same body, and headers of its own', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  // The odd blanks and the 1.0 would be lost if the body were parsed and written again, since 1.0
  // would come out as 1.
  const body = '{ "model" : "claude-opus-5", "stream": true, "n": 1.0 }'
  const headers = { 'x-api-key': 'of the app', 'anthropic-beta': 'files', cookie: 'a=b' }
  // The query is accepted on this route but doesn't reach the provider, whereas the chat route
  // below refuses the same query.
  const answer = await app.send('/anthropic/messages?beta=true', body, { headers })
  expect(Object.fromEntries(answer.headers)).toMatchObject({
    'content-type': 'text/event-stream',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    'x-tavra-operation': expect.stringMatching(/^\d{4}-\d{2}-\d{2}:[0-9a-f-]{36}$/),
  })
  const [sent] = provider.requests
  expect(sent).toMatchObject({ path: MESSAGES, body })
  expect(sent!.headers).toMatchObject({
    'x-api-key': KEY,
    'anthropic-version': '2023-06-01',
    accept: 'text/event-stream',
    'accept-encoding': 'identity',
  })
  // Two checks, because a single negated one with both names would already pass if just one of
  // them were missing.
  expect(Object.keys(sent!.headers)).not.toEqual(expect.arrayContaining(['cookie']))
  expect(Object.keys(sent!.headers)).not.toEqual(expect.arrayContaining(['anthropic-beta']))
})

it('sends a key without the blanks that were pasted with it', async () => {
  const { provider, connect } = await aGateway({ vault: aLendingVault(` ${KEY}\t`) })
  const app = await connect()
  await app.send(CHAT_ROUTE, CHAT)
  expect(provider.requests).toMatchObject([{ headers: { authorization: `Bearer ${KEY}` } }])
})

// 'constructor' is a name that plain objects inherit, so looking up a provider without care would
// find something there. The empty list is valid JSON, yet it is refused like broken JSON because a
// call needs an object.
it.each<[string, string, string | object, string | undefined, string]>([
  ['a query', `${CHAT_ROUTE}?beta=true`, CHAT, undefined, 'unsupported_route'],
  ['another way to write a path', '/openai//chat/completions', CHAT, undefined, 'unsupported_route'],
  ['a provider that nobody knows', '/constructor/messages', CHAT, undefined, 'unsupported_route'],
  ['a provider that isn’t allowed', '/openrouter/chat/completions', CHAT, undefined, 'provider_not_allowed'],
  ['something else than JSON', CHAT_ROUTE, CHAT, 'text/plain', 'json_required'],
  ['broken JSON', CHAT_ROUTE, '{', undefined, 'invalid_json'],
  ['a list', CHAT_ROUTE, [], undefined, 'invalid_json'],
])('refuses %s, and asks no provider', async (_what, path, body, type, code) => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  const answer = await app.send(path, body, type ? { headers: { 'content-type': type } } : {})
  expect(await answer.json()).toEqual({ error: code })
  expect(provider.requests).toEqual([])
})

it('takes a body of exactly a megabyte', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  // Blanks after the JSON keep it valid while filling it up to 2 ** 20. One more blank then tips
  // it over to 413.
  const body = JSON.stringify(CHAT).padEnd(2 ** 20)
  expect((await app.send(CHAT_ROUTE, body)).status).toBe(200)
  expect(provider.requests[0]!.body).toBe(body)
  expect((await app.send(CHAT_ROUTE, `${body} `)).status).toBe(413)
})
