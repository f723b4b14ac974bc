/*
 * Checks the bridge from outside and from inside. Most tests spawn the program, write lines to its
 * standard input and compare what it prints with what a real HTTP server on this computer
 * received; the others call the exported functions directly, with a fake fetch where one is
 * needed. A spawned program needs a home with a configuration first, so `aBearerFile` comes before
 * `anEndpoint` and `aBridge`. The server looks the token up in that same home to answer the
 * bridge's challenges, and keeps these out of `received`, which holds forwarded messages only.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { bearerToken } from '@orvane-tavra/local-agents/bearer-files'
import { expect, it, onTestFinished } from 'vitest'
import { aHome } from '../../test/a-home.ts'
import { loadNativeClientAuthorization } from '../config/client-authorization.ts'
import { defaultConfigPath } from '../config/config-file.ts'
import { endpointUrl } from '../config/native-host-config.ts'
import { answerChallenge } from '../host-proof/host-proof.ts'
import { assertLoopback, createBridge, DEFAULT_URL, parseMessages } from './claude-desktop-bridge.ts'

const PROGRAM = fileURLToPath(new URL('../../bin/claude-desktop-bridge.ts', import.meta.url))
const AGENT = 'claude-desktop-orvane-tavra'
const TOKEN = 'a'.repeat(64)

/** A home in which Claude Desktop is set up. Returns the path of its bearer file. */
async function aBearerFile(more: object = {}): Promise<string> {
  // Each call makes a home of its own, and `more` adds settings at the top level of its
  // configuration, such as `nativeSecurityMode`.
  const home = await aHome()
  const configPath = defaultConfigPath(home)
  const authorizationFile = join(home, 'bearer.txt')
  await writeFile(authorizationFile, `Bearer ${TOKEN}\n`, { mode: 0o600 })
  await mkdir(dirname(configPath))
  const clients = { [AGENT]: { authorizationFile } }
  await writeFile(configPath, JSON.stringify({ clients, ...more }))
  return authorizationFile
}

type Message = { id?: number; method?: string }
interface Received {
  message: Message
  headers: IncomingHttpHeaders
}

/** Answers a challenge as a native host that knows the agent's present token. */
async function proofFor({ headers, socket }: IncomingMessage): Promise<Response | null> {
  // The token is read anew for each challenge, so a test may replace the bearer file while the
  // server runs and the proof still fits.
  const token = bearerToken((await loadNativeClientAuthorization(AGENT, defaultConfigPath(homedir()))).Authorization)!
  // `answerChallenge` takes a web Request, so one is built from the Node request's headers and the
  // port on which it came in.
  const asked = new Request(endpointUrl(socket.localPort!), { headers: headers as HeadersInit })
  return answerChallenge(asked, { [AGENT]: { clientId: AGENT, token, authorizationFile: null } })
}

