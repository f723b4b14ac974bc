import { assertOpaqueId, isPlainObject } from './field-checks.ts'
import { GrantValidationError } from './grant-validation-error.ts'

/** Who an agent's operation runs for. Trusted code builds it, never from what the agent sent. */
export interface TrustedExecutionContext {
  actorId: string
  /** The account whose grant is used. */
  initiatingUserId: string
  agentId: string
  /** Approvals hold for one run. */
  runId: string
  /** One attempt within the run. */
  traceId: string
  scope: { type: string; id: string }
  effectiveCapabilities?: string[] | null
}

const ID_FIELDS = ['actorId', 'initiatingUserId', 'agentId', 'runId', 'traceId'] as const

/** Returns the context that it was given. */
export function assertTrustedExecutionContext(context: unknown): TrustedExecutionContext {
  if (!isPlainObject(context)) throw new GrantValidationError('trusted execution context is required')
  for (const field of ID_FIELDS) assertOpaqueId(context[field], field)

  const { scope, effectiveCapabilities } = context
  if (!isPlainObject(scope)) throw new GrantValidationError('scope is required')
  assertOpaqueId(scope.type, 'scope.type')
  assertOpaqueId(scope.id, 'scope.id')
  if (!isListOfTexts(effectiveCapabilities ?? [])) {
    throw new GrantValidationError('effectiveCapabilities must be strings')
  }
  return context as unknown as TrustedExecutionContext
}

function isListOfTexts(value: unknown): boolean {
  return Array.isArray(value) && value.every((entry) => typeof entry === 'string')
}
