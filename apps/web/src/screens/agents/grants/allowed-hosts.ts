import { isAllowedHostEntry, MAX_DESTINATIONS } from '@orvane-tavra/agent-broker'
import { inQuotes } from '../../../lib/plain-text.ts'

export const MAX_ALLOWED_HOSTS = MAX_DESTINATIONS

interface ParsedHosts {
  /** What the grant says about it: nothing for an empty text. */
  fields: { allowedHosts?: string[] }
  /** What is wrong with the text, for the person, or an empty text. */
  error: string
}

/** Reads the hosts that a person has typed, separated by spaces or commas. */
export function parseAllowedHosts(text: string | null | undefined): ParsedHosts {
  const hosts = [...new Set((text ?? '').split(/[\s,]+/).filter(Boolean))]
  if (hosts.length === 0) return { fields: {}, error: '' }
  if (hosts.length > MAX_ALLOWED_HOSTS) return { fields: {}, error: `List ${MAX_ALLOWED_HOSTS} hosts or fewer.` }
  const wrong = hosts.find((host) => !isAllowedHostEntry(host))
  if (wrong === undefined) return { fields: { allowedHosts: hosts }, error: '' }
  const error =
    `The entry ${inQuotes(wrong)} isn't a host Tavra can check. Write a lowercase host name such as shop.example, or “*.” and a name ` +
    'for its subdomains, such as *.shop.example, without https:// and without a port.'
  return { fields: {}, error }
}
