const LOCAL_HOSTS = ['localhost', '127.0.0.1', '[::1]']
const NO_URL = 'Enter a valid HTTPS server URL.'
const NO_ORIGIN = 'Use an HTTPS origin, for example https://vault.example.org. HTTP is allowed only on localhost.'

/** Returns the origin of a server's address. Fails with a sentence for the person. */
export function validateServerUrl(value: unknown): string {
  const url = typeof value === 'string' && value.length <= 2048 ? URL.parse(value.trim()) : null
  if (!url) throw new Error(NO_URL)
  const { protocol, hostname, origin, href } = url
  const isSafe = protocol === 'https:' || (protocol === 'http:' && LOCAL_HOSTS.includes(hostname))
  // An address that says more than its origin holds a name, a password, a path, a query or a fragment.
  if (!isSafe || href !== `${origin}/`) throw new Error(NO_ORIGIN)
  return origin
}
