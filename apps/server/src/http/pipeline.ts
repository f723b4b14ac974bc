/**
 * The way of every request: the gates in their fixed order, then its route.
 *
 * The path is compared exactly as it was received, so that no other way of writing it gets past a gate.
 */
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { AuthError } from '../accounts/errors.ts'
import { NotFoundError } from '../store/errors.ts'
import { isPrivacyPassIssuerPath } from '../vault/token-issuer/token-issuer.ts'
import { type Answer, corsHeadersFor, json, sendAnswer } from './answers.ts'
import { authenticate, hasMachineToken } from './authenticate.ts'
import { assertRouteAllowed, wrongCaller } from './callers.ts'
import type { Services } from './context.ts'
import { errorAnswer } from './errors.ts'
import { clientIp, requestProtocol } from './proxy.ts'
import { findRoute, routePolicy } from './routes.ts'
import { turnOf } from './sent-ahead.ts'
import { isCloudPath, isRelayRoutesPath, isRemoteMcpPath } from './service-paths.ts'

const HEALTHY: Answer = { status: 204, headers: { 'cache-control': 'no-store' }, cors: false }

export function createRequestHandler(services: Services): RequestListener {
  const corsHeaders = corsHeadersFor(services.webOrigin)

  async function respond(request: IncomingMessage, response: ServerResponse) {
    await turnOf(request, response)
    const answer = await answerRequest(services, request).catch(errorAnswer)
    await sendAnswer(request, response, answer, corsHeaders)
  }

  return (request, response) => {
    // Part of the answer may be on its way, so no other can follow: the client has to see that it broke off.
    respond(request, response).catch(() => response.destroy())
  }
}

async function answerRequest(services: Services, request: IncomingMessage): Promise<Answer> {
  const { auth, oidc, tokenIssuer, webOrigin, strictApproval } = services
  const { method } = request
  const { path, query } = splitTarget(request.url ?? '')

  if (path.startsWith('/internal/relay/')) throw new NotFoundError()
  if (!tokenIssuer && isPrivacyPassIssuerPath(path)) throw new NotFoundError()
  if (oidc?.owns(path, request)) {
    const protocol = requestProtocol(request, auth.trustProxy)
    return oidc.answer(path, { request, query, address: clientIp(request, auth), protocol })
  }
  if (hasMachineToken(request)) {
    authenticate(request, auth)
    if (routePolicy(method, path).machine !== 'yes') throw wrongCaller()
  }
  if (isRemoteMcpPath(path)) throw new NotFoundError()
  if (path.startsWith('/v1/')) return answerAccountsSite(services, request, path, query)
  if (method === 'OPTIONS') return preflightAnswer(path)
  if (method === 'GET' && path === '/healthz') return HEALTHY

  const httpsOnly = webOrigin.startsWith('https:') && path.startsWith('/api/')
  if (httpsOnly && requestProtocol(request, auth.trustProxy) !== 'https') {
    throw new AuthError('HTTPS is required', 403, 'forbidden')
  }

  const route = findRoute(method, path)
  const context = { ...services, request, query }
  const pathValues = route?.path.exec(path)?.slice(1) ?? []
  if (route?.open && route.isServed(auth)) return route.handle(context, ...pathValues)
  if (isCloudPath(path)) throw new NotFoundError()

  const principal = authenticate(request, auth)
  assertRouteAllowed(principal, routePolicy(method, path), auth, strictApproval)
  if (!route || route.open) throw new NotFoundError()
  return route.handle({ ...context, principal }, ...pathValues)
}

/** Of these answers pages of the web vault can read none. */
async function answerAccountsSite(
  { accountsSite, auth }: Services,
  request: IncomingMessage,
  path: string,
  query: URLSearchParams,
): Promise<Answer> {
  if (!accountsSite) return { ...json(404, { version: 1, error: 'not_found' }), cors: false }
  if (accountsSite.origin.startsWith('https:') && requestProtocol(request, auth.trustProxy) !== 'https') {
    return { ...json(403, { version: 1, error: 'forbidden' }), cors: false }
  }
  return accountsSite.answer(path, { request, query, address: clientIp(request, auth) })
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
