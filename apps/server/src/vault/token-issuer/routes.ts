/*
 * Serves the token issuer's directory without any sign-in, and issues tokens only to a user
 * session that comes with a sign of presence.
 */
import { AuthError } from '../../accounts/errors.ts'
import { HOSTED_MCP_TOKEN_PREFIX } from '../../accounts/sessions/bearer-prefixes.ts'
import { type Answer, json } from '../../http/answers.ts'
import { authenticate, bearerOf } from '../../http/authenticate.ts'
import type { RequestContext } from '../../http/context.ts'

/** Public, and not for pages of the web vault alone. */
export async function readIssuerDirectory({ tokenIssuer }: RequestContext): Promise<Answer> {
  const headers = { 'content-type': 'application/private-token-issuer-directory' }
  return { ...json(200, await tokenIssuer!.directory(), headers), cors: false }
}

/** Tokens are for people alone, and only while they are there. */
export async function issueToken({ request, auth, tokenIssuer }: RequestContext): Promise<Answer> {
  // Tokens for hosted MCP are turned away by their prefix, before `authenticate` is asked about
  // them.
  if (auth.mode !== 'accounts' || bearerOf(request).startsWith(HOSTED_MCP_TOKEN_PREFIX)) {
    throw new AuthError('a user session is required', 403, 'forbidden_principal')
  }
  const { userId, session } = authenticate(request, auth)
  if (!session || request.headers['x-ot-presence'] !== '1') {
    throw new AuthError('user presence is required', 403, 'forbidden_principal')
  }

  // The issuer gets a function, not just the result above, so that it can authenticate the same
  // request again while it works.
  const answer = await tokenIssuer!.issue(request, userId, () => authenticate(request, auth))
  if (answer.status !== 200) {
    // The status is passed on as it is, but the body knows two reasons: 429 gives `daily_cap`,
    // anything else `invalid_request`.
    return json(answer.status, { error: answer.status === 429 ? 'daily_cap' : 'invalid_request' })
  }
  const headers = { 'content-type': 'application/private-token-response', 'cache-control': 'no-store' }
  return { status: 200, headers, cors: false, body: answer.response }
}
