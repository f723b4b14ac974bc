/*
 * Turns an owner's unchecked input into an IssueRequest, or throws at the first field that is
 * wrong. Only the form is checked here, without the database. Whether the credential to replace
 * exists, belongs to the account and still works is settled later, by replaceCredential.
 */
import type { AgentChannel } from '@orvane-tavra/agent-broker'
import { isWholeNumber } from '../../../../validate/agent-records/shared-forms.ts'
import { assertOneOf, assertOpaqueId, type PlainObject, ValidationError } from '../../../../validate/checks.ts'
import { AGENT_CHANNELS, AGENT_CREDENTIAL_LIMITS } from '../credential-limits.ts'
import { isCredentialId } from '../credential-text.ts'

const { defaultExpiryDays, maxExpiryDays, defaultOverlapHours, maxOverlapHours } = AGENT_CREDENTIAL_LIMITS
const MAX_LABEL_LENGTH = 80
/**
 * Matches the codes 0 to 31 and 127, because the lookahead takes out the range from space to
 * tilde. Characters beyond ASCII don't match: "Büro" passes, while a tab between two words
 * doesn't.
 */
const UNPRINTABLE_ASCII = /(?![ -~])[\0-\x7f]/

export interface IssueRequest {
  agentId: string
  label: string
  channel: AgentChannel
  expiresInDays: number
  rotation: Rotation | null
}

/** The new credential takes the place of another one, which works beside it for some hours. */
export interface Rotation {
  replaces: string
  overlapHours: number
}

/** Checks what the owner asks for. Fields that are absent or null get their defaults. */
export function readIssueRequest({ agentId, label, channel, ...optional }: PlainObject): IssueRequest {
  assertOpaqueId(agentId, 'agentId')
  if (!isLabel(label)) throw new ValidationError('label must be 1-80 printable characters')
  assertOneOf(channel, AGENT_CHANNELS, `channel must be one of ${AGENT_CHANNELS.join(', ')}`)
  // Only null and undefined give the default. A 0 stays 0 and is refused below.
  const expiresInDays = optional.expiresInDays ?? defaultExpiryDays
  if (!isWholeNumber(expiresInDays, 1, maxExpiryDays)) throw new ValidationError('expiresInDays must be 1-90')
  return { agentId, label, channel, expiresInDays, rotation: readRotation(optional) }
}

function readRotation({ replaces, overlapHours }: PlainObject): Rotation | null {
  if (replaces == null) {
    // An overlap without a credential to replace is refused, even 0, instead of being ignored.
    if (overlapHours != null) throw new ValidationError('overlapHours needs replaces')
    return null
  }
  // 0 is allowed and ends the replaced credential at once, since statusOf calls it replaced as
  // soon as overlap_until <= now.
  const hours = overlapHours ?? defaultOverlapHours
  if (!isWholeNumber(hours, 0, maxOverlapHours)) throw new ValidationError('overlapHours must be 0-24')
  if (!isCredentialId(replaces)) throw new ValidationError('replaces must be a credential id')
  return { replaces, overlapHours: hours }
}

export function isLabel(value: unknown): value is string {
  // The length counts UTF-16 units, so an emoji outside the basic plane takes 2 of the 80.
  if (typeof value !== 'string' || value.length < 1 || value.length > MAX_LABEL_LENGTH) return false
  return value === value.trim() && !UNPRINTABLE_ASCII.test(value)
}
