/**
 * The back channel: where the backends of applications redeem codes and ask about handles.
 *
 * Which of them a caller is follows from the name in its certificate and from nothing that it sends. While Kol is
 * among the applications, a certificate must carry that one name alone, and neither Kol nor Mirel gets at the other's
 * people whatever the lists allow.
 */
import type { IncomingMessage, RequestListener } from 'node:http'
import { type Answer, sendAnswer } from '../../http/answers.ts'
import { exactObject } from '../../http/bodies.ts'
import { ValidationError } from '../../validate/checks.ts'
import { noContent, siteJson } from '../answers.ts'
import { isJsonRequest, readVersionedJson } from '../bodies.ts'
import type { ClientRegistry } from '../clients/client-registry.ts'
import { isSanEntry, type ResourceServer } from '../clients/entries.ts'
import type { Delegations } from '../delegation/delegations.ts'
import { isToken, isVerifier } from '../delegation/wire-forms.ts'
import { AuthorityError, authorityErrorAnswer } from '../errors.ts'
import { allSans, peerSans } from './peer-identity.ts'

interface BackchannelOptions {
  delegations: Delegations
  registry: ClientRegistry
  /** Another client than Mirel's is then a mistake in the request, not one that could be registered. */
  mirelOnly: boolean
}

/**
 * Gets the parsed body and the peer already identified by its certificate. A route refuses by
 * throwing, and the listener at the end turns the error into an answer.
 */
type Route = (body: unknown, peer: ResourceServer) => Answer

/**
 * `version` is listed although the route does not read it, because the body still carries it and
 * members beyond these are refused.
 */
const EXCHANGE_KEYS = ['version', 'grant_type', 'client_id', 'code', 'redirect_uri', 'code_verifier', 'nonce'] as const

export function createBackchannelHandler({ delegations, registry, mirelOnly }: BackchannelOptions): RequestListener {
  const { clients, resourceServers } = registry
  // Settled once, when the handler is made. It turns on the stricter rules for names in `identify`
  // and for audiences in `assertAudience`.
  const kolIsThere = clients.has('kol')

  const routes: Record<string, Route> = {
    '/v1/token'(body, peer) {
      const {
        grant_type,
        client_id: clientId,
        code,
        redirect_uri: redirectUri,
        code_verifier: verifier,
        nonce,
      } = exactObject(body, EXCHANGE_KEYS, 'unexpected members')
      // Kept as a constant so that TypeScript knows both values to be strings after the check
      // below.
      const areTexts = typeof clientId === 'string' && typeof redirectUri === 'string'
      if (
        grant_type !== 'authorization_code' ||
        !areTexts ||
        !isToken(code) ||
        !isToken(nonce) ||
        !isVerifier(verifier)
      ) {
        throw new ValidationError('invalid code')
      }
      const client = clients.get(clientId)
      // The order decides the answer: an unknown client is a bad request while Mirel is alone,
      // otherwise `invalid_client`, as is a known client that is not `web`. A `web` client of
      // somebody else then gives `wrong_audience`. The exchange comes last, so none of these
      // refusals uses up the code.
      if (!client && mirelOnly) throw new ValidationError('unknown client')
      if (client?.kind !== 'web') throw new AuthorityError('invalid_client')
      assertAudience(peer, peer.redeems, clientId)
      return siteJson(200, delegations.exchange({ code, clientId, redirectUri, verifier, nonce }))
    },

    '/v1/introspect'(body, peer) {
      const { handle, aud } = readHandle(body, peer)
      return siteJson(200, delegations.introspect(handle, aud))
    },

    '/v1/revoke'(body, peer) {
      const { handle, aud } = readHandle(body, peer)
      delegations.revoke(handle, aud)
      return noContent()
    },
  }

  async function answer(request: IncomingMessage): Promise<Answer> {
    const target = request.url ?? ''
    const route = routes[target.split('?', 1)[0]!]
    if (!route) throw new AuthorityError('not_found')
    // Comes before the checks of method, type and body, so a peer without an accepted name gets
    // 401 or 403 whatever it sends, and its body is never read.
    const peer = identify(request)
    if (request.method !== 'POST' || target.includes('?') || !isJsonRequest(request)) {
      throw new ValidationError('a JSON body is needed')
    }
    return route(await readVersionedJson(request), peer)
  }

  // No name at all gives 401, a name that leads to no single server 403. With Kol there,
  // ['DNS:mirel.example', 'DNS:kol.example'] is ambiguous by its length alone. Without Kol several
  // names may stand, as long as exactly one server matches.
  function identify(request: IncomingMessage): ResourceServer {
    const names = kolIsThere ? allSans(request) : peerSans(request)
    if (names.length === 0) throw new AuthorityError('unauthorised')
    const isAmbiguous = kolIsThere && (names.length > 1 || !isSanEntry(names[0]))
    const [peer, ...others] = [...resourceServers.values()].filter(({ identity }) => names.includes(identity))
    if (isAmbiguous || !peer || others.length > 0) throw new AuthorityError('wrong_audience')
    return peer
  }

  // Checks the audience as well, so introspection and revocation cannot reach the delegations with
  // one that the peer may not use. Revoking goes by the `introspects` list too.
  function readHandle(body: unknown, peer: ResourceServer) {
    const { handle, aud } = exactObject(body, ['version', 'handle', 'aud'], 'unexpected members')
    if (!isToken(handle) || typeof aud !== 'string') throw new ValidationError('invalid handle')
    assertAudience(peer, peer.introspects, aud)
    return { handle, aud }
  }

  // Mirel and Kol need a list that holds their own id and nothing else. Were Mirel permitted
  // ['mirel', 'kol'], even its request for 'mirel' would be refused, as `permitted.length` is 2.
  // Other servers go by their list alone.
  function assertAudience({ id }: ResourceServer, permitted: readonly string[], clientId: string) {
    const isSeparate = kolIsThere && (id === 'mirel' || id === 'kol')
    const isOwn = permitted.length === 1 && clientId === id
    if (!permitted.includes(clientId) || (isSeparate && !isOwn)) throw new AuthorityError('wrong_audience')
  }

  return (request, response) => {
    // The first `catch` makes an answer of whatever was thrown. If that or the sending fails, the
    // last one drops the connection, so no rejection is left unhandled.
    answer(request)
      .catch(authorityErrorAnswer)
      .then((answer) => sendAnswer(request, response, answer, {}))
      .catch(() => response.destroy())
  }
}
