/*
 * Speaks raw HTTP to the agents' server, to see when it ends a session and what has been sent by
 * then. The server doesn't listen, so a plain TCP server takes the connections and hands each
 * socket to `serve` with a mocked admission. `say` returns only when the connection ends, so a
 * session that is never closed shows as a test that runs out of time.
 */
import { once } from 'node:events'
import { type AddressInfo, connect, createServer } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import type { TLSSocket } from 'node:tls'
import { expect, it, onTestFinished } from 'vitest'
import { createAgentServer } from './agent-server.ts'
import { anAdmission } from './test/a-service.ts'

/** Plain sockets stand for secure sessions. A request has to come within `requestMs`, the next one within a tenth of a second. */
async function aServer(requestMs = 10_000) {
  const admission = anAdmission()
  const limits = {
    headersTimeout: requestMs,
    requestTimeout: requestMs,
    keepAliveTimeout: 100,
    connectionsCheckingInterval: 10,
  }
  const agents = createAgentServer({ onCall() {}, limits })
  const door = createServer((socket) => agents.serve(socket as TLSSocket, admission)).listen(0, '127.0.0.1')
  await once(door, 'listening')
  onTestFinished(() => {
    agents.close()
    door.close()
  })
  /** Sends a text, and returns what has come back when the server ends the connection. */
  async function say(text: string): Promise<string> {
    const socket = connect((door.address() as AddressInfo).port, '127.0.0.1')
    socket.write(text)
    return Buffer.concat(await socket.toArray()).toString()
  }
  return { admission, say }
}

it.each([
  ['says nothing', '', '408'],
  ['stops within its headers', 'POST / HTTP/1.1\r\nhost: a\r\n', '408'],
  ['stops within its body', 'POST / HTTP/1.1\r\nhost: a\r\ncontent-length: 9\r\n\r\nhalf', '408'],
  ['sends no further request', 'GET / HTTP/1.1\r\nhost: a\r\n\r\n', '200'],
])('ends the session of an agent that %s', async (_case, text, status) => {
  const { admission, say } = await aServer(status === '408' ? 100 : undefined)
  // The admission is called as soon as the headers are in. It has to stay silent here, or its
  // answer would come before the 408 in the case of the half-sent body.
  if (status === '408') admission.answer.mockImplementation(() => {})
  expect(await say(text)).toMatch(`HTTP/1.1 ${status}`)
})

// Each pause of 1500 ms is longer than the 1000 ms allowed for a request, so a limit that also
// covered answers would cut this one. HTTP/1.0 has no chunks, so the two parts arrive side by side
// and the pattern can match them as one text.
it('limits no call by the time that its answer takes', async () => {
  const { admission, say } = await aServer(1000)
  admission.answer.mockImplementation(async (_request, response) => {
    await pause(1500)
    response.write('late, ')
    await pause(1500)
    response.end('but whole')
  })
  expect(await say('GET / HTTP/1.0\r\n\r\n')).toMatch(/late, but whole$/)
})

it('takes an agent’s requests one after the other, whatever its ticket is for', async () => {
  const { admission, say } = await aServer()
  // All 500 requests arrive together. The second finds the first unanswered, and the server then
  // drops the connection.
  await say('GET / HTTP/1.1\r\nhost: a\r\n\r\n'.repeat(500))
  expect(admission.answer.mock.calls.length).toBeLessThan(2)
})

it('cuts a call whose admission fails', async () => {
  const { admission, say } = await aServer()
  admission.answer.mockImplementation((_request, response) => {
    response.write('some')
    throw new Error('a fault')
  })
  // A chunked answer ends with a chunk of length 0. Its absence tells the agent that what it has
  // got isn't whole.
  expect(await say('GET / HTTP/1.1\r\nhost: a\r\n\r\n')).not.toMatch(/\r\n0\r\n/)
})
