/**
 * The back channel: where the backends of applications redeem codes and ask about handles.
 *
 * The server knows a backend by the name in its certificate, and by nothing in the request. While Kol is among the
 * applications, a certificate must carry that one name alone. Kol and Mirel can then use only their own codes and
 * handles, whatever the client registry allows.
 */
import type { IncomingMessage, RequestListener } from 'node:http'
import type { Answer } from '../../http/answers.ts'
import { exactObject, isJsonRequest } from '../../http/bodies.ts'
import { createListener } from '../../http/listener.ts'
import { allSans, isSanEntry, PEER, peerSans } from '../../http/peer-identity.ts'
import { findRoute, type Route, route } from '../../http/routes.ts'
import { isVerifier } from '../../oauth/pkce.ts'
import { type PlainObject, ValidationError } from '../../validate/checks.ts'
import type { ClientRegistry } from '../clients/client-registry.ts'
import type { ResourceServer } from '../clients/entries.ts'
import { AuthorityError, answerSiteFailure } from '../common/authority-error.ts'
import { noContent, siteJson } from '../common/site-answers.ts'
import { isToken } from '../common/token-form.ts'
import { readVersionedJson } from '../common/versioned-json.ts'
import type { Delegations } from '../delegation/delegations.ts'

interface BackchannelOptions {
  delegations: Delegations
  registry: ClientRegistry
  /** Whether Mirel is the only application. A request that names another client is then an `invalid_request`. */
  mirelOnly: boolean
}

/** What the handler of a row gets: the backend that the caller's certificate names, and the body. */
interface PeerCall {
  peer: ResourceServer
  body: PlainObject
}

const EXCHANGE_KEYS = ['version', 'grant_type', 'client_id', 'code', 'redirect_uri', 'code_verifier', 'nonce'] as const

export function createBackchannelHandler({ delegations, registry, mirelOnly }: BackchannelOptions): RequestListener {
  const { clients, resourceServers } = registry
  const kolIsThere = clients.has('kol')

  const routes: readonly Route<PeerCall, typeof PEER>[] = [
    route('POST', '/v1/token', PEER, redeemCode),
    route('POST', '/v1/introspect', PEER, introspect),
    route('POST', '/v1/revoke', PEER, revoke),
  ]

  function redeemCode({ peer, body }: PeerCall) {
    const {
      grant_type,
      client_id: clientId,
      code,
      redirect_uri: redirectUri,
      code_verifier: verifier,
      nonce,
    } = exactObject(body, EXCHANGE_KEYS, 'unexpected members')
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
    if (!client && mirelOnly) throw new ValidationError('unknown client')
    if (client?.kind !== 'web') throw new AuthorityError('invalid_client')
    assertAudience(peer, peer.redeems, clientId)
    return siteJson(200, delegations.exchange({ code, clientId, redirectUri, verifier, nonce }))
  }

  function introspect(asked: PeerCall) {
    const { handle, aud } = readHandle(asked)
    return siteJson(200, delegations.introspect(handle, aud))
  }

  function revoke(asked: PeerCall) {
    const { handle, aud } = readHandle(asked)
    delegations.revoke(handle, aud)
    return noContent()
  }

  async function answer(request: IncomingMessage): Promise<Answer> {
    const target = request.url ?? ''
    const found = findRoute(routes, target.split('?', 1)[0]!)
    if (!found) throw new AuthorityError('not_found')
    const peer = identify(request)
    if (request.method !== found.method || target.includes('?') || !isJsonRequest(request)) {
      throw new ValidationError('a JSON body is needed')
    }
    return found.handle({ peer, body: await readVersionedJson(request) })
  }

  function identify(request: IncomingMessage): ResourceServer {
    const names = kolIsThere ? allSans(request) : peerSans(request)
    if (names.length === 0) throw new AuthorityError('unauthorised')
    const isAmbiguous = kolIsThere && (names.length > 1 || !isSanEntry(names[0]))
    const [peer, ...others] = [...resourceServers.values()].filter(({ identity }) => names.includes(identity))
    if (isAmbiguous || !peer || others.length > 0) throw new AuthorityError('wrong_audience')
    return peer
  }

  function readHandle({ peer, body }: PeerCall) {
    const { handle, aud } = exactObject(body, ['version', 'handle', 'aud'], 'unexpected members')
    if (!isToken(handle) || typeof aud !== 'string') throw new ValidationError('invalid handle')
    assertAudience(peer, peer.introspects, aud)
    return { handle, aud }
  }

  function assertAudience({ id }: ResourceServer, permitted: readonly string[], clientId: string) {
    const isSeparate = kolIsThere && (id === 'mirel' || id === 'kol')
    const isOwn = permitted.length === 1 && clientId === id
    if (!permitted.includes(clientId) || (isSeparate && !isOwn)) throw new AuthorityError('wrong_audience')
  }

  return createListener(answer, answerSiteFailure)
}
