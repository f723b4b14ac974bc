/**
 * Every network destination of the clients, and the web vault's content security policy.
 *
 * The policy takes its `connect-src` from the same constants that the clients connect to, so the two can't drift apart.
 */

/** Where a vault server listens during development. */
export const DEV_API_ORIGIN = 'http://127.0.0.1:4174'

/**
 * The public service that knows breached passwords. The client asks it only when the person starts the check. A
 * deployment that uses another service changes this address: the policy and the check both follow it.
 */
export const HIBP_ORIGIN = 'https://api.pwnedpasswords.com'

/** The canonical origin of an HTTP or HTTPS address, as a source in a policy. */
export function egressOrigin(url: string): string {
  const { protocol, origin } = new URL(url)
  if (protocol !== 'https:' && protocol !== 'http:') throw new Error(`unsupported egress scheme: ${protocol}`)
  return origin
}

export function serialiseCsp(directives: Record<string, readonly string[]>): string {
  return Object.entries(directives)
    .map(([name, sources]) => [name, ...sources].join(' '))
    .join('; ')
}

/** An empty `apiOrigin` means that the page's own origin serves the API. */
export function webVaultCsp({ apiOrigin = DEV_API_ORIGIN }: { apiOrigin?: string | null } = {}): string {
  const apiSources = apiOrigin ? [egressOrigin(apiOrigin)] : []
  return serialiseCsp({
    'default-src': ["'self'"],
    // WebAssembly only: the sign-in protocol and the vault's cryptography are compiled in the page.
    'script-src': ["'self'", "'wasm-unsafe-eval'"],
    'style-src': ["'self'"],
    'img-src': ["'self'", 'data:', 'blob:'],
    'font-src': ["'self'"],
    'connect-src': ["'self'", ...apiSources, HIBP_ORIGIN],
    'object-src': ["'none'"],
    'base-uri': ["'none'"],
    'form-action': ["'none'"],
  })
}
