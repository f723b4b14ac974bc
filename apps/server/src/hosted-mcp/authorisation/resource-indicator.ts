import { OAuthError } from '../../oauth/oauth-error.ts'

/** Tokens are for one resource alone, the hosted endpoint (RFC 8707). Clients that name none mean this one. */
export function assertResource(asked: unknown, resourceUrl: string) {
  if (asked == null || asked === '' || asked === resourceUrl) return
  throw new OAuthError('invalid_target', 'The requested resource is not served by this authorisation server')
}
