/**
 * What a vault's rotation must cover.
 *
 * People who lose access may have kept every key that they could open. An item that the plan leaves out would stay open
 * to them, and a member or recipient whom it leaves out would lose what they should keep.
 */
import type { ItemShare, VaultRotationPlan } from '@orvane-tavra/web-core/records'
import { AccessDeniedError } from '../../lib/refusals.ts'
import { matches } from './matches.ts'

export interface ActiveMember {
  member_user_id: string
  generation: number
}

export interface ActiveItemShare {
  item_id: string
  /** The item isn't deleted. */
  is_live: 0 | 1
  recipient_user_id: string
  revision: number
  generation: number
}

export function assertPlanParts({ vault, items, memberships, envelopes, itemShares = [] }: VaultRotationPlan) {
  if (!vault || ![items, memberships, envelopes, itemShares].every(Array.isArray)) {
    throw new AccessDeniedError('invalid rotation plan')
  }
}

/**
 * Every active member moves to the new generation, and every member who stays gets an envelope of that generation.
 * Nobody comes in by a rotation: a plan is as large as a whole vault, and could name people by the hundred thousand.
 */
export function assertEveryMember(plan: VaultRotationPlan, activeMembers: ActiveMember[], generation: number) {
  const planned = membershipsByMember(plan)
  if (activeMembers.some((member) => planned.get(member.member_user_id)?.generation !== generation)) {
    throw new AccessDeniedError('rotation must advance every active membership')
  }
  if (plan.memberships.length !== activeMembers.length) {
    throw new AccessDeniedError('rotation must name active members only, each once')
  }
  const sealed = new Map(plan.envelopes.map((envelope) => [envelope.recipientUserId, envelope]))
  const staying = plan.memberships.filter(({ status }) => status === 'active')
  if (staying.some((member) => sealed.get(member.memberUserId)?.generation !== generation)) {
    throw new AccessDeniedError('every active member requires a new-generation envelope')
  }
  if (plan.envelopes.some((envelope) => envelope.generation !== generation)) {
    throw new AccessDeniedError('stale envelope generation in rotation')
  }
}

export function refuseItems(): never {
  throw new AccessDeniedError('rotation must advance every live vault item exactly once')
}

/**
 * Everybody with whom a single item is shared gets the item's new key. Only a member who loses the vault may lose the
 * item too.
 */
export function assertEveryItemShare(plan: VaultRotationPlan, activeShares: ActiveItemShare[]) {
  const { vault, itemShares = [] } = plan
  const planned = new Map(itemShares.map((share) => [shareKey(share.itemId, share.recipientUserId), share]))
  if (planned.size !== itemShares.length || planned.size !== activeShares.length) {
    throw new AccessDeniedError('rotation must refresh every active item share')
  }

  const members = membershipsByMember(plan)
  const place = { vaultId: vault.id, ownerUserId: vault.userId }

  function isRefreshed(share: ItemShare | undefined, stored: ActiveItemShare) {
    const generation = stored.generation + 1
    const expected = { ...place, itemId: stored.item_id, recipientUserId: stored.recipient_user_id, generation }
    if (!stored.is_live || !matches(share, { ...expected, revision: stored.revision + 1 })) return false
    if (share?.status === 'active') return matches(share.envelope, { ...expected, kind: 'itemKeyEnvelope' })
    return share?.envelope === null && members.get(stored.recipient_user_id)?.status === 'revoked'
  }

  for (const stored of activeShares) {
    if (!isRefreshed(planned.get(shareKey(stored.item_id, stored.recipient_user_id)), stored)) {
      throw new AccessDeniedError('rotation must advance active item share envelopes')
    }
  }
}

/** When the plan names a member twice, the later membership counts. */
function membershipsByMember({ memberships }: VaultRotationPlan) {
  return new Map(memberships.map((membership) => [membership.memberUserId, membership]))
}

function shareKey(itemId: string, recipientUserId: string) {
  return JSON.stringify([itemId, recipientUserId])
}
