const SCHEME = /^[a-z][a-z\d+.-]*:\/\//i
const BEFORE_A_SCHEME = /(?:,\s*|\s)(?=[a-z][a-z\d+.-]*:\/\/)/i
/** The addresses of any real login are shorter together. To take apart a whole book would hold up the page. */
const MAX_LENGTH = 20_000
const UP_TO_HOST = /^(?:[a-z][a-z\d+.-]*:\/\/)?[^/?#]*/i

/**
 * Returns the addresses in the `url` of a login, the one to open first. Some password managers write all addresses of a
 * login into one text, with commas, blanks or line breaks between them, and some of these addresses belong to apps.
 */
export function addressesIn(url: string): [first: string, ...others: string[]] {
  if (url.length > MAX_LENGTH) return [url]
  const addresses = url.split(BEFORE_A_SCHEME).flatMap((part) => splitHosts(part.trim()))
  const website = addresses.find((address) => /^https?:/i.test(address))
  const first = website ?? addresses.find((address) => !SCHEME.test(address)) ?? addresses[0]!
  return [first, ...addresses.filter((address) => address !== first)]
}

/** Splits "a.example,b.example/start". Only a path can hold a comma of its own. */
function splitHosts(text: string): string[] {
  const [upToHost] = UP_TO_HOST.exec(text)!
  const [last, ...others] = upToHost.split(/,\s*/).reverse()
  return [...others.reverse(), last + text.slice(upToHost.length)]
}
