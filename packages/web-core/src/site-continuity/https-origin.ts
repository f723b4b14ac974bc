/** The address of an HTTPS origin in the one way that browsers write it, or null for any other text. */
export function httpsOriginUrl(origin: string): URL | null {
  const url = URL.parse(origin)
  return url?.protocol === 'https:' && url.origin === origin ? url : null
}
