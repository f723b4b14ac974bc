/*
 * Checks how request bodies are read: the limits on size, nesting and number of values, how pieces
 * are joined, and what a refused client sees. Most tests hand the readers a plain stream dressed
 * up as a request; those for a client that sends too much go through a real socket to a test
 * server. A request is a stranger's, limited to 16,384 bytes, until `noteCaller` has marked it, so
 * wrapping it in `adas` or not decides which limit applies.
 */
import type { IncomingMessage } from 'node:http'
import { connect, Socket } from 'node:net'
import { Readable } from 'node:stream'
import { setImmediate } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { proofOf, startTestServer, type TestServer } from '../../test/test-server.ts'
import { exactObject, readBytes, readForm, readJson } from './bodies.ts'
import { noteCaller } from './callers.ts'
import { takeTurn } from './turns.ts'
import { giveMemoryBack } from './working-memory.ts'

/**
 * The readers look up `content-length` in `headers` and count a complete body for `socket`, so a
 * bare stream needs both.
 */
const arriving = (stream: Readable) => Object.assign(stream, { headers: {}, socket: new Socket() }) as IncomingMessage
const bodyOf = (...chunks: string[]) => arriving(Readable.from(chunks.map((chunk) => Buffer.from(chunk))))
function adas(request: IncomingMessage) {
  noteCaller(request, { kind: 'user', userId: 'ada' })
  return request
}

it('complete bodies that wait for their turn count as held memory: beyond the limit, requests are broken off', async () => {
  const body = Buffer.alloc(1_000_000)
  const requests = Array.from({ length: 300 }, () => adas(arriving(Readable.from([body]))))
  for (const { headers, socket } of requests) {
    // With the announced length reached by the first piece, `receiveBytes` counts nothing for the
    // request. The body counts only once it waits for its turn.
    headers['content-length'] = String(body.length)
    // An `error` event that nobody listens to would be thrown and fail the run.
    socket.on('error', () => {})
  }
  await takeTurn(requests[0]!)
  // Uses up the share of this round, so that all have to wait.
  const end = performance.now() + 6
  while (performance.now() < end);
  const readOne = (request: IncomingMessage) => readBytes(request, body.length).finally(() => giveMemoryBack(request))
  const read = await Promise.allSettled(requests.map(readOne))
  const lost = read.filter(({ status }) => status === 'rejected')
  // 256 MiB hold 268 of them.
  expect(lost).toHaveLength(32)
})

describe('a JSON body', () => {
  it('is read up to its last permitted byte', async () => {
    // Each `é` takes two bytes: 2 × 499,999 and the two quotes make exactly 1,000,000.
    const text = JSON.stringify('é'.repeat(499_999))
    expect(Buffer.byteLength(text)).toBe(1_000_000)
    expect(await readJson(adas(bodyOf(text)))).toHaveLength(499_999)
    // JSON allows a space at the end, so only the size, now 1,000,001 bytes, can be the reason for
    // refusal.
    await expect(readJson(adas(bodyOf(text, ' ')))).rejects.toThrow('request body too large')
    await expect(readJson(adas(bodyOf('12345')), 4)).rejects.toThrow('request body too large')
  })

  it('of somebody who has not signed in takes 16 kB at most, whatever the route takes from others', async () => {
    const text = JSON.stringify('a'.repeat(16_382))
    expect(await readJson(bodyOf(text))).toHaveLength(16_382)
    // The route's 2,000,000 doesn't help: the smaller of the two limits counts, and the space
    // makes 16,385 bytes.
    await expect(readJson(bodyOf(text, ' '), 2_000_000)).rejects.toThrow('request body too large')
  })

  it('may arrive in pieces that cut a character in two', async () => {
    // The text is four bytes long, and the cut after the second falls inside `é`. Decoding each
    // piece by itself would spoil the character.
    const [start, end] = [Buffer.from('"é"').subarray(0, 2), Buffer.from('"é"').subarray(2)]
    expect(await readJson(arriving(Readable.from([start, end])))).toBe('é')
  })

  // The buffer doubles as it fills, from 40,000 to 1,900,000 bytes. The next copy takes the
  // announced 3,000,000, or without an announcement the route's 5,000,000, of which only the
  // filled part may be returned.
  it.each([undefined, '3000000'])('of megabytes is put together, with an announced length of %s', async (length) => {
    // Neighbouring pieces hold different bytes, so a piece copied to the wrong place would show.
    const pieces = Array.from({ length: 300 }, (_, n) => Buffer.alloc(10_000, n))
    const request = adas(arriving(Readable.from(pieces)))
    request.headers['content-length'] = length
    expect((await readBytes(request, 5_000_000)).equals(Buffer.concat(pieces))).toBe(true)
  })

  it('copies its later pieces together: kept apart, a million tiny ones would fill the memory', async () => {
    const request = arriving(new Readable({ read() {} }))
    const body = readJson(request)
    request.push(Buffer.from('"'))
    // Lets the reader receive this piece by itself, so that the next one is a later piece and has
    // to be copied.
    await setImmediate()
    const piece = Buffer.from('é"')
    request.push(piece)
    await setImmediate()
    // Had the reader kept a reference to the piece, it would now find spaces in place of `é` and
    // the closing quote.
    piece.fill(' ')
    request.push(null)
    expect(await body).toBe('é')
  })

  it.each([
    ['nothing', '', 'invalid JSON'],
    ['half an object', '{"record":', 'invalid JSON'],
    ['lists in lists without end', `${'['.repeat(5000)}${']'.repeat(5000)}`, 'JSON is nested too deeply'],
    ['nothing but tiny values, which take long to parse', `[${'{},'.repeat(20_000)}{}]`, 'JSON holds too many values'],
  ])('is refused when it holds %s', async (_about, text, message) => {
    // The text of tiny values has 60,004 bytes. From a stranger it would be refused for its size
    // before its values were counted.
    await expect(readJson(adas(bodyOf(text)))).rejects.toThrow(message)
  })

  it('fails when the client has gone before it is read', async () => {
    const request = bodyOf('{}')
    // Destroying the stream without an error emits neither `end` nor `error`. Only the look at
    // `destroyed` keeps the reader from waiting forever.
    request.destroy()
    await expect(readJson(request)).rejects.toThrow()
  })
})

