/**
 * Pages and command-line programs, which exchange and revoke by themselves for want of a backend.
 *
 * A page may call from where it is registered and read the answers, refusals as well. A command-line program is no
 * page, so a request of its name that comes from one is refused.
 */
import { exactObject } from '../../http/bodies.ts'
import { type PlainObject, ValidationError } from '../../validate/checks.ts'
import { noContent, siteJson } from '../answers.ts'
import { isJsonRequest, readVersionedJson } from '../bodies.ts'
import type { Client } from '../clients/entries.ts'
import { redirectOrigins } from '../clients/redirects.ts'
import type { SiteHandler, SiteRequest } from '../context.ts'
import { isToken, isVerifier } from '../delegation/wire-forms.ts'
import { AuthorityError, authorityErrorAnswer } from '../errors.ts'

/**
 * `device_name` is not among them because it is optional; `exchangePublicCode` takes it out before
 * the exact check.
 */
const EXCHANGE_KEYS = ['version', 'grant_type', 'client_id', 'code', 'redirect_uri', 'code_verifier', 'nonce'] as const

/**
 * A preflight has no body and so names no client. The origin of any registered page is enough
 * here, and the request that follows is checked against its own client.
 */
export const answerPreflight = readableByPages((site) => {
  if (!isPageOrigin(site)) throw new AuthorityError('forbidden')
  return noContent({ 'access-control-allow-methods': 'POST', 'access-control-allow-headers': 'content-type' })
})

export const exchangePublicCode = readableByPages(async (site) => {
  const { device_name: deviceName, ...body } = await readBody(site)
  const { grant_type, client_id, code, redirect_uri, code_verifier, nonce } = exactObject(
    body,
    EXCHANGE_KEYS,
    'unexpected members',
  )
  if (grant_type !== 'authorization_code') throw new ValidationError('unknown grant type')
  const client = publicClient(site, client_id)
  const isNative = client.kind === 'native'
  // `publicClient` has already refused web clients, so whatever isn't native here is a page.
  if (deviceName !== undefined && !isNative) throw new ValidationError('only a device has a name')
  if (typeof redirect_uri !== 'string' || !isToken(code) || !isToken(nonce) || !isVerifier(code_verifier)) {
    throw new ValidationError('invalid code')
  }

  // Counted before the exchange, so attempts with a wrong code or verifier use up the limit as
  // well.
  site.delegations.hitPublicLimit('token', client.id, site.address)
  // For a page the spread adds nothing, so `deviceName` is absent. For a native client it is
  // there, and `null` if the program gave no name.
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

/**
 * The client's id goes along with the handle, so the revocation knows which client asks for it.
 */
export const revokePublicHandle = readableByPages(async (site) => {
  const body = await readBody(site)
  const { client_id, handle } = exactObject(body, ['version', 'client_id', 'handle'], 'unexpected members')
  if (typeof client_id !== 'string' || !isToken(handle)) throw new ValidationError('invalid handle')
  const { id } = publicClient(site, client_id)
  site.delegations.hitPublicLimit('revoke', id, site.address)
  site.delegations.publicRevoke(handle, id)
  return noContent()
})

async function readBody({ request }: SiteRequest): Promise<PlainObject> {
  // Browsers send JSON to another origin only after a preflight, so insisting on this type keeps a
  // plain HTML form on a foreign page from getting through.
  if (!isJsonRequest(request)) throw new AuthorityError('unsupported_media_type')
  return readVersionedJson(request)
}

function publicClient({ clients, request }: SiteRequest, clientId: unknown): Client {
  if (typeof clientId !== 'string') throw new ValidationError('a client id is needed')
  const client = clients.get(clientId)
  if (!client || client.kind === 'web') throw new AuthorityError('invalid_client')
  const { origin } = request.headers
  // Browsers add an `Origin` header to a POST, so a native client's request must have none. A page
  // must come from an origin of its own redirect addresses; being registered for another client
  // isn't enough.
  const isAllowed = client.kind === 'native' ? origin === undefined : redirectOrigins(client).includes(origin ?? '')
  if (!isAllowed) throw new AuthorityError('forbidden')
  return client
}

/**
 * Asks whether any public client has this origin, not whether the one named in the request does. A
 * page that names the wrong client is thus refused but can read the refusal.
 */
function isPageOrigin({ clients, request }: SiteRequest): boolean {
  const { origin = '' } = request.headers
  return [...clients.values()].some((client) => client.kind === 'public' && redirectOrigins(client).includes(origin))
}

function readableByPages(handle: SiteHandler): SiteHandler {
  // The `async` matters: a handler like the one of `answerPreflight` throws directly instead of
  // returning a promise, and only this wrapper turns that into a rejection which `catch` below can
  // handle.
  const attempt = async (site: SiteRequest) => handle(site)
  return async (site) => {
    // Errors become answers before the headers are added, which is how a page gets to read
    // refusals too.
    const answer = await attempt(site).catch(authorityErrorAnswer)
    // Without the header below, the browser keeps the answer from the page that asked.
    if (!isPageOrigin(site)) return answer
    // The origin is repeated rather than given as `*`, so `vary` tells caches that the answer
    // depends on it. The answer's own headers come last and win.
    const headers = { 'access-control-allow-origin': site.request.headers.origin, vary: 'Origin', ...answer.headers }
    return { ...answer, headers }
  }
}
