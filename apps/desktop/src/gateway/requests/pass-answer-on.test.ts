/*
 * Lets a fake provider misbehave, stall or break off, and checks what the app receives, what the
 * provider notices and what the activity records. Most cases replace provider.answer after
 * connecting, then send a call through the gateway. Promises that a case resolves itself hold an
 * answer open at a chosen point, so the order of events doesn't hang on delays.
 */
import type { ServerResponse } from 'node:http'
import { expect, it, onTestFinished, vi } from 'vitest'
import { keyForms } from '../guards/secret-redactor.ts'
import { chunksOfGuesses, GUESSES, repeatInstructions, TWO_KEYS } from '../guards/test/repeated-guesses.ts'
import { aGateway, CHAT, CHAT_ROUTE, MESSAGES, TO_CLAUDE } from '../test/a-gateway.ts'
import { aLendingVault, KEY } from '../test/a-lending-vault.ts'
import { answerAsProvider, sendPieces } from '../test/provider-answers.ts'

const AN_HOUR_MS = 3_600_000

// The last column says whether the app may try the same call again.
it.each<[string, (response: ServerResponse) => unknown, string, boolean]>([
  ['redirects', (to) => to.writeHead(302, { location: 'https://example.org' }).end(KEY), 'provider_refused', false],
  ['refuses the key', (to) => to.writeHead(401).end(KEY), 'provider_refused', false],
  ['is busy', (to) => to.writeHead(529).end(KEY), 'provider_refused', true],
  ['sends a page', (to) => to.writeHead(200, { 'content-type': 'text/html' }).end(KEY), 'unsupported_response', false],
  ['hangs up', (to) => to.destroy(), 'provider_unavailable', true],
])('counts a call whose provider %s', async (_what, misbehave, code, mayRetry) => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = (_request, response) => misbehave(response)
  const answer = await app.send(CHAT_ROUTE, CHAT)
  // Whatever the provider's own status, the app sees 502. The bodies hold the key, so comparing
  // the whole text also shows that nothing of them was passed on.
  expect([answer.status, await answer.text()]).toEqual([502, JSON.stringify({ error: code })])
  expect(answer.headers.get('x-tavra-operation')).toBeTruthy()
  // No header means that the app may try again. By isFinal, 302 and 401 are final because they are
  // below 500 and not among the exceptions, while 529 is not.
  expect(answer.headers.get('x-should-retry')).toBe(mayRetry ? null : 'false')
  expect(gateway.apps()).toMatchObject([{ requests: 1 }])
})

it.each<[string, string, string | null]>([
  ['how long a busy provider wants it to wait', '20', '20'],
  ['nothing else that a provider says there', KEY, null],
])('tells an app %s', async (_what, sent, passedOn) => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = (_request, response) => response.writeHead(429, { 'retry-after': sent }).end()
  // Only one to four digits are passed on: '20' fits, while the key doesn't and leaves the header
  // out.
  expect((await app.send(CHAT_ROUTE, CHAT)).headers.get('retry-after')).toBe(passedOn)
})

it('cuts an answer that breaks off, so that nobody takes half of it for the whole', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  const begun = Promise.withResolvers<void>()
  provider.answer = async (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.write('data: {}\n\n')
    // The provider breaks off only after the app has its status 200. By then no error status can
    // be sent any more, so a cut connection is the only sign of failure left.
    await begun.promise
    response.destroy()
  }
  const answer = await app.send(CHAT_ROUTE, CHAT)
  expect(answer.status).toBe(200)
  begun.resolve()
  await expect(answer.text()).rejects.toThrow()
})

it('takes every form of the key out of an answer, however it is cut', async () => {
  const { provider, connect } = await aGateway()
  // Each cut of each form is a call of its own, so the daily limit has to leave room for them.
  const app = await connect({ dailyRequests: 1000 })
  for (const form of keyForms(KEY)) {
    // The cuts move by three characters. At 0 the first piece is just the opening quote and the
    // whole form follows in the second; later cuts split the form between the two, so the redactor
    // has to recognise it across chunks.
    for (let cut = 0; cut <= form.length; cut += 3) {
      provider.answer = (_request, response) => {
        response.writeHead(200, { 'content-type': 'application/json' })
        return sendPieces(response, [`"${form.slice(0, cut)}`, `${form.slice(cut)}"`])
      }
      expect(await (await app.send(CHAT_ROUTE, CHAT)).text()).toBe('"[redacted]"')
    }
  }
})

