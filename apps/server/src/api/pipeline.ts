/**
 * The way of every request: the gates in their fixed order, then its route.
 *
 * The path is compared exactly as it was received, so that no other way of writing it gets past a gate.
 */
import type { IncomingMessage, RequestListener } from 'node:http'
import { isMachineBearer } from '../agents/machines/machines.ts'
import { type Answer, corsHeadersFor, json } from '../http/answers.ts'
import type { ApiRequest, ApiRoute } from '../http/api-request.ts'
import { AuthError } from '../http/auth-error.ts'
import { bearerOf } from '../http/bearer.ts'
import { assertRouteAllowed, noteCaller, noteNetwork, wrongCaller } from '../http/callers.ts'
import { createListener } from '../http/listener.ts'
import { isFromOtherSite } from '../http/other-sites.ts'
import { clientIp, requestProtocol } from '../http/proxy.ts'
import { ANYBODY, findRoute, pathValues, type Received } from '../http/routes.ts'
import { takeTurn } from '../http/turns.ts'
import { networkOf, wholeNetworkOf } from '../lib/network-of.ts'
import { NotFoundError } from '../lib/refusals.ts'
import { isPrivacyPassIssuerPath } from '../token-issuer/token-issuer.ts'
import { answerApiFailure } from './api-failures.ts'
import { apiRoutesOf, routePolicy } from './api-routes.ts'
import { authenticate } from './authenticate.ts'
import { isCloudPath, isRelayRoutesPath, isRemoteMcpPath, isSignedUsePath } from './service-paths.ts'
import type { HandlerParts, Services } from './services.ts'

const HEALTHY: Answer = { status: 204, headers: { 'cache-control': 'no-store' }, cors: false }

export function createRequestHandler(parts: HandlerParts): RequestListener {
  const { services } = parts
  const routes = apiRoutesOf(services)
  return createListener(
    (request) => answerRequest(parts, routes, request),
    answerApiFailure,
    corsHeadersFor(services.webOrigin),
  )
}

async function answerRequest(
  parts: HandlerParts,
  routes: readonly ApiRoute<Services>[],
  request: IncomingMessage,
): Promise<Answer> {
  const { auth, services, oidc } = parts
  const { method = '' } = request
  const { path, query } = splitTarget(request.url ?? '')
  const received: Received = { request, query, address: networkOf(clientIp(request, auth)) }
  // Strangers take turns by network, and somebody with a whole one would have 65,536 turns.
  noteNetwork(request, wholeNetworkOf(received.address))
  const protocol = () => requestProtocol(request, auth.trustProxy)

  if (path.startsWith('/internal/relay/')) throw new NotFoundError()
  if (!services.tokenIssuer && isPrivacyPassIssuerPath(path)) throw new NotFoundError()
  if (oidc?.owns(path, request)) return oidc.answer(path, { ...received, protocol: protocol() })
  if (isMachineBearer(bearerOf(request))) {
    authenticate(request, auth, services.machines)
    if (routePolicy(method, path).machine !== 'yes') throw wrongCaller()
  }
  if (!services.remoteMcp && isRemoteMcpPath(path)) throw new NotFoundError()
  if (path.startsWith('/v1/')) return answerAccountsSite(parts, path, received, protocol)
  if (method === 'OPTIONS') return preflightAnswer(path)
  if (services.remoteMcp && path === '/mcp') return services.remoteMcp.answerMcp(received)
  if (method === 'GET' && path === '/healthz') return HEALTHY

  const httpsOnly = services.webOrigin.startsWith('https:') && path.startsWith('/api/')
  if (httpsOnly && protocol() !== 'https') throw new AuthError('HTTPS is required', 403, 'forbidden')

  const route = findRoute(routes, path, method)
  // No row says whether agents may call an open route. A handler there that asks who is calling takes people alone.
  const allowAgent = route?.callers !== ANYBODY
  const prove = () => authenticate(request, auth, services.machines, { allowAgent })
  const asked: ApiRequest & Services = { ...services, ...received, authenticate: prove }
  if (route?.callers === ANYBODY) {
    if (method === 'POST' && isFromOtherSite(request.headers, ownOriginsOf(parts))) {
      throw new AuthError('request origin is not allowed', 403, 'forbidden')
    }
    return route.handle(asked, ...pathValues(route, path))
  }
  if (!services.cloudTickets && isCloudPath(path)) throw new NotFoundError()

  let principal = prove()
  noteCaller(request, principal, prove)
  const turn = takeTurn(request)
  if (turn) {
    await turn
    principal = prove()
  }
  assertRouteAllowed(principal, route?.callers ?? routePolicy(method, path), auth, services.posture.strictMode)
  if (isSignedUsePath(path)) services.agentUses?.assertIntentV2Enabled()
  if (!route) throw new NotFoundError()
  return route.handle({ ...asked, principal }, ...pathValues(route, path))
}

/** The accounts site's own sign-in page calls the same routes as the web vault. */
function ownOriginsOf({ auth, services, accountsSite }: HandlerParts) {
  return [services.webOrigin, accountsSite?.origin, auth.mode === 'accounts' && auth.publicOrigin]
}

/** Pages of the web vault can read none of these answers. */
async function answerAccountsSite(
  { accountsSite }: HandlerParts,
  path: string,
  received: Received,
  protocol: () => string,
): Promise<Answer> {
  if (!accountsSite) return { ...json(404, { version: 1, error: 'not_found' }), cors: false }
  if (accountsSite.origin.startsWith('https:') && protocol() !== 'https') {
    return { ...json(403, { version: 1, error: 'forbidden' }), cors: false }
  }
  return accountsSite.answer(path, received)
}

/** Cut by hand: a URL parser would resolve ".." and rewrite what it doesn't like. */
function splitTarget(target: string) {
  const [path = ''] = target.split('?', 1)
  return { path, query: new URLSearchParams(target.slice(path.length)) }
}

function preflightAnswer(path: string): Answer {
  const headers: Answer['headers'] = { 'cache-control': 'no-store' }
  if (path.startsWith('/api/machines/') || isRelayRoutesPath(path)) {
    headers['access-control-allow-methods'] = 'GET,PUT,POST,DELETE,OPTIONS'
  }
  return { status: 204, headers, cors: true }
}
