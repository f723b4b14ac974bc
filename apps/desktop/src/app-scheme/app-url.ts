/** The private address under which the window shows the vault. Only the app itself answers there. */
export const APP_SCHEME = 'tavraapp'
export const APP_ORIGIN = `${APP_SCHEME}://app`

/** Whether the address is one of the vault's own. */
export function isAppUrl({ protocol, host, username, password }: URL): boolean {
  return protocol === `${APP_SCHEME}:` && host === 'app' && !username && !password
}

export function isAppNavigation(address: string): boolean {
  const url = URL.parse(address)
  return url !== null && isAppUrl(url)
}
