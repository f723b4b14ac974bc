/*
 * Runs both transports against peer servers that are started for each case, so the TLS handshake,
 * the silence timeout, the overall limit and the size limit take effect as they would in use. The
 * first tests go through the Mirel transport, which adds no certificate rule of its own, and cover
 * what the two share. The Kol block then covers its stricter demands on the certificate name and
 * on its settings.
 */
import type { RequestListener } from 'node:http'
import { text } from 'node:stream/consumers'
import { describe, expect, it } from 'vitest'
import { aCertificateAuthority } from '../../../../test/certificates.ts'
import { authority, coordinator, mirel, startPeerServer } from '../test/peers.ts'
import { createKolTransport, createMirelTransport } from './transports.ts'

const answering =
  (status: number, body: string): RequestListener =>
  (_request, response) => {
    response.writeHead(status).end(body)
  }
/** Keeps sending, and never ends the answer. */
const goingOn: RequestListener = (request, response) => {
  // One space every 50 ms keeps the connection from being silent for 200 ms, and the few bytes
  // stay far below the size limit. So only the overall limit of 4 × 200 = 800 ms can end this
  // request.
  const speaking = setInterval(() => response.write(' '), 50)
  // Without this the timer would go on writing after the client has given up.
  request.socket.on('close', () => clearInterval(speaking))
}
/**
 * Written to the socket as raw bytes, since it takes the place of an ordinary response. The client
 * sees no response event and waits until the overall limit.
 */
const ANOTHER_PROTOCOL = 'HTTP/1.1 101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: other\r\n\r\n'
/**
 * Ten seconds of silence are allowed by default, so that a slow machine doesn't fail the cases
 * that expect an answer. The failing cases pass a short time instead.
 */
const mirelAt = (url: string, timeoutMs = 10_000) => createMirelTransport({ url, ...coordinator, timeoutMs })

it('hands the intent over and returns what the application answers', async () => {
  let received: unknown
  const url = await startPeerServer(async (request, response) => {
    received = [request.method, request.url, request.headers['content-type'], await text(request)]
    // The transport doesn't judge the status: 202 comes back as it was sent, next to the parsed
    // body.
    response.writeHead(202).end('{"accepted":true}')
  }, mirel)
  expect(await mirelAt(`${url}/deletions`)('signed')).toEqual({ status: 202, body: { accepted: true } })
  expect(received).toEqual(['POST', '/deletions', 'application/json', '{"version":1,"intent":"signed"}'])
})

// The greatest length counts the quotes: 16,382 letters and 2 quotes make 16,384 bytes, exactly
// the limit. A body that can't be parsed is still an answer, so its status is kept and only the
// body is undefined.
it.each([
  ['an answer that is no JSON', answering(500, '<html>'), { status: 500, body: undefined }],
  [
    'an answer of the greatest length',
    answering(200, `"${'x'.repeat(16_382)}"`),
    { status: 200, body: 'x'.repeat(16_382) },
  ],
])('takes %s', async (_about, handler, answer) => {
  expect(await mirelAt(await startPeerServer(handler, mirel))('signed')).toEqual(answer)
})

// One letter more than above gives 16,385 bytes and has to fail. An answer without a length is the
// subtle case: when the timeout breaks the connection, its body seems to end normally, and only
// the remembered request error tells the difference.
it.each<[string, RequestListener]>([
  ['sends too long an answer', answering(200, `"${'x'.repeat(16_383)}"`)],
  ['says nothing', () => {}],
  ['falls silent', (_request, response) => void response.writeHead(200).write('{')],
  ['falls silent in an answer without a length', ({ socket }) => void socket.write('HTTP/1.1 200 OK\r\n\r\n{')],
  ['goes on and on', goingOn],
  ['changes to another protocol', ({ socket }) => void socket.write(ANOTHER_PROTOCOL)],
  ['hangs up', (request) => void request.socket.destroy()],
  ['hangs up in the middle', (_request, response) => void response.write('{', () => response.destroy())],
])('fails when the application %s', async (_about, handler) => {
  await expect(mirelAt(await startPeerServer(handler, mirel), 200)('signed')).rejects.toThrow()
})

it('talks only to a server that the authority vouches for', async () => {
  // The certificate is for the right address but from another authority, so the issuer is the only
  // thing wrong with it.
  const stranger = await (await aCertificateAuthority()).issue({ type: 'ip', value: '127.0.0.1' })
  // The server asks for no client certificate, so it can't be the one that refuses the connection.
  const url = await startPeerServer(answering(200, '{}'), stranger, { requestCert: false })
  await expect(mirelAt(url)('signed')).rejects.toThrow()
  // The Mirel transport doesn't check its address when it is created. The bad URL throws inside
  // the async send and so arrives as a rejection.
  await expect(mirelAt('no address')('signed')).rejects.toThrow()
})

describe('Kol', () => {
  const KOL = { type: 'dns', value: 'localhost' } as const
  const identity = 'DNS:localhost'
  // The changes are spread last, so a case can replace the address, the identity or the key.
  const kolAt = (url: string, more = {}) => createKolTransport({ url, identity, ...coordinator, ...more })

  it('is known by the one name in its certificate', async () => {
    const at = async (...names: Parameters<typeof authority.issue>) => {
      const url = await startPeerServer(answering(200, '{}'), await authority.issue(...names))
      // The host becomes a name because the certificates here hold DNS names, not an IP address.
      // The slash at the end is needed since the address must equal its own normalised form.
      return `${url.replace('127.0.0.1', 'localhost')}/`
    }
    expect(await kolAt(await at(KOL))('signed')).toEqual({ status: 200, body: {} })
    // The host check passes here, as localhost is among the names. The whole list of names no
    // longer equals the identity, though, and that is what refuses it.
    const withMore = await at(KOL, { type: 'dns', value: 'kol.example' })
    await expect(kolAt(withMore)('signed')).rejects.toThrow('Kol deletion server SAN mismatch')
    // Here the ordinary host check fails first, and its own error is passed on instead of the SAN
    // mismatch.
    await expect(kolAt(await at({ type: 'dns', value: 'kol.example' }))('signed')).rejects.toThrow('does not match')
  })

  it.each([
    ['no address', { url: 'kol' }, 'an exact HTTPS URL'],
    ['plain HTTP', { url: 'http://kol.example/' }, 'an exact HTTPS URL and SAN identity'],
    ['another way of writing the address', { url: 'https://KOL.example/' }, 'an exact HTTPS URL and SAN identity'],
    ['a user in it', { url: 'https://me@kol.example/' }, 'an exact HTTPS URL and SAN identity'],
    ['a fragment', { url: 'https://kol.example/#' }, 'an exact HTTPS URL and SAN identity'],
    ['a name of no kind', { identity: 'kol.example' }, 'an exact HTTPS URL and SAN identity'],
    ['no key', { key: '' }, 'an mTLS certificate, key and CA'],
  ])('is not set up with %s', (_about, changes, message) => {
    // The settings are refused when the transport is created, before there is any intent to send.
    expect(() => kolAt('https://kol.example/', changes)).toThrow(`Kol deletion needs ${message}`)
  })
})
