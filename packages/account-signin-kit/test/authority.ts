import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import type { TLSSocket } from 'node:tls'
import { aCertificateAuthority } from '../../../apps/server/test/certificates.ts'

interface ReceivedRequest {
  path: string
  headers: Record<string, unknown>
  body: Record<string, unknown>
  /** The name in the certificate that the backend showed. */
  peer: string | undefined
}

/** A status and a body, which is sent as JSON unless it is text. */
type Answer = [status: number, body?: unknown]

/** An account authority whose back channel uses real mutual TLS and answers what the test says. */
export async function startAuthority() {
  const { issue } = await aCertificateAuthority()
  const [own, tls] = await Promise.all([
    issue({ type: 'dns', value: 'localhost' }),
    issue({ type: 'dns', value: 'backend.kol.example' }),
  ])
  const received: ReceivedRequest[] = []
  const authority = {
    tls,
    received,
    url: '',
    answer: (_request: ReceivedRequest): Answer | Promise<Answer> => [404, { version: 1, error: 'not_found' }],
    async stop() {
      server.closeAllConnections()
      await once(server.close(), 'close')
    },
  }

  const server = createServer({ ...own, requestCert: true, rejectUnauthorized: true }, async (request, response) => {
    const { url: path = '', headers, socket } = request
    const body = JSON.parse((await request.setEncoding('utf8').toArray()).join(''))
    const peer = (socket as TLSSocket).getPeerCertificate().subjectaltname
    received.push({ path, headers, body, peer })
    const [status, answer = ''] = await authority.answer(received.at(-1)!)
    response.writeHead(status).end(typeof answer === 'string' ? answer : JSON.stringify(answer))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  authority.url = `https://localhost:${(server.address() as AddressInfo).port}`
  return authority
}
