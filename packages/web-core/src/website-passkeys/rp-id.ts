import { loginSiteDomain } from '../site-match.ts'
import { PasskeyError } from './passkey-error.ts'

/** A host of digits and dots alone is an IPv4 address, one in brackets an IPv6 address. */
const IP_ADDRESS = /^\[|^[\d.]+$/

/** The id of the site that a page may make and use passkeys for: its own host or a domain above it. */
export function resolveRpId(origin: string, requestedRpId?: string | null): string {
  const url = URL.parse(origin)
  if (!url) throw new PasskeyError('SecurityError', 'invalid origin')
  const host = url.hostname.toLowerCase()
  const isLocal = host === 'localhost'
  if (url.protocol !== 'https:' && !(isLocal && url.protocol === 'http:')) {
    throw new PasskeyError('SecurityError', 'passkeys need a secure (https) site')
  }
  if (IP_ADDRESS.test(host)) throw new PasskeyError('SecurityError', "passkeys can't be used on an IP address")

  const rpId = String(requestedRpId ?? host).toLowerCase()
  const isOfHost = rpId === host || (!isLocal && host.endsWith(`.${rpId}`))
  if (!isOfHost) throw new PasskeyError('SecurityError', 'rpId is not valid for this site')
  // Every site under a public suffix, such as "com", could use a passkey for that suffix.
  if (!isLocal && !loginSiteDomain(rpId)) throw new PasskeyError('SecurityError', "rpId can't be a public suffix")
  return rpId
}