it('cuts the answer to an app that guesses in the same places, whatever the key is', async () => {
  const answers = TWO_KEYS.map(async (key) => {
    const { origin, connect } = await aGateway({ vault: aLendingVault(key), upstream: repeatInstructions })
    const { token } = await connect()
    return chunksOfGuesses(Number(new URL(origin).port), token)
  })
  const [one, other] = await Promise.all(answers)
  // Without this, two empty results would count as equal.
  expect(one!.length).toBeGreaterThan(GUESSES.length)
  expect(one).toBe(other)
})

it('passes an event on when it comes', async () => {
  const { provider, connect } = await aGateway()
  const app = await connect()
  const rest = Promise.withResolvers<void>()
  provider.answer = async (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.write('data: {"is it":"so?"}\n\n')
    // The answer stays open until the event has been read. If the gateway held events back until
    // the end, the read below would never finish.
    await rest.promise
    response.end()
  }
  const { body } = await app.send(CHAT_ROUTE, CHAT)
  const reader = body!.getReader()
  expect(Buffer.from((await reader.read()).value!).toString()).toBe('data: {"is it":"so?"}\n\n')
  rest.resolve()
  expect((await reader.read()).done).toBe(true)
})

it('ends a call at its provider when the app leaves, and when it takes too long', async () => {
  // Only these two are faked, so that the hour can be skipped while sockets and other timers go on
  // as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { provider, connect } = await aGateway({ timeoutMs: AN_HOUR_MS })
  const app = await connect()
  const left = vi.fn()
  // Nothing is ever answered, so a close of the response is how the provider learns that its call
  // was ended. The count goes to 1 when the app leaves and to 2 at the time limit.
  provider.answer = (_request, response) => new Promise(() => response.once('close', left))
  const leaving = new AbortController()
  const call = app.send(CHAT_ROUTE, CHAT, { signal: leaving.signal })
  await expect.poll(() => provider.requests).toHaveLength(1)
  leaving.abort()
  await expect(call).rejects.toThrow()
  await expect.poll(() => left).toHaveBeenCalledTimes(1)
  const late = app.send(CHAT_ROUTE, CHAT)
  await expect.poll(() => provider.requests).toHaveLength(2)
  vi.advanceTimersByTime(AN_HOUR_MS)
  expect((await late).status).toBe(502)
  await expect.poll(() => left).toHaveBeenCalledTimes(2)
})

it.each([
  ['before the answer begins', false],
  ['in the middle of the answer', true],
])('records no failure of the provider when the app leaves %s', async (_when, hasBegun) => {
  const { gateway, provider, arrived, connect } = await aGateway()
  const app = await connect()
  provider.answer = (_request, response) => {
    if (hasBegun) response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {}\n\n')
    return new Promise(() => {})
  }
  const leaving = new AbortController()
  // Reading the text belongs to the call: once the headers are there, send has already resolved,
  // and leaving shows only as a failure of the body.
  const call = app.send(CHAT_ROUTE, CHAT, { signal: leaving.signal }).then((answer) => answer.text())
  await expect.poll(() => provider.requests).toHaveLength(1)
  // In the second case, leaving has to wait until the headers are out, or it could turn into the
  // first case.
  await expect.poll(() => arrived[0]!.headersSent).toBe(hasBegun)
  leaving.abort()
  await expect(call).rejects.toThrow()
  // The row says 423 and not 502, which would put the blame on the provider.
  await expect.poll(() => gateway.activity()).toMatchObject([{ status: 423 }])
})

it('takes a call as done when the app leaves with the last event, before the answer has ended', async () => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect({ dailySpendCents: 100 })
  provider.answer = (request, response) => {
    // The end never comes.
    response.end = () => response
    return answerAsProvider(request, response)
  }
  const { body } = await app.send(MESSAGES, { ...TO_CLAUDE, stream: true })
  // Breaking out of the loop cancels the body and so closes the connection. The provider's end is
  // still outstanding then, and passAnswerOn accepts the closed response only because the meter
  // has seen the last event.
  for await (const chunk of body!) if (Buffer.from(chunk).includes('message_stop')) break
  await expect.poll(() => gateway.activity()).toMatchObject([{ status: 200, reason: 'spend_settled' }])
})

it('cuts an answer at a lock', async () => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = (_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).write('data: {}\n\n')
    return new Promise(() => {})
  }
  const answer = await app.send(CHAT_ROUTE, CHAT)
  // The status 200 is already with the app, so the lock can only show as a body that breaks off.
  gateway.lock()
  await expect(answer.text()).rejects.toThrow()
})
