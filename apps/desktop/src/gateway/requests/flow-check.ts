/** What the owner lets flow out through a connection, beside its providers and items. */
import { destinationMatchesMaterial } from '@orvane-tavra/agent-broker'
import type { ApiSecret } from '../../lending/lending-vault.ts'
import type { ProviderTarget } from '../apps-and-providers.ts'
import { buildFrozenFlowSnapshot, decideFlowPolicy, type FlowSnapshot } from '../flow-policy/flow-policy.ts'
import { KEY_GATEWAY_ROUTE_REGISTRY } from '../flow-policy/route-registry.ts'

export interface FlowPolicySettings {
  /** Only the allowed providers may be called, and only where the call ends with them. */
  strict: boolean
  allowedProviders: readonly string[]
  /** Another one with every change. */
  revision: number
}

/** What holds for a connection until its owner has decided something. */
export const NOTHING_CHECKED = Object.freeze({ strict: false, allowedProviders: [] as string[], revision: 0 })

/** Returns the settings of a connection, or null when they can't be trusted. */
export function readFlowPolicy(
  flowPolicy: ((connectionId: string) => FlowPolicySettings) | undefined,
  connectionId: string,
): FlowPolicySettings | null {
  if (!flowPolicy) return NOTHING_CHECKED
  try {
    const { strict, allowedProviders, revision } = flowPolicy(connectionId)
    const isValid = typeof strict === 'boolean' && Array.isArray(allowedProviders) && Number.isSafeInteger(revision)
    // A copy: the owner may change the settings while the call is under way.
    return isValid ? { strict, allowedProviders, revision } : null
  } catch {
    return null
  }
}

/** Says whether a call may go to a provider. `key` is the one that would be sent along, once it is there. */
export function mayFlow({ strict, allowedProviders }: FlowPolicySettings, target: ProviderTarget, key?: ApiSecret) {
  if (!strict) return true
  const { id, knownComplete } = KEY_GATEWAY_ROUTE_REGISTRY[target.provider]
  if (!knownComplete || (key && !isForProvider(key, target))) return false
  const registry = new Map<string, { id: string }>(Object.entries(KEY_GATEWAY_ROUTE_REGISTRY))
  const allowed = allowedProviders.map((provider) => registry.get(provider)?.id)
  if (allowed.includes(undefined)) return false
  const snapshot = buildFrozenFlowSnapshot({
    sources: [allowed],
    ownerAllowed: allowed,
    passportAllowed: allowed,
    route: { verifiedComplete: knownComplete, hops: [id] },
    current: true,
    knownSecretHit: false,
  })
  return decideFlowPolicy(snapshot as FlowSnapshot).allow
}

/** Says whether a key was saved for the host that the call goes to. */
export function isForProvider(key: ApiSecret, { url }: Pick<ProviderTarget, 'url'>): boolean {
  return destinationMatchesMaterial({ type: 'host', value: new URL(url).hostname }, key)
}
