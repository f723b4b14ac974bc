import { addressesIn, type ItemPayload, itemTypeOf, textOf } from '../item-types/index.ts'

/** The HTTPS address where an item's secret can be changed, or null. */
export function rotationLink(payload: ItemPayload): string | null {
  const type = itemTypeOf(payload)
  if (type === 'api_secret') return httpsUrl(textOf(payload.rotateUrl))?.href ?? null
  if (type !== 'login') return null

  const [address] = addressesIn(textOf(payload.url).trim())
  const hasScheme = /^[a-z][a-z\d+.-]*:/i.test(address)
  const site = httpsUrl(hasScheme ? address : `https://${address}`)
  // The W3C's well-known address, at which a site leads to its own page for changing the password.
  return site && `${site.origin}/.well-known/change-password`
}

function httpsUrl(address: string): URL | null {
  const url = URL.parse(address)
  return url?.protocol === 'https:' ? url : null
}
