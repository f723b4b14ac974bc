/** The routes of the authorisation server. Clients and strangers call all of them but the last, which is the owner's. */
import { type Answer, json } from '../../http/answers.ts'
import {
  type ApiRequest,
  type ApiRoute,
  type CallerRequest,
  readCallerJson,
  sessionOf,
} from '../../http/api-request.ts'
import { AuthError } from '../../http/auth-error.ts'
import { readForm, readJson } from '../../http/bodies.ts'
import { USER_ONLY } from '../../http/callers.ts'
import { type FailureRow, failure } from '../../http/failures.ts'
import { ANYBODY, route } from '../../http/routes.ts'
import { invalidRequest, OAuthError } from '../../oauth/oauth-error.ts'
import { isPlainObject, type PlainObject } from '../../validate/checks.ts'
import { isLoopbackRedirect } from '../clients/hosted-redirects.ts'
import { UnfetchedDocument } from '../clients/metadata-clients.ts'
import type { RemoteMcp } from '../remote-mcp.ts'
import { refusalPage } from './consent/refusal-page.ts'

interface AuthorisationServices {
  remoteMcp: RemoteMcp
}

type Asked = ApiRequest & AuthorisationServices

// biome-ignore format: a table reads by its columns
export const authorisationRoutes: readonly ApiRoute<AuthorisationServices>[] = [
  route('GET',  '/.well-known/oauth-protected-resource',      ANYBODY,    describeResource),
  route('GET',  '/.well-known/oauth-protected-resource/mcp',  ANYBODY,    describeResource),
  route('GET',  '/.well-known/oauth-authorization-server',    ANYBODY,    describeServer),
  route('POST', '/oauth/register',                            ANYBODY,    register),
  route('GET',  '/oauth/authorize',                           ANYBODY,    askOwner),
  route('GET',  '/oauth/consent-info',                        ANYBODY,    describeClient),
  route('POST', '/oauth/token',                               ANYBODY,    exchange),
  route('POST', '/oauth/authorize',                           USER_ONLY,  decide),
]

export const hostedOAuthFailures: readonly FailureRow[] = [
  failure(OAuthError, ({ status, code, description, headers }) =>
    json(status, { error: code, error_description: description }, headers),
  ),
]

function describeResource({ remoteMcp }: Asked) {
  return json(200, remoteMcp.metadata('resource'))
}

function describeServer({ remoteMcp }: Asked) {
  return json(200, remoteMcp.metadata('server'))
}

async function register({ request, address, remoteMcp }: Asked) {
  return json(201, remoteMcp.register(await readJson(request), address))
}

/** Sends the browser on to the page that asks the owner. */
async function askOwner(asked: Asked): Promise<Answer> {
  try {
    const headers = {
      location: asked.remoteMcp.consentUrl(await readRequest(asked)),
      'cache-control': 'no-store',
      'content-security-policy': "frame-ancestors 'none'",
      'x-frame-options': 'DENY',
    }
    return { status: 302, headers, cors: false }
  } catch (error) {
    const isForPerson = asked.request.headers.accept?.includes('text/html')
    if (isForPerson && error instanceof OAuthError) return refusalPage(error)
    throw error
  }
}

async function describeClient(asked: Asked) {
  const parameters = await readRequest(asked)
  return json(200, asked.remoteMcp.consentInfo(parameters))
}

async function exchange({ request, address, remoteMcp }: Asked) {
  return json(200, remoteMcp.exchange(await readForm(request), address, { dpop: request.headers.dpop }))
}

async function decide(asked: CallerRequest & AuthorisationServices) {
  const { remoteMcp, principal } = asked
  const body = await readCallerJson(asked)
  const decision = isPlainObject(body) ? body : {}
  await remoteMcp.prepareClient(decision.client_id, principal.userId).catch((error) => {
    if (!needsNoDocument(error, decision)) throw error
  })
  if (decision.decision === 'deny') return json(200, { redirectTo: remoteMcp.deny(decision) })
  if (decision.decision !== 'approve') throw new AuthError('connection denied', 403, 'access_denied')
  // Asked for only now: the session may have ended while the client was prepared.
  return json(200, { redirectTo: remoteMcp.authorise(sessionOf(asked), decision) })
}

/** Reads what the client asks for, and prepares the client. */
async function readRequest({ query, remoteMcp }: Asked): Promise<Record<string, string>> {
  const parameters = Object.fromEntries(query)
  // The owner could otherwise be shown one client while another one gets the code.
  if (Object.keys(parameters).length < query.size) {
    throw invalidRequest('A parameter is repeated')
  }
  await remoteMcp.prepareClient(parameters.client_id, null).catch((error) => {
    // Strangers have used up the fetches of this minute. The owner is asked all the same: their decision brings its own.
    if (error.code !== 'slow_down' && !needsNoDocument(error, parameters)) throw error
  })
  return parameters
}

/**
 * Whether a client may connect although its document couldn't be fetched, as when this server has no internet. That holds
 * for programs on the person's own device: anybody can register one with the same redirect, so nothing rests on the
 * document.
 */
function needsNoDocument(error: unknown, { redirect_uri: redirectUri }: PlainObject): boolean {
  return error instanceof UnfetchedDocument && isLoopbackRedirect(redirectUri)
}
