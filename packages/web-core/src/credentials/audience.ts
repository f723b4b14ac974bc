import { isBoundedText } from './forms.ts'
import { CredentialReason, refuse } from './reasons.ts'

const LOCAL_HOSTS = ['localhost', '127.0.0.1']

/** Answers the audience of a request when it is the one that the verifier is pinned to. */
export function validateAudience(
  audience: unknown,
  expectedAudience: unknown,
  { allowLocalhost = false } = {},
): string {
  if (typeof audience !== 'string' || audience !== expectedAudience) {
    refuse(CredentialReason.AUDIENCE, 'audience does not match')
  }
  assertOrigin(audience, allowLocalhost)
  return audience
}

/** Accepts an HTTPS origin, written as browsers write it; plain HTTP for this machine alone, where that is allowed. */
export function assertOrigin(audience: string, allowLocalhost: boolean): void {
  const url = isBoundedText(audience, 2048) ? URL.parse(audience) : null
  if (!url) refuse(CredentialReason.AUDIENCE, 'audience is invalid')
  // An origin has neither user, path, query nor fragment, so a text that equals its own has none either.
  if (url.origin !== audience) refuse(CredentialReason.AUDIENCE, 'audience must be a serialised origin')
  const isLocal = allowLocalhost && url.protocol === 'http:' && LOCAL_HOSTS.includes(url.hostname)
  if (url.protocol !== 'https:' && !isLocal) refuse(CredentialReason.AUDIENCE, 'audience scheme is not allowed')
}
