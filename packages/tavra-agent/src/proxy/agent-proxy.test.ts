/*
 * Sends real local requests through the proxy to a relay and a PC that are played in the same
 * process. `start` brings up both sides and registers how to stop them, and a test then replaces
 * `relay.join` or `relay.meet` to make the relay misbehave. The tests follow a call through its
 * life: what is forwarded and what is withheld, which refusal the caller reads, how slow readers
 * hold up writers, and what happens when one side breaks off.
 */
import { createHash, randomBytes } from 'node:crypto'
import { type EventEmitter, once } from 'node:events'
import { type IncomingMessage, type RequestListener, request } from 'node:http'
import { connect } from 'node:net'
import { buffer, json, text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import Anthropic from '@anthropic-ai/sdk'
import OpenAI from 'openai'
import { afterEach, expect, it } from 'vitest'
import { aRelayAndPc, BEARER } from '../../test/played-relay.ts'
import { type AgentProxyOptions, createAgentProxy } from './agent-proxy.ts'

const MIB = 1024 * 1024
const stops: (() => unknown)[] = []
afterEach(async () => {
  // `splice` empties the list for the next test. In reverse, the proxy closes before the relay
  // that it uses.
  for (const stop of stops.splice(0).reverse()) await stop()
})

/**
 * `answer` plays the PC's server. The options come last, so a test can override anything set here.
 */
async function start(answer?: RequestListener, options: Partial<AgentProxyOptions> = {}) {
  const played = await aRelayAndPc(answer)
  const { ticket, WebSocketImpl } = played
  const proxy = createAgentProxy({ ticket, WebSocketImpl, ...options })
  // Registered before listening, so a proxy that fails to start is closed too.
  stops.push(played.stop, proxy.close)
  const port = await proxy.listen()
  return { ...played, proxy, port, url: `http://127.0.0.1:${port}` }
}

const LOCKED = "tavra is locked or offline on the owner's PC"
const UNREACHABLE = "tavra-agent could not reach the owner's PC"
const refusal = (message: string) => ({ error: { message, type: 'tavra_agent_error' } })

it('a call reaches the PC as it is, but for the credentials: the ticket takes their place', async () => {
  let seen: unknown
  const { url, relay, ticket } = await start(async (request, response) => {
    const { method, url, headers } = request
    seen = { method, url, headers, body: await text(request) }
    response.writeHead(201, 'Made', { 'x-answer': 'yes', 'keep-alive': 'timeout=9' }).end('the answer')
  })
  const credentials = { authorization: 'Bearer own', 'x-api-key': 'own', 'api-key': 'own', cookie: 'own=1' }
  const headers = { ...credentials, 'content-type': 'application/json', 'x-other': 'kept' }
  const answer = await fetch(`${url}/openai/responses?x=1`, { method: 'PUT', headers, body: '{"a":1}' })

  expect([answer.status, answer.statusText, answer.headers.get('x-answer')]).toEqual([201, 'Made', 'yes'])
  // "keep-alive" concerns a single connection. The caller may see the proxy's own 60 seconds, but
  // not the PC's 9.
  expect(answer.headers.get('keep-alive')).not.toContain('9')
  expect(await answer.text()).toBe('the answer')
  expect(seen).toMatchObject({ method: 'PUT', url: '/openai/responses?x=1', body: '{"a":1}' })
  expect(seen).toMatchObject({ headers: { authorization: `Bearer ${BEARER}`, 'x-other': 'kept' } })
  // Each of the caller's credentials contains "own", so this finds them under whatever header they
  // might get through.
  expect(JSON.stringify(seen)).not.toContain('own')
  // One call makes one connection to the relay, under the ticket's route.
  expect(relay.paths).toEqual([`/v1/agent/${ticket.routeId}`])
})

it('the official libraries of OpenAI and Anthropic, and OpenCode, call the routes that the PC knows', async () => {
  const paths: string[] = []
  const { url } = await start(async (request, response) => {
    paths.push(request.url!)
    const { stream } = (await json(request)) as { stream?: boolean }
    response.setHeader('content-type', stream ? 'text/event-stream' : 'application/json')
    response.end(stream ? 'data: {"choices":[]}\n\ndata: [DONE]\n\n' : '{"content":[],"output":[]}')
  })
  const openai = new OpenAI({ apiKey: 'unused', baseURL: `${url}/openai` })
  const messages: [{ role: 'user'; content: string }] = [{ role: 'user', content: 'Hello' }]
  await openai.chat.completions.create({ model: 'm', messages })
  await openai.responses.create({ model: 'm', input: 'Hello' })
  const chunks = await openai.chat.completions.create({ model: 'm', messages, stream: true })
  // `[DONE]` ends the stream and isn't a chunk itself.
  for await (const chunk of chunks) expect(chunk).toEqual({ choices: [] })
  // The Anthropic library adds `/v1/messages` on its own. Both base addresses must still end at
  // the same route of the PC.
  for (const baseURL of [`${url}/anthropic`, url]) {
    const anthropic = new Anthropic({ apiKey: 'unused', baseURL })
    await anthropic.messages.create({ model: 'm', max_tokens: 10, messages })
    await anthropic.beta.messages.create({ model: 'm', max_tokens: 10, messages })
  }
  // As OpenCode writes it.
  await fetch(`${url}/anthropic/messages?beta=true`, { method: 'POST', body: '{}' })
  // Two base addresses with two calls each, and the one of OpenCode, make five. The query
  // `?beta=true` must be gone by then.
  expect(paths).toEqual([
    '/openai/chat/completions',
    '/openai/responses',
    '/openai/chat/completions',
    ...Array(5).fill('/anthropic/messages'),
  ])
})

// Browsers really send the text "null" as an origin, so the header's presence counts and not its
// value. The last two cases fail on the host, which must name this machine and the proxy's current
// port.
it.each([
  ['from a web page', { origin: 'null' }],
  ['for a picture in a web page', { 'sec-fetch-site': 'cross-site' }],
  ['for another host', { host: 'attacker.example' }],
  ['for another port', { host: 'localhost:1' }],
])('a request %s gets nothing, and the relay never hears of it', async (_where, headers) => {
  const { port, relay } = await start()
  const [answer] = await once(request({ port, host: '127.0.0.1', headers }).end(), 'response')
  expect(answer.statusCode).toBe(403)
  expect(await json(answer)).toEqual(refusal('tavra-agent only serves direct local requests'))
  // The check comes before the relay is contacted, so a page can't even cause a connection.
  expect(relay.paths).toEqual([])
})

type Played = Awaited<ReturnType<typeof aRelayAndPc>>
const IMPOSTOR = "tavra-agent refused: the owner's PC did not present the key named in the ticket"

// Each entry replaces what the relay does with the socket of a call. Close code 4404 stands for a
// PC that isn't there and gives 503, at once or after the first bytes. Other failures give 502,
// and only a wrong key gets a message of its own.
it.each<[string, (played: Played) => void, number, string]>([
  ['finds no PC at once', ({ relay }) => (relay.join = (s) => s.close(4404)), 503, LOCKED],
  [
    'finds no PC for the first bytes',
    ({ relay }) => (relay.join = (s) => s.once('message', () => s.close(4404))),
    503,
    LOCKED,
  ],
  ['closes for another reason', ({ relay }) => (relay.join = (s) => s.close(1011)), 502, UNREACHABLE],
  ['cuts the line', ({ relay }) => (relay.join = (s) => s.terminate()), 502, UNREACHABLE],
  ['sends text', ({ relay }) => (relay.join = (s) => s.send('hello')), 502, UNREACHABLE],
  ['sends too much at once', ({ relay }) => (relay.join = (s) => s.send(Buffer.alloc(MIB + 1))), 502, UNREACHABLE],
  ['sends something else than TLS', ({ relay }) => (relay.join = (s) => s.send(randomBytes(999))), 502, UNREACHABLE],
  ['says nothing', ({ relay }) => (relay.join = () => {}), 502, UNREACHABLE],
  ['plays the PC', ({ relay, playPc }) => (relay.join = playPc), 502, IMPOSTOR],
  ['holds back TLS 1.3', ({ relay, playOldPc }) => (relay.join = playOldPc), 502, UNREACHABLE],
])('when the relay %s, the caller hears why and nobody gets a byte of the request', async (what, play, status, why) => {
  // Only the silent relay needs the timeout. The others keep the default of 15 seconds, so that a
  // short timeout with the same 502 can't hide that their own failure went unnoticed.
  const played = await start(undefined, what === 'says nothing' ? { connectTimeoutMs: 500 } : {})
  play(played)
  // A large one: the caller is still sending when the answer comes.
  const answer = await fetch(played.url, { method: 'POST', body: Buffer.alloc(8 * MIB) })
  expect([answer.status, await answer.json()]).toEqual([status, refusal(why)])
  // The body is piped only after the PC's key has been checked, so there is nothing to catch
  // before that.
  expect(played.stolen).toEqual([])
})

it('a pin of the wrong length fits no key', async () => {
  const { ticket, WebSocketImpl } = await start()
  // One byte short. It has to be told as a wrong key, and not end as some other error with the
  // general message.
  const proxy = createAgentProxy({ ticket: { ...ticket, pin: ticket.pin.subarray(1) }, WebSocketImpl })
  stops.push(proxy.close)
  const answer = await fetch(`http://127.0.0.1:${await proxy.listen()}`)
  expect(await answer.json()).toEqual(refusal(IMPOSTOR))
})

it('a caller who reads only once everything is sent hears a refusal too', async () => {
  const { port, relay } = await start()
  relay.join = (socket) => socket.close(4404)
  const caller = connect(port, '127.0.0.1')
  caller.write(`POST / HTTP/1.1\r\nhost: 127.0.0.1:${port}\r\ncontent-length: ${20 * MIB}\r\n\r\n`)
  // Each write is awaited and nothing is read meanwhile. This ends only because the proxy goes on
  // taking in the body of a call that it has refused, and it holds back the end of its answer
  // until then. Closing earlier could lose the answer.
  for (let sent = 0; sent < 20; sent++) await new Promise((done) => caller.write(Buffer.alloc(MIB), done))
  expect(await text(caller)).toContain('503 Service Unavailable')
})

it('no call to a locked PC is told that the PC could not be reached', async () => {
  const { url, relay } = await start()
  relay.join = (socket) => socket.close(4404)
  // The relay's close can meet a call at different moments of its handshake. With a hundred at
  // once, a single one that ends in the general 502 fails the test.
  const answers = await Promise.all(Array.from({ length: 100 }, () => fetch(url, { method: 'POST', body: 'x' })))
  expect(answers.map(({ status }) => status)).toEqual(Array(100).fill(503))
})

it('no answer that breaks off looks whole, not even to an old client', async () => {
  let breakOff = () => {}
  const { port } = await start((_request, response) => {
    response.write('first')
    breakOff = () => response.destroy()
  })
  const caller = connect(port, '127.0.0.1')
  // Listens before anything is sent. `once` rejects when "error" comes first, which is how a reset
  // shows.
  const closed = once(caller, 'close')
  caller.once('data', () => breakOff())
  // HTTP 1.0 has no chunks, so without a length the end of the connection is the end of the
  // answer. Only a reset tells the caller that something is missing.
  caller.write(`GET / HTTP/1.0\r\nhost: 127.0.0.1:${port}\r\n\r\n`)
  await expect(closed).rejects.toThrow('ECONNRESET')
})

it('large bodies go both ways unchanged, also without their length', async () => {
  const { url } = await start(async (request, response) => void response.end(await buffer(request)))
  const sent = randomBytes(20 * MIB)
  const hash = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')
  // The buffer is sent with its length. The stream has none that `fetch` could know, so it goes in
  // chunks, and needs `duplex`.
  for (const body of [sent, new Blob([sent]).stream()]) {
    const answer = await fetch(url, { method: 'DELETE', body, duplex: 'half' } as RequestInit)
    expect(hash(await answer.bytes())).toBe(hash(sent))
  }
})

it('an answer that comes before the whole request was sent arrives', async () => {
  const { url } = await start((request, response) => {
    // Answers at the first piece, while most of the 20 MiB is still to come. The proxy must keep
    // draining the rest, or the caller could get stuck in sending.
    request.once('data', () => response.writeHead(413, { connection: 'close' }).end('too large'))
  })
  const answer = await fetch(url, { method: 'POST', body: Buffer.alloc(20 * MIB) })
  expect([answer.status, await answer.text()]).toEqual([413, 'too large'])
})

/** Writes until the reader holds it up, and says how much that was. */
async function fill(target: { write(chunk: Buffer): boolean; once(event: 'drain', listener: () => void): unknown }) {
  let written = 0
  let isMoving = true
  while (isMoving) {
    // Counted even if `write` returns false: the piece is queued all the same and will arrive.
    written += MIB
    if (!target.write(Buffer.alloc(MIB))) {
      // A drain within half a second means that the reader still takes something. Silence for that
      // long counts as held up.
      isMoving = await Promise.race([
        new Promise<true>((done) => target.once('drain', () => done(true))),
        wait(500, false),
      ])
    }
    // Without this, a proxy that buffers everything would keep the loop running until memory is
    // gone.
    if (written > 200 * MIB) throw new Error('nothing held the writer up')
  }
  return written
}

it('a slow reader holds up the writer on either side, and gets everything in the end', async () => {
  const sent = { up: 0, down: 0 }
  let received = 0
  const { port } = await start(async (request, response) => {
    // Lets the caller have the headers while its request is still unread.
    response.flushHeaders()
    // Three times as long as `fill` waits for a drain, so the upload comes to a halt before the PC
    // starts to read.
    await wait(1500)
    for await (const chunk of request) received += chunk.length
    sent.down = await fill(response)
    response.end()
  })
  const call = request({ port, host: '127.0.0.1', method: 'POST' })
  const answered = once(call, 'response') as Promise<[IncomingMessage]>
  sent.up = await fill(call)
  call.end()
  const [answer] = await answered
  // `sent.down` is set only once the PC's writer has been held up. Reading the answer before that
  // would keep it moving.
  await expect.poll(() => sent.down).toBeGreaterThan(0)
  expect(received).toBe(sent.up)
  expect((await buffer(answer)).length).toBe(sent.down)
})

// The first two cases hang up from the relay's side, before an answer exists. The third leaves the
// relay alone, and the PC's listener hangs up after its first bytes.
it.each<[string, (relay: Played['relay'], closes: (line: EventEmitter) => void) => void]>([
  ['the relay opens', (relay, closes) => (relay.meet = closes)],
  ['the PC has yet to answer', (relay, closes) => (relay.join = closes)],
  ['the answer is on its way', () => {}],
])('a caller who hangs up while %s ends the call at once', async (_when, play) => {
  const caller = new AbortController()
  const closed = Promise.withResolvers<void>()
  const hangUp = (line: EventEmitter) => {
    // Listens for the close before it aborts, so the close can't be missed.
    line.once('close', closed.resolve)
    caller.abort()
  }
  const answer: RequestListener = (_request, response) => {
    response.write('first')
    hangUp(response)
  }
  // No wait of the proxy's own ends it.
  const { url, relay } = await start(answer, { connectTimeoutMs: 600_000 })
  play(relay, hangUp)
  await expect(fetch(url, { signal: caller.signal }).then((answer) => answer.text())).rejects.toThrow('aborted')
  // The caller's own error proves little, as `fetch` gives up by itself. This waits until the far
  // end has been closed too.
  await closed.promise
})

it('an answer that was cut on its way is not told as whole', async () => {
  const { url, relay } = await start((_request, response) => void response.write('half of '))
  const answer = await fetch(url)
  // 1000 is the code for a normal close, yet the PC never ended its answer, so the caller must see
  // it as cut.
  for (const socket of relay.sockets.clients) socket.close(1000)
  await expect(answer.text()).rejects.toThrow('terminated')
})

it('after its deadline a call is refused, or cut if its answer has begun', async () => {
  // Only `/begun` gets a first piece, and neither answer is ever ended. Without headers sent, the
  // proxy can still say 504; after them, all it can do is cut the connection.
  const { url } = await start((request, response) => void (request.url === '/begun' && response.write('first')), {
    requestTimeoutMs: 3000,
  })
  const late = await fetch(url)
  expect([late.status, await late.json()]).toEqual([504, refusal("tavra-agent gave up waiting for the owner's PC")])
  const begun = await fetch(`${url}/begun`)
  await expect(begun.text()).rejects.toThrow('terminated')
})
