/** What a grant says to one attempt of an agent: whether it allows it, and whether the owner must approve it first. */
import { assertDestination, hostAllowed } from './destinations.ts'
import { assertTrustedExecutionContext } from './execution-context.ts'
import { assertOpaqueId, isInternalId, isPlainObject } from './field-checks.ts'
import { GrantValidationError } from './grant-validation-error.ts'
import { assertGrant, isVaultOperation, normalizePurpose } from './grants.ts'
import type { AccessGrant, TargetType, VaultOperation } from './records.ts'
import { grantEnd, isTargetWithin, type UncoveredPart, uncoveredPart, useUnder } from './use-rules.ts'

export interface ExecutionTarget {
  type: TargetType
  id: string
  /** The vault of an item that is reached through a vault's grant. */
  vaultId?: string
}

/** What the agent asks for. Only the time is trusted. */
export interface GrantAttempt {
  context: unknown
  operation: unknown
  target: unknown
  purpose: unknown
  /** Where the secret will be sent, when the runtime reports it. */
  destination?: unknown
  /** In milliseconds. */
  now?: number
}

/** What the agent learns. Everything else of the use is taken from the grant. */
const MISMATCHES: Partial<Record<UncoveredPart, string>> = {
  agentId: 'grant agent mismatch',
  ownerUserId: 'grant owner mismatch',
  operation: 'operation is not granted',
  purpose: 'purpose mismatch',
}

export function operationRequiresApproval(
  grant: Pick<AccessGrant, 'approvalMode'>,
  operation: VaultOperation,
): boolean {
  return operation !== 'USE' || grant.approvalMode === 'per_use'
}

/** Returns true, or throws the first reason against the attempt. */
export function assertGrantCanAttempt(grantRecord: unknown, attempt: GrantAttempt): true {
  const { operation, target, destination = null, now = Date.now() } = attempt
  const grant = assertGrant(grantRecord)
  const context = assertTrustedExecutionContext(attempt.context)

  if (!isVaultOperation(operation)) throw new GrantValidationError('unsupported vault operation')
  const { agentId, initiatingUserId: ownerUserId } = context
  const purpose = normalizePurpose(attempt.purpose)
  const asked = { ...useUnder(grant, { operation }), agentId, ownerUserId, purpose }
  const uncovered = uncoveredPart(grant, asked)
  const end = grantEnd(grant, now)
  if (end === 'revoked') throw new GrantValidationError('grant is revoked')
  if (uncovered) throw new GrantValidationError(MISMATCHES[uncovered] ?? 'grant mismatch')
  if (end) throw new GrantValidationError(`grant is ${end}`)

  assertExecutionTarget(target)
  const isInside = isTargetWithin(grant.target, target, (_itemId, vaultId) => target.vaultId === vaultId)
  if (!isInside) throw new GrantValidationError(`target is outside ${grant.target.type} grant`)
  if (operation !== 'SHARE' && target.type !== 'item') {
    throw new GrantValidationError(`${operation} requires an item target`)
  }
  if (operation === 'USE') assertDestinationInGrant(destination, grant)
  return true
}

function assertExecutionTarget(target: unknown): asserts target is ExecutionTarget {
  if (!isPlainObject(target) || (target.type !== 'item' && target.type !== 'vault')) {
    throw new GrantValidationError('invalid execution target')
  }
  assertOpaqueId(target.id, 'target.id')
  if (isInternalId(target.id) || isInternalId(target.vaultId)) {
    throw new GrantValidationError('internal vault material is not agent-accessible')
  }
}

/** A grant that lists no destination says nothing here: the secret then goes only to the item's own destination. */
function assertDestinationInGrant(reported: unknown, { allowedOrigins, allowedHosts }: AccessGrant) {
  if (!allowedOrigins && !allowedHosts) return
  if (reported === null) throw new GrantValidationError('destination is required by this grant')
  const { type, value } = assertDestination(reported)
  const isAllowed = type === 'origin' ? allowedOrigins?.includes(value) : hostAllowed(value, allowedHosts)
  if (!isAllowed) throw new GrantValidationError('destination is not allowed by this grant')
}
