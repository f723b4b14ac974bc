/** The private address under which the window shows the vault. Only the app itself answers there. */
export const APP_SCHEME = 'tavraapp'
export const APP_ORIGIN = `${APP_SCHEME}://app`

/** Whether the address is one of the app's own. It may still be the vault server that answers there. */
export function isAppUrl({ protocol, host, username, password }: URL): boolean {
  return protocol === `${APP_SCHEME}:` && host === 'app' && !username && !password
}

/** Whether the vault server answers at this path. */
export const isApiPath = (path: string): boolean => path === '/api' || path.startsWith('/api/')

/**
 * Whether a page at this address is the vault's own. What the vault server answers never is: it has the same origin, so
 * whoever has the server could ask for the vault password there.
 */
export function isAppNavigation(address: string): boolean {
  const url = URL.parse(address)
  return url !== null && isAppUrl(url) && !isApiPath(url.pathname)
}
