/**
 * What agents see of the account's records.
 *
 * Only members that the tools' schemas name are copied, so no secret and nothing of the owner's leaves with them. A receipt or
 * log entry that doesn't fit its schema gives null: clients refuse an answer with such a record as a whole.
 */
import {
  type AccessGrant,
  type AwaitingApproval,
  type ExecutionReceipt,
  isPlainObject,
  type VaultAuditEvent,
} from '@orvane-tavra/agent-broker'
import type { z } from 'zod'
import {
  type Profile,
  SafeApproval,
  SafeAuditEvent,
  SafeGrant,
  SafeReceipt,
  type UseOutput,
} from '../tools/tool-results.ts'

const LocalGrant = SafeGrant.omit({ effectiveMode: true, hasItemExceptions: true, itemExceptionsTruncated: true })

/** The tools offer nothing but uses, whatever else the grant allows. */
export function safeGrant(grant: AccessGrant): SafeGrant {
  const operations = grant.operations.includes('USE') ? ['USE'] : []
  return LocalGrant.parse(namedMembers(LocalGrant, { ...grant, operations }))
}

export function safeApproval(approval: AwaitingApproval['approval']): SafeApproval {
  return SafeApproval.parse(namedMembers(SafeApproval, { ...approval, inputSummary: {} }))
}

export function safeReceipt(receipt: ExecutionReceipt): SafeReceipt | null {
  const plaintextDisclosed = Boolean(receipt.plaintextDisclosed)
  const error = receipt.error ? 'credential operation failed' : null
  return shown(SafeReceipt, { ...receipt, plaintextDisclosed, error })
}

export function safeAuditEvent(event: VaultAuditEvent): SafeAuditEvent | null {
  return shown(SafeAuditEvent, event)
}

function shown<Schema extends z.ZodObject>(schema: Schema, record: object): z.infer<Schema> | null {
  return schema.safeParse(namedMembers(schema, record)).data ?? null
}

/** A member that the record doesn't have reads as null. */
function namedMembers(schema: z.ZodObject, record: object): object {
  return Object.fromEntries(Object.keys(schema.shape).map((name) => [name, Reflect.get(record, name) ?? null]))
}

/** Returns null for a profile without an id. */
export function safeProfile(profile: unknown): Profile | null {
  if (!isPlainObject(profile)) return null
  const id = textUpTo(200, profile.id)
  const name = textUpTo(200, profile.name)
  const email = textUpTo(320, profile.email)
  const nickname = textUpTo(200, profile.nickname)
  return id ? { id, ...(name && { name }), ...(email && { email }), ...(nickname && { nickname }) } : null
}

export function safeUseOutput(output: unknown): UseOutput {
  if (!isPlainObject(output)) return { used: true, kind: 'unknown' }
  const { used, kind, status } = output
  const origin = kind === 'login' && URL.parse(String(output.origin))?.origin
  const service = kind === 'api_secret' && textUpTo(200, output.service)
  return {
    used: used !== false,
    kind: kind === 'login' || kind === 'api_secret' ? kind : 'unknown',
    ...(origin && { origin }),
    ...(service && { service }),
    ...(typeof status === 'string' && /^[a-z_]{1,32}$/.test(status) && { status }),
  }
}

/** Returns the trimmed text, or an empty one for anything longer or else. */
function textUpTo(maxLength: number, value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : ''
  return text.length <= maxLength ? text : ''
}
