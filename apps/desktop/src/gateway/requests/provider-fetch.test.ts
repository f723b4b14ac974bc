/*
 * Runs fetchFromProvider over real connections, because what counts is the moment at which a
 * request starts to be written. The first test has a provider that answers; the others script the
 * next connection of a bare TCP server with `once`, which has to happen before the call. The class
 * of the rejection then tells whether anything was sent.
 */
import { once } from 'node:events'
import { createServer } from 'node:net'
import { expect, it, onTestFinished } from 'vitest'
import { aProvider } from '../test/a-provider.ts'
import { fetchFromProvider, NothingSentError } from './provider-fetch.ts'

/** The server on the line. It says nothing by itself. */
async function aServer() {
  const server = createServer()
  // Port 0 lets the system pick a free one, so the port can be read only after 'listening'.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const { port } = server.address() as { port: number }
  return { server, port }
}

function call(url: string, signal = new AbortController().signal) {
  return fetchFromProvider(url, { method: 'POST', headers: {}, body: Buffer.from('{}'), redirect: 'manual', signal })
}

// Everywhere else a stand-in takes its place.
it('sends a call to a provider, and follows no redirect with the key', async () => {
  const provider = await aProvider()
  onTestFinished(provider.stop)
  provider.answer = (_request, response) => response.writeHead(307, { location: '/elsewhere' }).end('moved')
  const headers = { 'x-api-key': 'key-of-the-owner' }
  const { signal } = new AbortController()
  const request = { method: 'POST', headers, body: Buffer.from('{}'), redirect: 'manual', signal } as const
  const answer = await fetchFromProvider(`${provider.url}/anthropic/messages`, request)
  expect([answer.status, await answer.text()]).toEqual([307, 'moved'])
  expect(provider.requests).toMatchObject([{ method: 'POST', path: '/anthropic/messages', headers, body: '{}' }])
})

it('knows that nothing was sent when there was no encrypted line', async () => {
  const { server, port } = await aServer()
  const url = `https://127.0.0.1:${port}`
  // Plain text breaks the TLS handshake, so the request never starts and `isSent` stays false.
  server.once('connection', (socket) => socket.end('no TLS here'))
  await expect(call(url)).rejects.toThrow(NothingSentError)

  // A line on which nothing comes, as behind the sign-in page of a hotel.
  const leaving = new AbortController()
  server.once('connection', (socket) => {
    // Without a listener, a reset from the leaving client would be thrown as an uncaught error.
    socket.on('error', () => {})
    setImmediate(() => leaving.abort())
  })
  await expect(call(url, leaving.signal)).rejects.toThrow(NothingSentError)
})

it('counts a call as sent from the first byte on', async () => {
  const { server, port } = await aServer()
  // Without TLS, the first data that the server sees is the request itself, not a handshake.
  const url = `http://127.0.0.1:${port}`
  const leaving = new AbortController()
  server.once('connection', (socket) => socket.once('data', () => socket.destroy()))
  // `rejects` still demands a failure here; only its class must be another.
  await expect(call(url)).rejects.not.toThrow(NothingSentError)
  server.once('connection', (socket) => socket.once('data', () => leaving.abort()))
  await expect(call(url, leaving.signal)).rejects.not.toThrow(NothingSentError)
})
