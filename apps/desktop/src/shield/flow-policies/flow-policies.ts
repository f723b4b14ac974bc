/**
 * What the calls of connected apps may reach, as the gateway asks for it with every call.
 *
 * While a change is being stored, the narrower of old and new counts, and each question gets another revision: the gateway
 * asks twice and refuses a call for which the answers differ. So no call goes by a rule that is on its way out. When nobody
 * knows whether a change has been stored, the narrower one stays until the next change.
 */
import type { FlowPolicy } from '@orvane-tavra/desktop-bridge'
import { NOTHING_CHECKED } from '../../gateway/requests/flow-check.ts'
import type { ShieldSettings } from '../settings/shield-settings.ts'
import type { UnlockedOwner } from '../shield-parts.ts'

type Rule = Pick<FlowPolicy, 'strict' | 'allowedProviders'>

interface LivePolicy {
  policy: FlowPolicy
  /** The stored revision that it stands for. */
  revision: number
  /** Whether nobody knows if that revision was stored. */
  isProvisional: boolean
}

interface Change {
  ownerId: string
  connectionId: string
  rule: Rule
}

interface FlowPoliciesOptions {
  settings: ShieldSettings
  unlocked(): UnlockedOwner | null
}

export function createFlowPolicies({ settings, unlocked }: FlowPoliciesOptions) {
  const live = new Map<string, LivePolicy>()
  /** Those that are being stored, in the order in which they began. */
  const changes = new Set<Change>()
  /** Stored revisions count up from 1. Those below 0 are made here, and each is used once. */
  let lastRevision = 0

  /** Returns what holds for a connection now. */
  function inForce(connectionId: string): FlowPolicy {
    const policy = live.get(connectionId)?.policy ?? NOTHING_CHECKED
    const ownerId = unlocked()?.ownerId
    const own = [...changes].filter((change) => change.connectionId === connectionId && change.ownerId === ownerId)
    if (own.length === 0) return policy
    const rule = own.reduce<Rule>((narrowest, change) => narrower(narrowest, change.rule), policy)
    return { strict: rule.strict, allowedProviders: rule.allowedProviders, revision: --lastRevision }
  }

  /** Lets a stored policy take effect, unless a later one has. */
  function publish(connectionId: string, policy: FlowPolicy) {
    const { revision } = policy
    const known = live.get(connectionId)
    // A policy without a revision is in force, too: then the gateway refuses every call.
    const isOlder = known && (known.isProvisional ? revision < known.revision : revision <= known.revision)
    if (!isOlder) live.set(connectionId, { policy, revision, isProvisional: false })
  }

  /** Takes up what an owner has stored, who has just unlocked the vault. */
  async function load(owner: UnlockedOwner) {
    const { flowPolicies } = await settings.readOwner(owner.ownerId)
    if (!owner.isCurrent()) return
    for (const [connectionId, policy] of Object.entries(flowPolicies)) publish(connectionId, policy)
  }

  /** Stores a policy, and returns it with its revision. */
  async function change(owner: UnlockedOwner, connectionId: string, rule: Rule): Promise<FlowPolicy> {
    const { ownerId } = owner
    const change: Change = { ownerId, connectionId, rule }
    let next: FlowPolicy | undefined
    changes.add(change)
    try {
      const stored = await settings.changeOwner(ownerId, ({ flowPolicies }) => {
        const { revision } = flowPolicies[connectionId] ?? NOTHING_CHECKED
        next = { ...rule, revision: revision + 1 }
        flowPolicies[connectionId] = next
        return next
      })
      if (unlocked()?.ownerId === ownerId) publish(connectionId, stored)
      return stored
    } catch (error) {
      if (next && owner.isCurrent()) fallBack(connectionId, next.revision)
      throw error
    } finally {
      changes.delete(change)
    }
  }

  /** Keeps to what holds during the change, since that revision may have been stored or not. */
  function fallBack(connectionId: string, revision: number) {
    const known = live.get(connectionId)
    if (known && !known.isProvisional && known.revision >= revision) return
    const latest = known?.isProvisional ? Math.max(known.revision, revision) : revision
    live.set(connectionId, { policy: inForce(connectionId), revision: latest, isProvisional: true })
  }

  return { inForce, load, publish, change, forget: () => live.clear() }
}

function narrower(one: Rule, other: Rule): Rule {
  if (!one.strict || !other.strict) return one.strict ? one : other
  return { strict: true, allowedProviders: one.allowedProviders.filter((id) => other.allowedProviders.includes(id)) }
}
