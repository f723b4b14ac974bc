import { type AccessGrant, hostAllowed, WILDCARD } from '@orvane-tavra/agent-broker'
import type { Site } from '../../agents/access-requests/normalise-site.ts'

/**
 * Returns the one host at which the owner's browser may fill in a login under a grant, or null when there is none. That
 * is the site for which the owner gave the grant, or else the only host that the grant names. What the agent sends with
 * a use has no part in it.
 */
export function authorisedHost(grant: AccessGrant, requested: Site | null): string | null {
  return [requested, onlyNamedSite(grant)].find((site) => site && isWithin(grant, site))?.host ?? null
}

function onlyNamedSite({ allowedHosts = [] }: AccessGrant): Site | null {
  const [host, ...others] = allowedHosts
  if (host === undefined || others.length > 0 || host.startsWith(WILDCARD)) return null
  return { site: `https://${host}`, host }
}

function isWithin({ allowedHosts, allowedOrigins }: AccessGrant, { site, host }: Site): boolean {
  return (!allowedHosts || hostAllowed(host, allowedHosts)) && (!allowedOrigins || allowedOrigins.includes(site))
}
