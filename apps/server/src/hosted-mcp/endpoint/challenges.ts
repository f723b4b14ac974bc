/** How a refused client learns what it has to prove, and where it can ask the owner (RFC 6750, RFC 9449 and RFC 9728). */

import { DPOP_ALGS } from '../../oauth/dpop/proof-key.ts'
import { OAuthError } from '../../oauth/oauth-error.ts'

export type Scheme = 'Bearer' | 'DPoP'

export function createChallenges(publicOrigin: string) {
  const resourceMetadata = `${publicOrigin}/.well-known/oauth-protected-resource/mcp`

  function challenge(scheme: Scheme, parameters: Record<string, string> = {}): string {
    const algs = scheme === 'DPoP' ? { algs: DPOP_ALGS.join(' ') } : {}
    const all = { realm: 'orvane-tavra-mcp', ...parameters, ...algs, resource_metadata: resourceMetadata }
    return `${scheme} ${Object.entries(all).map(quoted).join(', ')}`
  }

  /** For a client that shows no token. It may use either kind. */
  function noToken(): OAuthError {
    return refusal('unauthorized', 'Orvane Tavra MCP authentication is required', [
      challenge('Bearer'),
      challenge('DPoP'),
    ])
  }

  /** With a `nonce`, the client's next proof must carry it. */
  function refused(scheme: Scheme, error: string, description: string, nonce: string | null = null): OAuthError {
    return refusal(error, description, [challenge(scheme, { error, error_description: description })], nonce)
  }

  return { challenge, noToken, refused }
}

export type Challenges = ReturnType<typeof createChallenges>

function refusal(error: string, description: string, challenges: readonly string[], nonce: string | null = null) {
  return new OAuthError(error, description, 401, {
    'www-authenticate': challenges.join(', '),
    ...(nonce !== null && { 'dpop-nonce': nonce }),
  })
}

/** Written in a header, a quotation mark or a line break would end the value. */
function quoted([name, value]: [string, string]): string {
  return `${name}="${value.replaceAll(/["\\\r\n]/g, ' ')}"`
}
