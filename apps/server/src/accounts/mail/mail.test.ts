/*
 * Tests both ways to send mail: the outbox that keeps it in memory, and the mailer that posts it
 * to an HTTP API. For the mailer, a local server records what it receives and answers with a
 * status that the tests choose. The tests of that group share the server, its list and the status,
 * so their order matters.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { DevOutbox } from './dev-outbox.ts'
import { MailOutage } from './mailer.ts'
import { ResendMailer } from './resend-mailer.ts'

const message = { to: 'ada@example.org', subject: 'Hello', text: 'Hello, Ada.' }

it('the development outbox keeps the newest hundred messages', async () => {
  const outbox = new DevOutbox()
  // Sends 101 messages, numbered 0 to 100. That is one too many, so number 0 has to go.
  for (let n = 0; n <= 100; n++) await outbox.send({ ...message, to: `person-${n}@example.org` })
  expect(outbox.messages).toHaveLength(100)
  expect(outbox.latest('person-0@example.org')).toBeNull()
  expect(outbox.latest('person-100@example.org')).toMatchObject({ subject: 'Hello', sentAt: expect.any(String) })
})

describe('the mail provider', () => {
  const received: unknown[] = []
  // Read anew for each request, so a test sets it before it sends.
  let status = 200
  const provider = createServer(async (request, response) => {
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString())
    received.push([request.method, request.url, request.headers.authorization, body])
    // The location matters for status 307: a mailer that followed it would come back here, and
    // `received` would grow by two.
    response.writeHead(status, { location: '/elsewhere' }).end('{}')
  })
  let mailer: ResendMailer
  beforeAll(async () => {
    // Port 0 lets the system pick a free port, which is known only once the server listens.
    await once(provider.listen(0, '127.0.0.1'), 'listening')
    const { port } = provider.address() as AddressInfo
    // The slash at the end must not be doubled: the path expected below is `/api/emails`.
    mailer = new ResendMailer({ apiKey: 'key', from: 'vault@example.org', apiUrl: `http://127.0.0.1:${port}/api/` })
  })
  afterAll(() => provider.close())

  it('is handed each message once', async () => {
    await mailer.send(message)
    const body = { from: 'vault@example.org', ...message, to: ['ada@example.org'] }
    // Compares the whole list, so this test has to run before the others that send.
    expect(received).toEqual([['POST', '/api/emails', 'Bearer key', body]])
  })

  it.each([
    ['refuses it', 422, new Error('mail provider returned HTTP 422'), 'the provider answered with status 422'],
    ['gets too much', 429, new Error('mail provider returned HTTP 429'), 'the provider answered with status 429'],
    [
      'refuses the key',
      401,
      new MailOutage('mail provider returned HTTP 401'),
      'the provider answered with status 401',
    ],
    ['has failed', 503, new MailOutage('mail provider returned HTTP 503'), 'the provider answered with status 503'],
    ['sends it elsewhere', 307, new MailOutage('fetch failed'), "the provider can't be reached (Error)"],
  ])('fails the send when it %s, and the log says so', async (_about, answer, failure, reason) => {
    const logged = vi.spyOn(console, 'error').mockReturnValue()
    status = answer
    const before = received.length
    // If the send succeeded, there would be nothing to destructure, and the test would fail here.
    const { name, message: text } = await mailer.send(message).catch((error) => error)
    expect([name, text]).toEqual([failure.name, failure.message])
    expect(received).toHaveLength(before + 1)
    expect(logged.mock.calls).toEqual([[`Mail couldn't be sent: ${reason}`]])
    logged.mockRestore()
  })

  it('needs a key and a sender', () => {
    expect(() => new ResendMailer({ apiKey: '', from: 'vault@example.org', apiUrl: 'https://mail.example' })).toThrow(
      'ResendMailer needs an API key and a from address',
    )
  })
})
