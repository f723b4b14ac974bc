/**
 * What a hosted agent can do with access that nobody has asked for.
 *
 * It can only have logins filled in, each at the one host that the grant names. It never learns which items are in a
 * vault, so with a whole vault it can't name the login that it wants. For everything else it has to ask for a site, and
 * the owner then chooses the login.
 */
import { destinationOrigin, type GrantTarget, isAllowedHostEntry } from '@orvane-tavra/agent-broker'
import type { ItemPayload } from '@orvane-tavra/web-core'
import { agentName } from '../identities/agent-names.ts'
import { isAtProvider } from '../identities/agent-presets.ts'

/** Returns the host of the login's saved address, or null when agents can use the login nowhere. */
export function loginHost({ url }: ItemPayload): string | null {
  const origin = destinationOrigin(url)
  const host = origin && new URL(origin).hostname
  return isAllowedHostEntry(host) ? host : null
}

/** Returns why a hosted agent could never use what the grant names, or an empty text. */
export function hostedAccessProblem(agentId: string, target: GrantTarget, payload: ItemPayload | undefined): string {
  if (!isAtProvider(agentId) || target.type === 'vault') return ''
  const name = agentName(agentId)
  if (payload?.type !== 'login') return `${name} can only use logins, so it can’t use this item.`
  if (loginHost(payload)) return ''
  return `No website can be read from the saved address of this login, so ${name} can’t use it. Save the whole address, with https://.`
}

/** Returns what the owner has to know of access to a whole vault, or an empty text. */
export function hostedAccessRemark(agentId: string, target: GrantTarget): string {
  if (!isAtProvider(agentId) || target.type !== 'vault') return ''
  return `${agentName(agentId)} can’t see which logins you have, so it will still ask you for each site. Choose one login to let it skip that question.`
}
