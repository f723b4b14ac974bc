/** What agents see of the account's records. */
import {
  type AccessGrant,
  type AwaitingApproval,
  type ExecutionReceipt,
  isPlainObject,
  type VaultAuditEvent,
} from '@orvane-tavra/agent-broker'
import { namedMembers, SafeProfile, safeUseOutput, shownAs } from '../tools/safe-answers.ts'
import {
  type Profile,
  SafeApproval,
  SafeAuditEvent,
  SafeGrant,
  SafeReceipt,
  type UseOutput,
} from '../tools/tool-results.ts'

/**
 * Grants here are checked without these three members, so their absence doesn't make parse fail.
 */
const LocalGrant = SafeGrant.omit({ effectiveMode: true, hasItemExceptions: true, itemExceptionsTruncated: true })

/** The tools offer nothing but uses, whatever else the grant allows. */
export function safeGrant(grant: AccessGrant): SafeGrant {
  // A grant without USE is still listed, but with no operations.
  const operations = grant.operations.includes('USE') ? ['USE'] : []
  // parse throws on a grant that doesn't fit, whereas receipts and audit events become null and
  // are dropped by the caller.
  return LocalGrant.parse(namedMembers(LocalGrant, { ...grant, operations }))
}

/**
 * The input summary is always emptied, so what the use was given doesn't reach the agent.
 */
export function safeApproval(approval: AwaitingApproval['approval']): SafeApproval {
  return SafeApproval.parse(namedMembers(SafeApproval, { ...approval, inputSummary: {} }))
}

export function safeReceipt(receipt: ExecutionReceipt): SafeReceipt | null {
  // A missing flag becomes false.
  const plaintextDisclosed = Boolean(receipt.plaintextDisclosed)
  // The real error text is replaced by a fixed one, since it could hold details not meant for the
  // agent.
  const error = receipt.error ? 'credential operation failed' : null
  return shownAs(SafeReceipt, { ...receipt, plaintextDisclosed, error })
}

export function safeAuditEvent(event: VaultAuditEvent): SafeAuditEvent | null {
  return shownAs(SafeAuditEvent, event)
}

/** Returns null for a profile without an id. */
export function safeProfile(profile: unknown): Profile | null {
  // Must come before the destructuring, which would throw on null.
  if (!isPlainObject(profile)) return null
  const { id, name, email, nickname } = profile
  const trimmed = { id: trim(id), name: trim(name), email: trim(email), nickname: trim(nickname) }
  return SafeProfile.safeParse(trimmed).data ?? null
}

/** The runtime's own words can have blanks around them. */
export function trimmedUseOutput(output: unknown): UseOutput {
  return safeUseOutput(isPlainObject(output) ? { ...output, service: trim(output.service) } : output)
}

/**
 * Values that aren't strings pass unchanged, which leaves it to the schema to refuse them.
 */
function trim(value: unknown): unknown {
  return typeof value === 'string' ? value.trim() : value
}