describe('a client that sends too much', () => {
  let server: TestServer
  beforeAll(async () => {
    server = await startTestServer()
  })
  afterAll(() => server.stop())

  it.each([
    ['as too large', `authorization: ${proofOf('ada').authorization}`, 400, 'request body too large'],
    ['for want of a proof', 'connection: close', 401, 'unauthorised'],
  ])(
    'can still read, after its last byte, that it was refused %s, and then the connection ends',
    async (_about, header, status, message) => {
      // Far more than socket buffers usually take, so the write below completes only if the server
      // goes on reading after it has refused.
      const length = 20_000_000
      const socket = connect(server.port, '127.0.0.1')
      socket.write(`PUT /api/key-bundle HTTP/1.1\r\nhost: a\r\ncontent-length: ${length}\r\n`)
      socket.write(`x-orvane-tavra-user: ada\r\n${header}\r\n\r\n`)
      // Like many clients, it looks for an answer only when everything is sent.
      await new Promise<void>((resolve, reject) => {
        socket.on('error', reject)
        socket.write(Buffer.alloc(length, ' '), () => resolve())
      })
      // Resolves only when the server has ended the connection, so this line also checks the
      // ending.
      const answer = (await socket.toArray()).join('')
      expect(answer).toMatch(new RegExp(`^HTTP/1.1 ${status} `))
      expect(answer).toContain(`"message":"${message}"`)
    },
  )
})

describe('a form', () => {
  it('is read as names and values, with the last value of a repeated name', async () => {
    // `%2B` stands for a plus sign, while a bare `+` stands for a space. `scope` may repeat
    // because it isn't among the unique names.
    expect(await readForm(bodyOf('code=a%2Bb+c&scope=x&scope=y'), ['code'])).toEqual({ code: 'a+b c', scope: 'y' })
  })

  it('is refused with a repeated name that must be unique, or beyond its size', async () => {
    await expect(readForm(bodyOf('code=a&code=a'), ['code'])).rejects.toThrow('a form parameter is repeated')
    await expect(readForm(bodyOf('a'.repeat(16_385)))).rejects.toThrow('request body too large')
  })
})

// The list and the object with another member also have two keys, so counting keys isn't enough to
// refuse them.
it.each([
  ['null', null],
  ['a list', ['a', 'b']],
  ['a missing member', { a: 1 }],
  ['one member more', { a: 1, b: 2, c: 3 }],
  ['another member', { a: 1, c: 3 }],
])('an exact object is not %s', (_about, value) => {
  // A member whose value is null still counts as present.
  expect(exactObject({ a: 1, b: null }, ['a', 'b'], 'wrong body')).toEqual({ a: 1, b: null })
  expect(() => exactObject(value, ['a', 'b'], 'wrong body')).toThrow('wrong body')
})
