import { type Answer, json } from '../http/answers.ts'
import type { ApiRequest, ApiRoute } from '../http/api-request.ts'
import { AuthError } from '../http/auth-error.ts'
import { bearerOf, HOSTED_MCP_TOKEN_PREFIX } from '../http/bearer.ts'
import { ANYBODY, route } from '../http/routes.ts'
import { DIRECTORY_PATH, type PrivacyPassIssuer, REQUEST_PATH } from './token-issuer.ts'

interface TokenServices {
  tokenIssuer: PrivacyPassIssuer
  /** Null on a server without accounts. */
  accounts: object | null
}

export const tokenRoutes: readonly ApiRoute<TokenServices>[] = [
  route('GET', DIRECTORY_PATH, ANYBODY, readIssuerDirectory),
  route('POST', REQUEST_PATH, ANYBODY, issueToken),
]

/** Anybody may read the directory. The answer leaves out the CORS headers, which are for pages of the web vault. */
async function readIssuerDirectory({ tokenIssuer }: TokenServices): Promise<Answer> {
  const headers = { 'content-type': 'application/private-token-issuer-directory' }
  return { ...json(200, await tokenIssuer.directory(), headers), cors: false }
}

/** Only people get tokens, never agents, and only while the person is present at the device. */
async function issueToken({ request, authenticate, accounts, tokenIssuer }: ApiRequest & TokenServices) {
  if (!accounts || bearerOf(request).startsWith(HOSTED_MCP_TOKEN_PREFIX)) {
    throw new AuthError('a user session is required', 403, 'forbidden_principal')
  }
  const { userId, session } = authenticate()
  if (!session || request.headers['x-ot-presence'] !== '1') {
    throw new AuthError('user presence is required', 403, 'forbidden_principal')
  }

  const answer = await tokenIssuer.issue(request, userId, authenticate)
  if (answer.status !== 200) {
    return json(answer.status, { error: answer.status === 429 ? 'daily_cap' : 'invalid_request' })
  }
  const headers = { 'content-type': 'application/private-token-response', 'cache-control': 'no-store' }
  return { status: 200, headers, cors: false, body: answer.response }
}
