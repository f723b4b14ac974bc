/*
 * Runs the browser client against a real HTTP server on the loopback address. The server records
 * each request in `calls` and replies with whatever `answer` holds at that moment. Both are
 * shared, so order counts: the first test relies on an empty `calls`, and the second empties it
 * before counting. The tests of refused addresses and of waiting need no server, and the latter
 * runs on a clock of its own.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type BrowserAnswer, createBrowserClient, waitForOwner } from './browser-client.ts'

/** Stands at the address of the command, and answers what the test says. */
const calls: unknown[] = []
let answer = (response: ServerResponse): unknown => response.end('{"ok":true}')
const server = createServer(async (request, response) => {
  const { method, url, headers } = request
  // The entry is added only once the body has been read, so requests sent together can be recorded
  // in any order.
  calls.push([method, url, headers['content-type'], await json(request)])
  answer(response)
})
let baseUrl: string
beforeAll(async () => {
  // Port 0 takes any free port, so the address is known only after "listening".
  await once(server.listen(0, '127.0.0.1'), 'listening')
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => void server.close())

it('sends the five operations as the PC expects them, whatever path the address has', async () => {
  const browser = createBrowserClient({ baseUrl: `${baseUrl}/openai` })
  // All five are on their way before the first is awaited.
  const asked = [
    browser.open('https://shop.example/'),
    browser.read(),
    browser.click('e7'),
    browser.type('e8', 'red shoes'),
    browser.close(),
  ]
  for (const call of asked) expect(await call).toEqual({ ok: true })
  const sent = (operation: string, input: object) => [
    'POST',
    `/tavra-browser/v1/${operation}`,
    'application/json',
    input,
  ]
  // `arrayContaining` ignores order but also lets extra entries pass, hence the count.
  expect(calls).toHaveLength(5)
  expect(calls).toEqual(
    expect.arrayContaining([
      sent('open', { url: 'https://shop.example/' }),
      sent('read', {}),
      sent('click', { id: 'e7' }),
      sent('type', { id: 'e8', text: 'red shoes' }),
      sent('close', {}),
    ]),
  )
})

it('a refusal is an answer; whatever isn’t from the PC is a failure', async () => {
  const browser = createBrowserClient({ baseUrl })
  // The client goes by the body and not by the status: a boolean `ok` makes even a 410 an answer.
  answer = (response) => response.writeHead(410).end('{"ok":false,"code":"GRANT_EXPIRED","ended":true}')
  expect(await browser.read()).toEqual({ ok: false, code: 'GRANT_EXPIRED', ended: true })

  const asleep = "tavra is locked or offline on the owner's PC"
  answer = (response) =>
    response.writeHead(503).end(JSON.stringify({ error: { message: asleep, type: 'tavra_agent_error' } }))
  await expect(browser.read()).rejects.toThrow(new Error(asleep))

  // The first has no `tavra_agent_error` type, so its message isn't passed on. Text that isn't
  // JSON is treated like `null`.
  const others = ['{"error":{"message":"locked"}}', 'null', '[]', '{"ok":1}', 'no JSON', '']
  for (const body of others) {
    answer = (response) => response.writeHead(200, { location: '/' }).end(body)
    await expect(browser.read()).rejects.toThrow("something that isn't a Tavra browser answer")
  }
  // Following a 307 would repeat the POST at the new path and leave two entries here instead of
  // one.
  calls.length = 0
  answer = (response) => response.writeHead(307, { location: '/elsewhere' }).end()
  await expect(browser.read()).rejects.toThrow()
  expect(calls).toHaveLength(1)
})

it.each([
  ['nowhere', 'baseUrl must be the tavra-agent address'],
  ['https://127.0.0.1:4000', 'tavra-agent only listens on this machine'],
  ['http://pc.example:4000', 'tavra-agent only listens on this machine'],
])('the address %s is refused before anything is sent', (address, message) => {
  expect(() => createBrowserClient({ baseUrl: address })).toThrow(new TypeError(message))
})

it('waits while the owner is asked, for as long as the PC says and two minutes at most', async () => {
  const asks = (retryAfterMs?: unknown) => ({ ok: false, code: 'NEEDS_OWNER', retryAfterMs }) as BrowserAnswer
  let time = 0
  const waits: number[] = []
  // Time moves only by what is slept, so two minutes pass at once.
  const clock = {
    now: () => time,
    sleep: async (ms: number) => {
      waits.push(ms)
      time += ms
    },
  }
  const answers = [asks(50), asks(3000), asks(60_000), asks(), asks(0), asks('soon'), { ok: false, code: 'SIGNING_IN' }]
  expect(await waitForOwner(async () => answers.shift()!, clock)).toEqual({ ok: false, code: 'SIGNING_IN' })
  // 50 is raised to 500 and 60,000 cut to 10,000. A missing value, 0 and "soon" all fall back to
  // 2000.
  expect(waits).toEqual([500, 3000, 10_000, 2000, 2000, 2000])

  time = 0
  expect(await waitForOwner(async () => asks(10_000), clock)).toEqual(asks(10_000))
  // Twelve waits of 10,000 reach the deadline exactly, and the thirteenth answer is returned
  // although it still asks.
  expect(time).toBe(120_000)
})
