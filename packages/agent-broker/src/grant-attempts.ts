/** What a grant says to one attempt of an agent: whether it allows it, and whether the owner must approve it first. */
import { assertDestination, hostAllowed } from './destinations.ts'
import { assertTrustedExecutionContext } from './execution-context.ts'
import { assertOpaqueId, isInternalId, isPlainObject } from './field-checks.ts'
import { GrantValidationError } from './grant-validation-error.ts'
import { assertGrant, isVaultOperation, normalizePurpose } from './grants.ts'
import type { AccessGrant, TargetType, VaultOperation } from './records.ts'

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
  if (grant.status !== 'active') throw new GrantValidationError('grant is revoked')
  if (grant.agentId !== context.agentId) throw new GrantValidationError('grant agent mismatch')
  if (grant.ownerUserId !== context.initiatingUserId) throw new GrantValidationError('grant owner mismatch')
  if (!grant.operations.includes(operation)) throw new GrantValidationError('operation is not granted')
  if (normalizePurpose(attempt.purpose) !== grant.purpose) throw new GrantValidationError('purpose mismatch')
  if (grant.expiresAt && Date.parse(grant.expiresAt) <= now) throw new GrantValidationError('grant is expired')
  if (grant.usedCount >= grant.maxUses) throw new GrantValidationError('grant is exhausted')

  assertExecutionTarget(target)
  assertTargetInGrant(target, grant)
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

function assertTargetInGrant(target: ExecutionTarget, { target: granted }: AccessGrant) {
  const isGranted = target.type === granted.type && target.id === granted.id
  const isInGrantedVault = granted.type === 'vault' && target.type === 'item' && target.vaultId === granted.id
  if (!isGranted && !isInGrantedVault) throw new GrantValidationError(`target is outside ${granted.type} grant`)
}

/** A grant that lists no destination says nothing here: the secret then goes only to the item's own destination. */
function assertDestinationInGrant(reported: unknown, { allowedOrigins, allowedHosts }: AccessGrant) {
  if (!allowedOrigins && !allowedHosts) return
  if (reported === null) throw new GrantValidationError('destination is required by this grant')
  const { type, value } = assertDestination(reported)
  const isAllowed = type === 'origin' ? allowedOrigins?.includes(value) : hostAllowed(value, allowedHosts)
  if (!isAllowed) throw new GrantValidationError('destination is not allowed by this grant')
}
