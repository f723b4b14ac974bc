import { OrvaneTavraMcpError } from '@orvane-tavra/tavra-mcp/errors'
import { hostedRefusal } from '@orvane-tavra/tavra-mcp/hosted-refusals'
import type { UseCredentialInput } from '@orvane-tavra/tavra-mcp/tools'
import type { AgentPrincipal } from '../../http/callers.ts'
import { normaliseSite } from '../access-requests/normalise-site.ts'
import { approvedSite, coversSite } from './authorised-host.ts'
import type { HostedUseParts } from './hosted-uses.ts'
import { endRefusal } from './use-refusal.ts'

/** What a new operation is about. */
export interface UseStart {
  grantId: string
  itemId: string
  /** The host at which the agent wants to use the login. Null where the grant names no hosts. */
  destinationHost: string | null
}

/** An agent that didn't ask for its grant can't see that the grant names hosts. */
const NO_SITE_NAMED =
  'You named no site, and this grant is for certain ones. Call again with site, the address where you want to sign in, such as https://example.com.'

/** Finds out what an agent means that names a grant, or only the request with which it asked for access. */
export function createUseStart(parts: HostedUseParts) {
  const { store, accessRequests, ownsGrant, now } = parts

  return function resolveUseStart(principal: AgentPrincipal, input: UseCredentialInput): UseStart {
    const grantId = input.grantId ?? approvedGrantId(principal, input.requestId)
    const grant = store.getAgentGrant(principal.userId, grantId)
    if (grant?.agentId !== principal.agentId || !ownsGrant(principal, grantId)) throw hostedRefusal('ACCESS_DENIED')
    const end = endRefusal(grant, now())
    if (end) throw end

    const itemId = input.itemId ?? (grant.target.type === 'item' ? grant.target.id : null)
    if (!itemId) throw new OrvaneTavraMcpError('INVALID_INPUT', 'itemId is required for this grant')
    if (!grant.allowedHosts) return { grantId, itemId, destinationHost: null }

    const site = input.site === undefined ? approvedSite(parts, grant) : normaliseSite(input.site)
    if (!site) throw hostedRefusal('HOST_NOT_ALLOWED', NO_SITE_NAMED)
    if (!coversSite(grant, site)) throw hostedRefusal('HOST_NOT_ALLOWED')
    return { grantId, itemId, destinationHost: site.host }
  }

  function approvedGrantId(principal: AgentPrincipal, requestId: string | undefined): string {
    if (requestId === undefined) {
      throw hostedRefusal('ACCESS_DENIED', 'You have no access grant yet. Call tavra_request_access to ask for one.')
    }
    const request = accessRequests.ownedRow(principal, requestId)
    if (!request) throw hostedRefusal('ACCESS_DENIED', 'That request is unknown to this agent.')
    if (request.status === 'pending') throw hostedRefusal('REQUEST_PENDING')
    if (request.status === 'expired') throw hostedRefusal('REQUEST_EXPIRED')
    if (request.status !== 'approved' || request.grant_id === null) {
      throw hostedRefusal('ACCESS_DENIED', 'The account owner denied that request.')
    }
    return request.grant_id
  }
}
