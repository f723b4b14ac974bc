/**
 * Routes for pages and command-line programs, which have no backend and exchange codes and revoke handles themselves.
 *
 * A page may call from its registered origins and can read the answers, refusals too. A request in the name of a
 * command-line program is refused when it comes from a page.
 */
import { exactObject, isJsonRequest } from '../../http/bodies.ts'
import { ANYBODY, type Handler, route } from '../../http/routes.ts'
import { isVerifier } from '../../oauth/pkce.ts'
import { type PlainObject, ValidationError } from '../../validate/checks.ts'
import type { Client } from '../clients/entries.ts'
import { redirectOrigins } from '../clients/registry-redirects.ts'
import { AuthorityError, answerSiteFailure } from '../common/authority-error.ts'
import { noContent, siteJson } from '../common/site-answers.ts'
import type { SiteRequest, SiteRoute } from '../common/site-request.ts'
import { isToken } from '../common/token-form.ts'
import { readVersionedJson } from '../common/versioned-json.ts'

import { authorise } from './authorise-endpoint.ts'
import type { DelegationServices } from './delegations.ts'

/**
 * The device's name isn't among these keys. It is taken out of the body first, since whether it
 * may be there depends on the kind of client.
 */
const EXCHANGE_KEYS = ['version', 'grant_type', 'client_id', 'code', 'redirect_uri', 'code_verifier', 'nonce'] as const

type DelegationRequest = SiteRequest & DelegationServices

/**
 * A preflight doesn't say which client the later request will name, so the origin of any
 * registered page will do. The request itself is then checked against its own client.
 */
const answerPreflight = readableByPages((site) => {
  if (!isPageOrigin(site)) throw new AuthorityError('forbidden')
  return noContent({ 'access-control-allow-methods': 'POST', 'access-control-allow-headers': 'content-type' })
})

/**
 * Checks the form of the body, then the client and its origin, then the limit, and only then tries
 * the code. A request refused in the earlier steps neither spends a code nor counts towards the
 * limit.
 */
const exchangePublicCode = readableByPages(async (site) => {
  const { device_name: deviceName, ...body } = await readBody(site)
  const { grant_type, client_id, code, redirect_uri, code_verifier, nonce } = exactObject(
    body,
    EXCHANGE_KEYS,
    'unexpected members',
  )
  if (grant_type !== 'authorization_code') throw new ValidationError('unknown grant type')
  const client = publicClient(site, client_id)
  const isNative = client.kind === 'native'
  if (deviceName !== undefined && !isNative) throw new ValidationError('only a device has a name')
  if (typeof redirect_uri !== 'string' || !isToken(code) || !isToken(nonce) || !isVerifier(code_verifier)) {
    throw new ValidationError('invalid code')
  }

  // Counted before the exchange, so that attempts with wrong codes use up the limit too.
  site.delegations.hitPublicLimit('token', client.id, site.address)
  // For a command-line program deviceName is always passed, as null when there is no name, because
  // exchange refuses such a client when the field is undefined. For a page it is left out.
  const delegation = site.delegations.exchange({
    code,
    clientId: client.id,
    redirectUri: redirect_uri,
    verifier: code_verifier,
    nonce,
    ...(isNative && { deviceName: deviceName ?? null }),
  })
  return siteJson(200, delegation)
})

const revokePublicHandle = readableByPages(async (site) => {
  const body = await readBody(site)
  const { client_id, handle } = exactObject(body, ['version', 'client_id', 'handle'], 'unexpected members')
  if (typeof client_id !== 'string' || !isToken(handle)) throw new ValidationError('invalid handle')
  const { id } = publicClient(site, client_id)
  // Counted apart from the token route, so revoking doesn't use up the requests for exchanging
  // codes.
  site.delegations.hitPublicLimit('revoke', id, site.address)
  site.delegations.publicRevoke(handle, id)
  return noContent()
})

// biome-ignore format: a table reads by its columns
export const delegationRoutes: readonly SiteRoute<DelegationServices>[] = [
  route('GET',     '/v1/authorise',      ANYBODY, authorise),
  route('OPTIONS', '/v1/public/token',   ANYBODY, answerPreflight),
  route('POST',    '/v1/public/token',   ANYBODY, exchangePublicCode),
  route('OPTIONS', '/v1/public/revoke',  ANYBODY, answerPreflight),
  route('POST',    '/v1/public/revoke',  ANYBODY, revokePublicHandle),
]

async function readBody({ request }: SiteRequest): Promise<PlainObject> {
  // Browsers let a page send some content types, such as text/plain, to another origin without a
  // preflight. JSON isn't one of them.
  if (!isJsonRequest(request)) throw new AuthorityError('unsupported_media_type')
  return readVersionedJson(request)
}

/**
 * Returns the client that the body names, provided that the request may speak for it. An unknown
 * client and one with a backend get the same error.
 */
function publicClient({ clients, request }: DelegationRequest, clientId: unknown): Client {
  if (typeof clientId !== 'string') throw new ValidationError('a client id is needed')
  const client = clients.get(clientId)
  if (!client || client.kind === 'web') throw new AuthorityError('invalid_client')
  const { origin } = request.headers
  // Browsers add an origin to a POST, so a command-line program must come without one. A page
  // needs one of its own registered origins, and without an origin it is refused.
  const isAllowed = client.kind === 'native' ? origin === undefined : redirectOrigins(client).includes(origin ?? '')
  if (!isAllowed) throw new AuthorityError('forbidden')
  return client
}

/**
 * True for the origin of any registered page, whichever client the request names.
 */
function isPageOrigin({ clients, request }: DelegationRequest): boolean {
  const { origin = '' } = request.headers
  return [...clients.values()].some((client) => client.kind === 'public' && redirectOrigins(client).includes(origin))
}

/**
 * Wraps a handler so that its failures become answers first and get the headers for pages
 * afterwards. In the other order a page couldn't read why it was refused.
 */
function readableByPages(handle: Handler<DelegationRequest>): Handler<DelegationRequest> {
  // The async function turns a synchronous throw, as in answerPreflight, into a rejection, which
  // the catch below needs.
  const attempt = async (site: DelegationRequest) => handle(site)
  return async (site) => {
    const answer = await attempt(site).catch(answerSiteFailure)
    if (!isPageOrigin(site)) return answer
    // The answer differs by origin, so caches are told to keep the answers apart. The handler's
    // own headers come last and win over these two.
    const headers = { 'access-control-allow-origin': site.request.headers.origin, vary: 'Origin', ...answer.headers }
    return { ...answer, headers }
  }
}
