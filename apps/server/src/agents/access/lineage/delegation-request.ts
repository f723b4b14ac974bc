import type { ApprovalMode, GrantTarget, VaultOperation } from '@orvane-tavra/agent-broker'
import { assertOpaqueId, isPlainObject, isPositiveSafeInteger, ValidationError } from '../../../validate/checks.ts'

/** What an agent asks for when it hands a part of its grant to another agent. What is missing is as in its own grant. */
export interface DelegationRequest {
  version: 1
  parentGrantId: string
  /** The revision of that grant which the agent has read. */
  expectedRevision: number
  childAgentUid: string
  runId: string
  maxUses?: number
  expiresAt?: string | null
  target?: GrantTarget
  operations?: VaultOperation[]
  allowedOrigins?: string[]
  allowedHosts?: string[]
  approvalMode?: ApprovalMode
}

/** The fields by which the agent makes the scope narrower than that of its own grant. */
const REQUESTED_SCOPE = ['target', 'operations', 'allowedOrigins', 'allowedHosts', 'approvalMode']
const FIELDS = [
  'version',
  'parentGrantId',
  'expectedRevision',
  'childAgentUid',
  'runId',
  'maxUses',
  'expiresAt',
  ...REQUESTED_SCOPE,
]

/** Checks the form of the request. What is inside the requested scope is checked with the grant that is made of it. */
export function assertDelegationRequest(request: unknown): asserts request is DelegationRequest {
  if (!isPlainObject(request) || request.version !== 1 || Object.keys(request).some((name) => !FIELDS.includes(name))) {
    throw new ValidationError('invalid delegation request')
  }
  for (const name of ['parentGrantId', 'childAgentUid', 'runId']) assertOpaqueId(request[name], name)
  if (!isPositiveSafeInteger(request.expectedRevision)) throw new ValidationError('expectedRevision is invalid')
  if (request.maxUses !== undefined && !isPositiveSafeInteger(request.maxUses)) {
    throw new ValidationError('maxUses is invalid')
  }
  if (REQUESTED_SCOPE.some((name) => request[name] === null)) {
    throw new ValidationError('delegation scope cannot be null')
  }
}
