import type { Answer } from '../../http/answers.ts'
import { findSiteSession } from '../common/session-cookie.ts'
import type { OAuthRequest } from '../openid-and-resources/oauth-context.ts'
import { readParameters } from '../openid-and-resources/parameters.ts'
import { backToClient, toSignIn } from '../openid-and-resources/redirect-answers.ts'
import { AUTHORIZATION_KEYS, REAUTH_PARAM, readAuthorizationRequest } from './authorization-request.ts'
import type { Provider } from './provider-context.ts'

/** A smaller `max_age` counts as this after a new sign-in, since the way back from the sign-in page takes time. */
const REAUTH_MAX_AGE_FLOOR_SECONDS = 120

/** Where a relying party sends people to sign in. */
export function authorize(provider: Provider, { request, query }: OAuthRequest): Answer {
  const { accounts, clients, codes, reauthentications, accountUsable } = provider
  const parameters = readParameters(query, AUTHORIZATION_KEYS)
  const marker = parameters[REAUTH_PARAM]
  // The marker is spent before anything is checked, so that it is good for one request only, even a refused one.
  const sentAway = marker === undefined ? undefined : reauthentications.finish(marker, parameters)
  const asked = readAuthorizationRequest(parameters, clients)
  const { clientId, redirectUri, challenge, scope, state, nonce, prompt, maxAge } = asked
  const refusal = (error: string) => backToClient(redirectUri, { error }, state)

  const session = findSiteSession({ accounts, request })
  const mayBeAsked = prompt !== 'none' && marker === undefined
  if (!session) return mayBeAsked ? toSignIn(request.url!) : refusal('login_required')
  const { accountId, tokenHash: parentTokenHash } = session
  if (!accountUsable(accountId)) return refusal('access_denied')

  const authTime = Math.floor(session.createdAt / 1000)
  const age = Math.floor(accounts.now() / 1000) - authTime
  if (marker === undefined) {
    const suffices = prompt !== 'login' && (maxAge === undefined || age <= maxAge)
    if (!suffices) {
      if (!mayBeAsked) return refusal('login_required')
      const again = new URLSearchParams(query)
      again.append(REAUTH_PARAM, reauthentications.begin(parameters, parentTokenHash))
      return toSignIn(`/oidc/authorize?${again}`)
    }
  } else {
    // The times alone aren't enough: if the clock was set back, the old session looks newer than the request too.
    const isOther = parentTokenHash !== sentAway?.parent_token_hash
    const isNew = sentAway !== undefined && isOther && session.createdAt > sentAway.requested_at
    const isRecent = maxAge === undefined || age <= Math.max(maxAge, REAUTH_MAX_AGE_FLOOR_SECONDS)
    if (!isNew || !isRecent) return refusal('login_required')
  }

  const code = codes.issue({
    client_id: clientId,
    redirect_uri: redirectUri,
    account_id: accountId,
    parent_token_hash: parentTokenHash,
    auth_time: authTime,
    challenge,
    scope,
    nonce,
  })
  return backToClient(redirectUri, { code }, state)
}
