/** An agent that has nothing but its ticket, with a real TLS session. */
import { createHash, X509Certificate } from 'node:crypto'
import { type IncomingMessage, type RequestOptions, request } from 'node:http'
import { connect, type TLSSocket } from 'node:tls'
import { relayStream } from '@orvane-tavra/tavra-agent/relay-stream'
import { parseTicket } from '@orvane-tavra/tavra-agent/ticket'
import type { aRelay } from './a-relay.ts'

type Relay = Pick<Awaited<ReturnType<typeof aRelay>>, 'openAgentSocket'>

/** Sends one request over a session of its own. */
export async function callThrough(relay: Relay, ticket: string, options: RequestOptions = {}, body = '') {
  const session = await openSession(relay, ticket)
  const headers = { connection: 'close', authorization: `Bearer ${parseTicket(ticket).bearer}`, ...options.headers }
  return new Promise<IncomingMessage>((done, fail) => {
    const sent = request({ ...options, headers, createConnection: () => session }, done)
    sent.on('error', fail).end(body)
  })
}

async function openSession(relay: Relay, ticket: string): Promise<TLSSocket> {
  const { routeId, pin } = parseTicket(ticket)
  const stream = relayStream(relay.openAgentSocket(routeId))
  const session = connect({ socket: stream, rejectUnauthorized: false, minVersion: 'TLSv1.3' })
  session.on('error', () => {})
  await new Promise((done, fail) => {
    session.once('secureConnect', done)
    stream.once('error', fail)
    session.once('close', () => fail(new Error('the session was closed')))
  })
  const { publicKey } = new X509Certificate(session.getPeerCertificate().raw)
  const spki = publicKey.export({ type: 'spki', format: 'der' })
  if (!createHash('sha256').update(spki).digest().equals(pin)) throw new Error('another key than the one in the ticket')
  return session
}

export async function textOf(answer: IncomingMessage): Promise<string> {
  return Buffer.concat(await answer.toArray()).toString()
}
