import { type AccessGrant, hostAllowed, WILDCARD } from '@orvane-tavra/agent-broker'
import { grantLineage } from '../../agents/access/lineage/child-grants.ts'
import type { Site } from '../access-requests/normalise-site.ts'
import type { HostedUseParts } from './hosted-uses.ts'

type ApprovedSites = Pick<HostedUseParts, 'store' | 'accessRequests'>

/**
 * Returns the one host at which the owner's browser may fill in a login under a grant, or null when there is none. That
 * is the site that the owner has approved, or else the only host that the grant names. What the agent sends with a use
 * has no part in it.
 */
export function authorisedHost(sites: ApprovedSites, grant: AccessGrant): string | null {
  const approved = approvedSite(sites, grant)
  if (approved) return coversSite(grant, approved) ? approved.host : null
  const [host, ...others] = grant.allowedHosts ?? []
  return host === undefined || others.length > 0 || host.startsWith(WILDCARD) ? null : host
}

/**
 * Returns the site for which an agent had asked for access and got it. Whoever gets a part of that access from the agent
 * gets it for the same site. Returns null when the owner gave the access unasked, or for other sites.
 */
export function approvedSite({ store, accessRequests }: ApprovedSites, grant: AccessGrant): Site | null {
  const { ownerUserId } = grant
  const ownersGrant = grantLineage(store, ownerUserId, grant).at(-1)!
  const requested = accessRequests.forGrant(ownerUserId, ownersGrant.id)
  return requested && coversSite(ownersGrant, requested) ? requested : null
}

export function coversSite({ allowedHosts, allowedOrigins }: AccessGrant, { site, host }: Site): boolean {
  return (!allowedHosts || hostAllowed(host, allowedHosts)) && (!allowedOrigins || allowedOrigins.includes(site))
}
