import { isHostName, isLoopbackName } from '@orvane-tavra/agent-broker'
import { invalidInput } from '@orvane-tavra/tavra-mcp/input-rules'

export interface Site {
  /** The site's origin. */
  site: string
  host: string
}

const MAX_LENGTH = 200

/** Returns the site that an agent names, be it as a web address or only as the name of a host. */
export function normaliseSite(given: string): Site {
  const text = given.trim()
  const isOneWord = text !== '' && text.length <= MAX_LENGTH && !/[\s\p{Cc}]/u.test(text)
  const url = isOneWord ? URL.parse(/^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `https://${text}`) : null
  if (!url || url.username || url.password || !isSafeScheme(url)) {
    throw invalidInput('site must be an https address, or a localhost address, such as https://example.com')
  }
  if (!isHostName(url.hostname)) throw invalidInput('site must be a plain host name, such as example.com')
  return { site: url.origin, host: url.hostname }
}

function isSafeScheme({ protocol, hostname }: URL): boolean {
  return protocol === 'https:' || (protocol === 'http:' && isLoopbackName(hostname))
}