/** Stands in for the native host's address. */
async function anEndpoint(answer: (message: Message, response: ServerResponse) => unknown) {
  const received: Received[] = []
  const server = createServer(async (request, response) => {
    // A null proof means that the request is no challenge. Only then is the body read as a message
    // and recorded.
    const proof = await proofFor(request)
    if (proof) return response.writeHead(proof.status, Object.fromEntries(proof.headers)).end()
    const message = JSON.parse(await text(request)) as Message
    // Recorded before the answer is made, so that messages which get an error or a dropped
    // connection count too.
    received.push({ message, headers: request.headers })
    await answer(message, response)
  })
  // Port 0 lets the system choose a free port, which is known only once the server is listening.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    // `close` alone would wait for connections that a client keeps open.
    server.closeAllConnections()
    server.close()
  })
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`, received }
}

function answerWith(response: ServerResponse, answer: unknown, headers: Record<string, string> = {}) {
  response.writeHead(200, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(answer))
}

/** Runs the program as an AI app does. */
function aBridge(...args: string[]) {
  const child = spawn(process.execPath, [PROGRAM, ...args])
  onTestFinished(() => void child.kill())
  // Both are set up at once rather than in `end`: the program may be gone before `end` is called,
  // and a listener added after the exit would wait forever.
  const exited = once(child, 'exit')
  const errors = text(child.stderr)
  const output: string[] = []
  // With an encoding set, a character whose bytes fall into two chunks still comes out whole.
  child.stdout.setEncoding('utf8').on('data', (chunk: string) => output.push(chunk))
  return {
    child,
    send: (...messages: unknown[]) => {
      for (const message of messages) child.stdin.write(`${JSON.stringify(message)}\n`)
    },
    // Parses all the output so far at each call, so a test can poll it while the program is still
    // running.
    answers: () =>
      output
        .join('')
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line) as unknown),
    /** Ends the input and waits for the program. */
    end: async () => {
      // The end of the input is what lets the program finish by itself; nothing here stops it.
      child.stdin.end()
      const [status] = await exited
      return { status, errors: await errors }
    },
  }
}

/**
 * The answer that the bridge itself writes for a failed request: the request's id, JSON-RPC's
 * internal error code and the reason after a fixed prefix.
 */
const internalError = (id: number, message: string) => ({
  jsonrpc: '2.0',
  id,
  error: { code: -32603, message: `Orvane Tavra bridge: ${message}` },
})

it('forwards one message after the other, and ends when all that came in is answered', async () => {
  await aBearerFile()
  let underWay = 0
  const endpoint = await anEndpoint(async ({ id }, response) => {
    underWay += 1
    // The first answer takes longest.
    await new Promise((resolve) => setTimeout(resolve, 60 / id!))
    // Counted down before the answer, so a request that was alone reports 0. Were all three sent
    // at once, they would take 60, 30 and 20 ms, and the third would finish first and report 2.
    underWay -= 1
    // Only the first answer names a protocol version and a session. If the later requests carry
    // them, the bridge has kept them from there.
    const result = id === 1 ? { protocolVersion: '2025-06-18' } : { underWay }
    answerWith(response, { jsonrpc: '2.0', id, result }, id === 1 ? { 'mcp-session-id': 'session-1' } : {})
  })
  const bridge = aBridge(`--url=${endpoint.url}`)

  bridge.send({ id: 1, method: 'initialize' }, { id: 2 }, { id: 3 })

  // The input ends while answers are still due, so this also shows that the program works off its
  // queue before it exits.
  expect(await bridge.end()).toEqual({ status: 0, errors: '' })
  expect(bridge.answers()).toEqual([
    { jsonrpc: '2.0', id: 1, result: { protocolVersion: '2025-06-18' } },
    { jsonrpc: '2.0', id: 2, result: { underWay: 0 } },
    { jsonrpc: '2.0', id: 3, result: { underWay: 0 } },
  ])
  const [first, second, third] = endpoint.received.map(({ headers }) => headers)
  expect(first).toMatchObject({
    authorization: `Bearer ${TOKEN}`,
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
  })
  // Nothing has been answered when the first request leaves, so it can't carry a session or a
  // version yet.
  expect(first).not.toHaveProperty('mcp-session-id')
  expect(first).not.toHaveProperty('mcp-protocol-version')
  const learnt = { 'mcp-session-id': 'session-1', 'mcp-protocol-version': '2025-06-18' }
  expect(second).toMatchObject(learnt)
  expect(third).toMatchObject(learnt)
})

it('takes a line for a line, whatever its texts hold and wherever its bytes are cut', async () => {
  await aBearerFile()
  const endpoint = await anEndpoint((message, response) => answerWith(response, message))
  const bridge = aBridge(`--url=${endpoint.url}`)
  // JSON leaves U+2028 and U+2029 as they are inside a string, while the `\r\n` is written as
  // escapes. So the line has no real line break in it.
  const message = { id: 1, text: 'one\u2028two\u2029three – four\r\n' }
  const line = Buffer.from(JSON.stringify(message))

  // An empty line, one of white space and one that isn't JSON: all three are dropped without an
  // answer and without stopping the program.
  bridge.child.stdin.write('\n  \r\nnot JSON\n')
  // The dash takes three bytes in UTF-8. The cut comes after its first, so decoding each chunk by
  // itself would spoil the character.
  const cut = line.indexOf('–') + 1
  bridge.child.stdin.write(line.subarray(0, cut))
  // The pause makes it likely that the two halves arrive as separate chunks.
  await new Promise((resolve) => setTimeout(resolve, 50))
  bridge.child.stdin.write(line.subarray(cut)) // and no line break at the end

  expect(await bridge.end()).toEqual({ status: 0, errors: '' })
  expect(bridge.answers()).toEqual([message])
  expect(endpoint.received).toHaveLength(1)
})

it('sends everything that was asked for although the app has stopped reading', async () => {
  await aBearerFile()
  const endpoint = await anEndpoint((message, response) => answerWith(response, message))
  const bridge = aBridge(`--url=${endpoint.url}`)

  // Closing the reading end makes the program's writes fail. It must outlive that, since an
  // unhandled stream error would end it with the messages unsent.
  bridge.child.stdout.destroy()
  bridge.send({ id: 1 }, { id: 2 }, { id: 3 })

  expect(await bridge.end()).toEqual({ status: 0, errors: '' })
  // The answers are lost here, so what the server received is the only evidence.
  expect(endpoint.received.map(({ message }) => message.id)).toEqual([1, 2, 3])
})

it('reads the token for every message, and goes on after a failure', async () => {
  const bearerFile = await aBearerFile()
  const endpoint = await anEndpoint((message, response) => answerWith(response, message))
  const bridge = aBridge(`--url=${endpoint.url}`)

  bridge.send({ id: 1 })
  // Each answer is awaited before the file changes. Otherwise a message still in the queue could
  // be sent with the next token.
  await expect.poll(bridge.answers).toHaveLength(1)
  await writeFile(bearerFile, `Bearer ${'b'.repeat(64)}`)
  bridge.send({ id: 2 })
  await expect.poll(bridge.answers).toHaveLength(2)
  await rm(bearerFile)
  bridge.send({ id: 3 })
  await expect.poll(bridge.answers).toHaveLength(3)
  // The file was removed, so it is created anew and needs its mode again; the overwriting above
  // kept the mode it had.
  await writeFile(bearerFile, `Bearer ${TOKEN}`, { mode: 0o600 })
  bridge.send({ id: 4 })

  expect(await bridge.end()).toEqual({ status: 0, errors: '' })
  expect(bridge.answers()[2]).toEqual(internalError(3, 'Orvane Tavra MCP authorization file is unavailable'))
  // Message 3 is missing, as it failed when its headers were made and never left the bridge.
  expect(endpoint.received.map(({ message, headers }) => [message.id, headers.authorization])).toEqual([
    [1, `Bearer ${TOKEN}`],
    [2, `Bearer ${'b'.repeat(64)}`],
    [4, `Bearer ${TOKEN}`],
  ])
})

it('answers a request that fails, and neither a notification nor a batch', async () => {
  await aBearerFile()
  const endpoint = await anEndpoint((_message, response) => response.writeHead(401).end('{"error":"unauthorized"}'))
  const bridge = aBridge(`--url=${endpoint.url}`)
  // Only the last has an id to answer to. A batch is an array without an id of its own, and an id
  // of null counts as none.
  bridge.send({ method: 'notifications/initialized' }, [{ id: 5 }, { id: 6 }], { id: null }, { id: 7 })
  await bridge.end()
  // All four were forwarded and refused, so the single answer below isn't due to messages held
  // back.
  expect(endpoint.received).toHaveLength(4)
  expect(bridge.answers()).toEqual([internalError(7, 'Orvane Tavra MCP endpoint returned HTTP 401')])
})

it('never takes the token to where a redirect leads', async () => {
  await aBearerFile()
  const elsewhere = await anEndpoint((message, response) => answerWith(response, message))
  // A 307 asks the client to repeat the same POST with its body, and the other server would answer
  // it. Following it would therefore show in `elsewhere.received`.
  const endpoint = await anEndpoint((_message, response) => response.writeHead(307, { location: elsewhere.url }).end())
  const bridge = aBridge(`--url=${endpoint.url}`)
  bridge.send({ id: 1 })
  await bridge.end()
  expect(bridge.answers()).toEqual([internalError(1, 'fetch failed')])
  expect(elsewhere.received).toEqual([])
})

it('sends nothing once agents connect in another way', async () => {
  // The bearer file is in place and valid, so the setting alone causes the refusal.
  await aBearerFile({ nativeSecurityMode: 'isolated' })
  const endpoint = await anEndpoint((message, response) => answerWith(response, message))
  const bridge = aBridge(`--url=${endpoint.url}`)
  bridge.send({ id: 1 })
  await bridge.end()
  expect(bridge.answers()).toEqual([
    internalError(1, 'Native isolation requires an OS-attested broker; legacy bearer transport is disabled'),
  ])
  expect(endpoint.received).toEqual([])
})

const NOT_LOOPBACK = 'Orvane Tavra Claude Desktop bridge only forwards to a loopback http:// endpoint'

it('doesn’t start for an address on another computer', async () => {
  const { child, end } = aBridge('--url=http://example.com/mcp')
  // The program exits although its input is still open: the address is checked before the first
  // line is read.
  await once(child, 'exit')
  expect(await end()).toEqual({ status: 1, errors: `${NOT_LOOPBACK}\n` })
})

// The address comes back as the URL parser writes it, with scheme and host in lower case and a
// path of at least `/`. The host name stays; `createBridge` is what replaces it.
it.each([
  ['http://127.0.0.1:9000/mcp', 'http://127.0.0.1:9000/mcp'],
  ['HTTP://LocalHost:9000', 'http://localhost:9000/'],
  ['http://[::1]/mcp', 'http://[::1]/mcp'],
])('forwards to %s', (url, target) => {
  expect(assertLoopback(url)).toBe(target)
})

it.each([
  ['https://127.0.0.1/mcp', NOT_LOOPBACK],
  ['http://127.0.0.2/mcp', NOT_LOOPBACK],
  ['http://localhost.example.com/mcp', NOT_LOOPBACK],
  ['http://127.0.0.1@example.com/mcp', NOT_LOOPBACK],
  ['nowhere', 'Invalid URL'],
])('never forwards to %s', (url, refusal) => {
  expect(() => createBridge({ url, headers: async () => ({ Authorization: 'Bearer' }) })).toThrow(refusal)
})

it('forwards to the usual address when it is told no other', async () => {
  const targets: unknown[] = []
  const bridge = createBridge({
    headers: async () => ({ Authorization: 'Bearer' }),
    fetchImpl: async (target) => {
      targets.push(target)
      // A 202 without a body holds no messages, yet its session header must be kept.
      return new Response(null, { status: 202, headers: { 'mcp-session-id': 'session-1' } })
    },
  })
  await bridge.enqueue('{"method":"notifications/initialized"}')
  expect(targets).toEqual([DEFAULT_URL])
  expect(bridge.sessionId).toBe('session-1')
})

it.each(['http://localhost:9000/mcp', 'http://[::1]:9000/mcp'])(
  'asks and calls the one address at which the native host listens when it is told %s',
  async (url) => {
    // One list takes the addresses of both calls, in order. The host proves itself at the address
    // given to `headers`, which means nothing unless the token then goes to that same address.
    const addresses: unknown[] = []
    const bridge = createBridge({
      url,
      headers: async ({ url }) => {
        addresses.push(url)
        return { Authorization: 'Bearer' }
      },
      fetchImpl: async (target) => {
        addresses.push(target)
        return new Response()
      },
    })
    await bridge.enqueue('{"method":"notifications/initialized"}')
    expect(addresses).toEqual(['http://127.0.0.1:9000/mcp', 'http://127.0.0.1:9000/mcp'])
  },
)

// The event cases cover a media type in mixed case with a parameter, both kinds of line break,
// `data:` with and without a space, and an event with only a comment, which yields nothing.
// Several data lines are joined by a line break, so `{"id":` and `1}` parse as one message.
it.each([
  ['nothing, as for a notification', null, ' \n', []],
  ['one message', 'application/json', '{"id":1}', [{ id: 1 }]],
  ['a batch', 'application/json', '[{"id":1},{"id":2}]', [{ id: 1 }, { id: 2 }]],
  [
    'two events, the second with a batch',
    'Text/Event-Stream; charset=utf-8',
    'event: message\r\ndata: {"id":1}\r\n\r\n: still here\n\ndata:[{"id":2},{"id":3}]\n\n',
    [{ id: 1 }, { id: 2 }, { id: 3 }],
  ],
  ['an event of several lines', 'text/event-stream', 'data: {"id":\ndata: 1}\n\n', [{ id: 1 }]],
])('reads %s', (_what, contentType, body, messages) => {
  expect(parseMessages(contentType, body)).toEqual(messages)
})

it('quotes nothing of an answer that isn’t JSON', () => {
  // The body contains the token, and the whole message is compared, so no part of the body can
  // slip into the error.
  expect(() => parseMessages('text/html', `<p>${TOKEN}</p>`)).toThrow(
    new Error('Orvane Tavra MCP endpoint returned no valid JSON'),
  )
})

// In each case the request had reached the host before it failed, so the tools may have acted. A
// status below 499 would count as nothing done.
it.each<[string, (response: ServerResponse) => unknown, string]>([
  ['drops the connection', (response) => response.destroy(), 'fetch failed'],
  ['closes', (response) => response.writeHead(499).end(), 'Orvane Tavra MCP endpoint returned HTTP 499'],
  ['answers nothing', (response) => response.end(), 'Orvane Tavra MCP endpoint returned no answer'],
])('says that a login may have been used when the host %s during the call', async (_case, end, failure) => {
  await aBearerFile()
  const endpoint = await anEndpoint((_message, response) => end(response))
  const bridge = aBridge(`--url=${endpoint.url}`)
  const call = (name: string) => ({ method: 'tools/call', params: { name, arguments: {} } })

  // Both calls meet the same failure. Only the use of a credential is reported as unknown; the
  // other call gets the plain reason.
  bridge.send({ id: 1, ...call('tavra_use_credential') }, { id: 2, ...call('tavra_profile') })

  await bridge.end()
  expect(bridge.answers()).toEqual([
    { jsonrpc: '2.0', id: 1, error: { code: -32603, message: expect.stringContaining('USE_RESULT_UNKNOWN') } },
    internalError(2, failure),
  ])
})
