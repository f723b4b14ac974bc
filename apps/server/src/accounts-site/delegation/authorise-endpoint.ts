/**
 * Where an application sends people to sign in.
 *
 * The browser is sent only to a registered redirect URI of a known client. Otherwise a stranger could make links that
 * begin at this site and lead people anywhere.
 */
import type { Answer } from '../../http/answers.ts'
import { isChallenge } from '../../oauth/pkce.ts'
import type { Client } from '../clients/entries.ts'
import { redirectMatches } from '../clients/registry-redirects.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { findSiteSession } from '../common/session-cookie.ts'
import type { SiteRequest } from '../common/site-request.ts'
import { isToken } from '../common/token-form.ts'
import { backToClient, toSignIn } from '../openid-and-resources/redirect-answers.ts'
import type { DelegationServices } from './delegations.ts'

/**
 * Each must occur exactly once. The list also gives `readQuery` its return type, so a name added
 * here becomes mandatory and readable at once.
 */
const REQUIRED = [
  'client_id',
  'code_challenge',
  'code_challenge_method',
  'nonce',
  'redirect_uri',
  'response_type',
  'state',
] as const

/**
 * The request is checked in full before the session is looked up, so a faulty one fails alike for
 * people who are signed in and those who aren't. Those faults are thrown, not sent to the redirect
 * URI.
 */
export function authorise(site: SiteRequest & DelegationServices): Answer {
  const { query, clients, delegations } = site
  const asked = readQuery(query)
  const client = clients.get(asked.client_id)
  if (!client) throw new AuthorityError('invalid_client')
  const { redirect_uri: redirectUri, state, nonce, code_challenge: challenge } = asked
  if (!redirectMatches(client, redirectUri)) throw new AuthorityError('invalid_redirect_uri')
  if (asked.code_challenge_method !== 'S256' || !isChallenge(challenge)) {
    throw new AuthorityError(client.kind === 'web' ? 'invalid_pkce' : 'invalid_request')
  }
  if (asked.response_type !== 'code' || !isToken(state) || !isToken(nonce)) throw new AuthorityError('invalid_request')
  const scopes = readScope(query.get('scope'), client)

  const session = findSiteSession(site)
  // Passes on the request's own URL, so after signing in the same query arrives here and is
  // checked afresh.
  if (!session) return toSignIn(site.request.url!)
  try {
    const binding = { clientId: client.id, redirectUri, nonce, challenge }
    const code = delegations.authorise({ parentTokenHash: session.tokenHash, scopes, ...binding })
    return backToClient(redirectUri, { code }, state)
  } catch (error) {
    // Only these two reasons go back to the application. Others, such as `rate_limited`, are
    // thrown on, and so is an error of another class, whose empty code matches neither.
    const code = error instanceof AuthorityError ? error.code : ''
    if (code !== 'account_deleting' && code !== 'membership_required') throw error
    return backToClient(redirectUri, { error: code }, state)
  }
}

/**
 * `keys()` yields a name once per occurrence, so comparing lengths catches repeats: a second
 * `state` makes eight names against seven. A repeat that makes up for a missing name passes the
 * length but fails `every`.
 */
function readQuery(query: URLSearchParams): Record<(typeof REQUIRED)[number], string> {
  const names = [...query.keys()].filter((name) => name !== 'scope')
  const isExact = names.length === REQUIRED.length && REQUIRED.every((name) => query.has(name))
  if (!isExact || query.getAll('scope').length > 1) throw new AuthorityError('invalid_request')
  return Object.fromEntries(query) as Record<(typeof REQUIRED)[number], string>
}

/**
 * Leaving `scope` out is fine for any client, but sending it, even empty, is refused where the
 * client has none. "read  run" splits into `read`, an empty item and `run`, and the empty item
 * isn't allowed.
 */
function readScope(scope: string | null, { scopes: allowed }: Client): string[] {
  if (scope === null) return []
  if (allowed.length === 0) throw new AuthorityError('invalid_request')
  const asked = scope === '' ? [] : scope.split(' ')
  const isValid = asked.every((item) => allowed.includes(item)) && new Set(asked).size === asked.length
  if (!isValid) throw new AuthorityError('invalid_scope')
  return asked
}
