const MAX_LENGTH = 300

/** Returns what the owner gets to see of an address. It has its query, which can say what is done there. */
export function placeOf(address: string): string | null {
  const url = URL.parse(address)
  return url?.host ? `${url.host}${url.pathname}${url.search}`.slice(0, MAX_LENGTH) : null
}

/** The query may hold a token of the sign-in, so the agent never gets it. */
export function originAndPath(address: string): string {
  const url = URL.parse(address)
  return url ? `${url.origin}${url.pathname}` : ''
}
