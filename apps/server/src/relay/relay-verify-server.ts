/**
 * Where a relay asks whether the token of a route is good.
 *
 * This listener is for the relay alone: it lets in only whoever has a certificate of the right authority, and answers only
 * the one name that the operator has set.
 */
import type { IncomingMessage } from 'node:http'
import { createServer, type Server } from 'node:https'
import { type Answer, json } from '../http/answers.ts'
import { BodyTooLargeError, exactObject, isJsonRequest, readJson } from '../http/bodies.ts'
import { tendConnections } from '../http/connections.ts'
import { failure, failureTable } from '../http/failures.ts'
import { createListener } from '../http/listener.ts'
import { isSanEntry, peerSans } from '../http/peer-identity.ts'
import { AccessDeniedError, NotFoundError } from '../lib/refusals.ts'
import { ValidationError } from '../validate/checks.ts'
import type { RelayRoutes } from './relay-routes.ts'

const MAX_BODY_BYTES = 1024

interface RelayVerifyOptions {
  relayRoutes: Pick<RelayRoutes, 'verify'>
  /** PEM texts. Only client certificates of this CA are let in. */
  tls: { cert: string; key: string; ca: string }
  /** The name in the relay's certificate, such as "DNS:relay.example". */
  relayIdentity: string
  /** Returns the names in the certificate of whoever asks. */
  identify?: (request: IncomingMessage) => readonly string[]
}

/** Returns the HTTPS server, not listening yet. */
export function createRelayVerifyServer({
  relayRoutes,
  tls,
  relayIdentity,
  identify = peerSans,
}: RelayVerifyOptions): Server {
  // Without a CA of its own, Node would take the certificates of every public authority.
  if (!relayRoutes || !tls?.cert || !tls.key || !tls.ca || !isSanEntry(relayIdentity)) {
    throw new Error(
      "the relay verify listener needs routes, a TLS cert, key and CA, and the relay's exact SAN identity",
    )
  }

  async function answer(request: IncomingMessage): Promise<Answer> {
    if (!identify(request).includes(relayIdentity)) throw new AccessDeniedError()
    const [path] = (request.url ?? '').split('?', 1)
    if (path !== '/internal/relay/verify' || request.method !== 'POST') throw new NotFoundError()
    if (!isJsonRequest(request)) throw new ValidationError('a JSON body is needed')
    const body = exactObject(await readJson(request, MAX_BODY_BYTES), ['version', 'tokenHash'], 'unexpected members')
    if (body.version !== 1) throw new ValidationError('version must be 1')
    return json(200, relayRoutes.verify(body.tokenHash))
  }

  const { cert, key, ca } = tls
  const server = createServer(
    { cert, key, ca, requestCert: true, rejectUnauthorized: true },
    createListener(answer, answerFailure),
  )
  tendConnections(server)
  return server
}

const answerFailure = failureTable(
  [
    failure(AccessDeniedError, () => json(403, { error: 'forbidden' })),
    failure(NotFoundError, () => json(404, { error: 'not_found' })),
    // The rest of the body isn't read, so the connection can't carry another request.
    failure(BodyTooLargeError, () => json(413, { error: 'payload_too_large' }, { connection: 'close' })),
    failure(ValidationError, () => json(400, { error: 'invalid_request' })),
  ],
  () => json(500, { error: 'internal_error' }),
)
