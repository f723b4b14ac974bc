/** Returns the URL of an HTTPS origin that is written as browsers write it, or null for any other text. */
export function httpsOriginUrl(origin: string): URL | null {
  const url = URL.parse(origin)
  return url?.protocol === 'https:' && url.origin === origin ? url : null
}
