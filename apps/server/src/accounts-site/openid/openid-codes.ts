import type { OAuthContext } from '../openid-and-resources/oauth-context.ts'
import { createSessionCodes, type SessionCode } from '../openid-and-resources/session-codes.ts'

/** What a relying party exchanges a code for: who somebody is. */
export interface OpenIdCode extends SessionCode {
  nonce: string | null
  /** When the person signed in, in seconds. */
  auth_time: number
}

export type OpenIdCodes = ReturnType<typeof createOpenIdCodes>

export function createOpenIdCodes(context: OAuthContext) {
  return createSessionCodes<OpenIdCode>(context, 'oidc_codes', ['nonce', 'auth_time'])
}
