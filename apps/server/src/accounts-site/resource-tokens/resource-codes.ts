import type { OAuthContext } from '../openid-and-resources/oauth-context.ts'
import { createSessionCodes, type SessionCode } from '../openid-and-resources/session-codes.ts'

/** A person's consent, until the client exchanges the code for it. */
export interface ResourceCode extends SessionCode {
  resource: string
}

export type ResourceCodes = ReturnType<typeof createResourceCodes>

export function createResourceCodes(context: OAuthContext) {
  return createSessionCodes<ResourceCode>(context, 'oauth_resource_codes', ['resource'])
}
