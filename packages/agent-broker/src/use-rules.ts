/**
 * The rules about one use: whether the agent's grant covers it, and whether the owner's approval is for it.
 *
 * The vault server, the broker, the owner's pages and the check of proofs all ask here. Each says with the use that it
 * hands in what counts, such as the revision of the grant, and tells a refusal in its own words.
 */
import { canonicalJson } from './canonical-json.ts'
import type { AccessGrant, GrantTarget, VaultUse } from './records.ts'

/** Returns whether an item is in a vault. */
export type ItemInVault = (itemId: string, vaultId: string) => boolean

/** The parts of a use that a grant can rule out. */
export type UncoveredPart =
  'runId' | 'grantRevision' | 'agentId' | 'ownerUserId' | 'grantId' | 'operation' | 'purpose' | 'target'

/** What is known of a use. The rest is as the grant has it. */
interface Asked
  extends Pick<VaultUse, 'operation'>,
    Partial<Pick<VaultUse, 'targetType' | 'targetId' | 'inputSummary'>> {
  runId?: string | null
}

/** Returns a use of the grant as it stands. */
export function useUnder(grant: AccessGrant, asked: Asked): VaultUse {
  return {
    ownerUserId: grant.ownerUserId,
    agentId: grant.agentId,
    grantId: grant.id,
    grantRevision: grant.revision,
    // Only a grant that one agent has handed to another is for a certain run.
    runId: asked.runId ?? grant.taskRunId ?? '',
    operation: asked.operation,
    targetType: asked.targetType ?? grant.target.type,
    targetId: asked.targetId ?? grant.target.id,
    purpose: grant.purpose,
    inputSummary: asked.inputSummary ?? {},
  }
}

/** Whether the grant is for this use. Whether it can still be used is another question: see `grantEnd`. */
export function grantCovers(grant: AccessGrant, use: VaultUse, itemInVault?: ItemInVault): boolean {
  return uncoveredPart(grant, use, itemInVault) === null
}

/** Returns the first part of the use that the grant doesn't cover, or null when the grant is for this use. */
export function uncoveredPart(grant: AccessGrant, use: VaultUse, itemInVault?: ItemInVault): UncoveredPart | null {
  if (grant.taskRunId !== undefined && grant.taskRunId !== use.runId) return 'runId'
  if (grant.revision !== use.grantRevision) return 'grantRevision'
  if (grant.agentId !== use.agentId) return 'agentId'
  if (grant.ownerUserId !== use.ownerUserId) return 'ownerUserId'
  if (grant.id !== use.grantId) return 'grantId'
  if (!grant.operations.includes(use.operation)) return 'operation'
  if (grant.purpose !== use.purpose) return 'purpose'
  const target = { type: use.targetType, id: use.targetId }
  return isTargetWithin(grant.target, target, itemInVault) ? null : 'target'
}

/** Whether a target is the one that was granted, or an item in the granted vault. */
export function isTargetWithin(
  granted: GrantTarget,
  target: GrantTarget,
  itemInVault: ItemInVault = () => false,
): boolean {
  if (target.type === granted.type) return target.id === granted.id
  return granted.type === 'vault' && itemInVault(target.id, granted.id)
}

type GrantLimits = Pick<AccessGrant, 'status' | 'expiresAt' | 'usedCount' | 'maxUses'>

/** Returns the first reason why a grant can't be used any more, or null while it can. `now` is in milliseconds. */
export function grantEnd({ status, expiresAt, usedCount, maxUses }: GrantLimits, now: number) {
  if (status !== 'active') return 'revoked'
  // Written this way round, an expiry that can't be read ends the grant.
  const isValid = expiresAt == null || Date.parse(expiresAt) > now
  if (!isValid) return 'expired'
  return Number.isSafeInteger(usedCount) && usedCount < maxUses ? null : 'exhausted'
}

export function isUsable(grant: GrantLimits, now: number): boolean {
  return grantEnd(grant, now) === null
}

const USE_FACTS = [
  'ownerUserId',
  'agentId',
  'grantId',
  'grantRevision',
  'runId',
  'operation',
  'targetType',
  'targetId',
  'purpose',
] as const satisfies (keyof VaultUse)[]

/**
 * Whether the owner was asked about this very use. What they have answered, and whether the approval has served already, is
 * in its status.
 */
export function approvalIsFor(approval: Partial<VaultUse>, use: VaultUse): boolean {
  const isSameUse = USE_FACTS.every((fact) => use[fact] !== undefined && approval[fact] === use[fact])
  if (!isSameUse) return false

  const { intentHash = null, destination } = approval.inputSummary ?? {}
  const { intentHash: signedHash = null, destination: reported } = use.inputSummary
  // An approval for a signed intent is for that intent alone, and never for a use without one.
  if (intentHash !== signedHash) return false
  // The digest stands for everything that the owner has read about the input.
  if (use.inputDigest !== undefined) return approval.inputDigest === use.inputDigest
  // What they approved for one destination is for that one alone.
  return destination === undefined || canonicalJson(destination) === canonicalJson(reported)
}
