import type { RateLimit } from '../../accounts/limits.ts'
import type { OAuthContext } from '../openid-and-resources/oauth-context.ts'
import type { DynamicClients } from './dynamic-clients.ts'
import type { Families } from './families.ts'
import type { ResourceCodes } from './resource-codes.ts'
import type { OAuthResources } from './resources-file.ts'

/** What the endpoints work with, built once in `resource-issuer.ts`. */
export interface ResourceContext extends OAuthContext {
  resources: OAuthResources
  clients: DynamicClients
  codes: ResourceCodes
  families: Families
  /** Deletes some of the expired rows. To be called inside a transaction. */
  sweep: () => void
  limits: ResourceLimits
}

export interface ResourceLimits {
  registerPerIp: RateLimit
  introspectPerIp: RateLimit
  introspectPerClient: RateLimit
}

export const RESOURCE_LIMITS: ResourceLimits = Object.freeze({
  registerPerIp: { max: 20, windowMs: 60 * 60_000 },
  introspectPerIp: { max: 600, windowMs: 60_000 },
  introspectPerClient: { max: 6000, windowMs: 60_000 },
})
