/** A relay and the owner's PC behind it, over real sockets and TLS. Both can be told to misbehave. */
import { X509Certificate } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type RequestListener } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import type { AddressInfo, Socket } from 'node:net'
import { createSecureContext, type SecureVersion, TLSSocket } from 'node:tls'
import { WebSocket, WebSocketServer } from 'ws'
import { aCertificateAuthority } from '../../../apps/server/test/certificates.ts'
import { spkiSha256 } from '../src/proxy/connect-pinned.ts'
import { relayStream } from '../src/relay/relay-stream.ts'
import { buildTicketString, parseTicket } from '../src/ticket/ticket-string.ts'

/**
 * Both fill their fields of the ticket exactly, 43 characters and 32 hex digits;
 * `buildTicketString` throws otherwise.
 */
export const BEARER = 'b'.repeat(43)
const ROUTE_ID = 'a'.repeat(32)
const authority = await aCertificateAuthority()
const relayIdentity = await authority.issue({ type: 'ip', value: '127.0.0.1' })
const pcIdentity = await authority.issue()
/**
 * Issued by the same authority as the PC's certificate, but with another key, so the pin is what
 * tells the two apart.
 */
const otherIdentity = await authority.issue()

export async function aRelayAndPc(answer: RequestListener = (_request, response) => void response.end('answered')) {
  // Never listens on a port. It gets its connections from `serve`, which hands it TLS sessions
  // that came through the relay.
  const http = createServer(answer)
  const answerAs = ({ key, cert }: { key: string; cert: string }, maxVersion: SecureVersion, use: typeof serve) => {
    const secureContext = createSecureContext({ key, cert, maxVersion })
    return (socket: WebSocket) => {
      // The PC's end of TLS sits on the same kind of stream as the agent's, so the relay's socket
      // carries only encrypted bytes.
      const session = new TLSSocket(relayStream(socket), { isServer: true, secureContext })
      // Some agents here break off the handshake on purpose, and an error without a listener would
      // end the test process.
      session.on('error', () => {})
      use(session)
    }
  }
  const serve = (session: TLSSocket) => void http.emit('connection', session)
  /** What somebody could read who isn't the PC. */
  const stolen: Buffer[] = []
  // Collects what arrives after decryption. It stays empty as long as the agent refuses the
  // session before it sends a request.
  const steal = (session: TLSSocket) => void session.on('data', (data) => stolen.push(data))

  const tls = createHttpsServer(relayIdentity)
  const sockets = new WebSocketServer({
    server: tls,
    // Looks up `meet` at each connection, so a test can replace it at any time. If the replacement
    // doesn't call `take`, the agent is left waiting.
    verifyClient: ({ req }: { req: IncomingMessage }, take: (yes: boolean) => void) => relay.meet(req.socket, take),
  })
  const relay = {
    sockets,
    /** Whether the relay takes a new connection. */
    meet: (_connection: Socket, take: (yes: boolean) => void) => take(true),
    /** What the relay does with an agent's socket. */
    join: answerAs(pcIdentity, 'TLSv1.3', serve),
    paths: [] as string[],
  }
  // `join` is looked up here as well, so a test can put `playPc` or `playOldPc` in its place
  // before an agent dials.
  sockets.on('connection', (socket, { url = '' }) => {
    relay.paths.push(url)
    relay.join(socket)
  })
  await once(tls.listen(0, '127.0.0.1'), 'listening')

  // Has to wait until the server listens, because the port in the ticket is known only then.
  const ticket = buildTicketString({
    authority: `127.0.0.1:${(tls.address() as AddressInfo).port}`,
    routeId: ROUTE_ID,
    spki: spkiSha256(new X509Certificate(pcIdentity.cert)).toString('hex'),
    bearer: BEARER,
  })

  return {
    relay,
    /** Answers an agent in the place of the PC. */
    playPc: answerAs(otherIdentity, 'TLSv1.3', steal),
    playOldPc: answerAs(pcIdentity, 'TLSv1.2', steal),
    stolen,
    ca: relayIdentity.ca,
    ticketString: ticket,
    ticket: parseTicket(ticket),
    /** A client that trusts the relay's certificate. */
    WebSocketImpl: class extends WebSocket {
      constructor(address: string | URL, options?: object) {
        // The certificate comes after the caller's options, so they can't displace it.
        super(address, { ...options, ca: relayIdentity.ca })
      }
    } as typeof WebSocket,
    stop() {
      // Closing the server only stops new connections, so the agents' open sockets are cut first.
      for (const socket of sockets.clients) socket.terminate()
      http.closeAllConnections()
      tls.close()
    },
  }
}
