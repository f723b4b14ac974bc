import { isBoundedText } from './forms.ts'
import { CredentialReason, refuse } from './reasons.ts'

/** Fewer than the names of a loopback address: verifiers can't be pinned to `[::1]`. */
const LOCAL_HOSTS = ['localhost', '127.0.0.1']

/** Returns the audience of a request if the verifier is pinned to it, and refuses any other. */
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

/** Accepts an HTTPS origin, written as browsers write it, and with `allowLocalhost` also plain HTTP to localhost. */
export function assertOrigin(audience: string, allowLocalhost: boolean): void {
  const url = isBoundedText(audience, 2048) ? URL.parse(audience) : null
  if (!url) refuse(CredentialReason.AUDIENCE, 'audience is invalid')
  // An origin has no user, path, query or fragment, so an audience that equals its URL's origin has none of them.
  if (url.origin !== audience) refuse(CredentialReason.AUDIENCE, 'audience must be a serialised origin')
  const isLocal = allowLocalhost && url.protocol === 'http:' && LOCAL_HOSTS.includes(url.hostname)
  if (url.protocol !== 'https:' && !isLocal) refuse(CredentialReason.AUDIENCE, 'audience scheme is not allowed')
}
