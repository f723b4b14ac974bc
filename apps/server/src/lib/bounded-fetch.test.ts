/*
 * Checks fetchBounded against real servers on the local machine. Each test passes its way of
 * answering to read, which starts a server for it and fetches with room for ten bytes. The server
 * is kept in a variable of the module, so that it is closed even when a test fails.
 */
import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, it } from 'vitest'
import { fetchBounded } from './bounded-fetch.ts'

let server = createServer()
afterEach(() => {
  server.closeAllConnections()
  server.close()
})

/** Returns what is read from a server that answers this way, with room for ten bytes. */
async function read(answer: RequestListener, deadlineMs = 10_000) {
  server = createServer(answer)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  // A null body is passed on as it is, so a test can tell it from an empty one.
  const body = await fetchBounded(fetch, `http://127.0.0.1:${port}/`, { from: 'peer', maxBytes: 10, deadlineMs })
  return body && new TextDecoder().decode(body)
}

it('reads up to the last permitted byte, in however many pieces', async () => {
  const answer: RequestListener = (_request, response) => {
    response.write('12345')
    setImmediate(() => response.end('67890'))
  }
  expect(await read(answer)).toBe('1234567890')
})

it('reads nothing of an answer that is no success', async () => {
  expect(await read((_request, response) => response.writeHead(404).end('not here'))).toBeNull()
})

it.each<[string, RequestListener, string]>([
  ['a length beyond the limit', (_request, response) => response.end('12345678901'), 'peer response too large'],
  [
    'a body without end',
    (_request, response) => {
      // Each piece is written once the last one has gone out, and the writing stops when the
      // client breaks off.
      const more = () => response.write('1234567890', () => response.writable && setImmediate(more))
      more()
    },
    'peer response too large',
  ],
  ['a body that never ends', (_request, response) => response.write('12345'), 'aborted due to timeout'],
  ['no answer at all', () => {}, 'aborted due to timeout'],
  [
    'a redirect',
    ({ url }, response) => (url === '/' ? response.writeHead(302, { location: '/there' }).end() : response.end('here')),
    'fetch failed',
  ],
])('fails on %s', async (_about, answer, message) => {
  // Only the cases that run into the deadline get a short one. Undefined leaves the default of ten
  // seconds in place.
  const deadlineMs = message.endsWith('timeout') ? 500 : undefined
  await expect(read(answer, deadlineMs)).rejects.toThrow(message)
})
