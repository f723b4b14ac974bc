/**
 * The terms of a grant, as the owner fills them in: for what, how often, until when, at what cost and where to.
 *
 * Two forms hold them. One gives an agent access that nobody has asked for, the other answers an agent's request. Each
 * says by itself which agent may use what.
 */
import { type AccessGrant, type ApprovalMode, createGrant } from '@orvane-tavra/agent-broker'
import { grantDailySpendFields, grantSpendFields } from '@orvane-tavra/web-core/agent-console'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { parseAllowedHosts } from './allowed-hosts.ts'

export interface TermsForm {
  purpose: string
  /** Hours, as one of the choices has them. */
  expires: string
  maxUses: string
  approvalMode: ApprovalMode
  /** Dollars. */
  spendPerUse: string
  unmetered: boolean
  /** Cents. */
  dailySpendLimit: string
  hostsText: string
}

export const MAX_USES = 10_000

const EXPIRIES = { '1': '1 hour', '24': '24 hours', '168': '7 days', '720': '30 days' }
const EXPIRY_LABELS: Readonly<Partial<Record<string, string>>> = EXPIRIES

/** How many hours a grant may last. Each form offers the choices in an order of its own. */
export type ExpiryChoice = keyof typeof EXPIRIES

/** Returns an empty text for a time that isn't offered. */
export const expiryLabel = (expires: string): string => EXPIRY_LABELS[expires] ?? ''

/** What a grant says of costs and hosts. */
export type GrantLimits = Pick<AccessGrant, 'spendPerUseCents' | 'unmetered' | 'dailySpendLimitCents' | 'allowedHosts'>

export interface TypedLimits {
  limits: GrantLimits
  /** What is wrong with the amounts, for the person, or an empty text. */
  spendError: string
  isCapWrong: boolean
  hostsError: string
}

export function readLimits(form: TermsForm): TypedLimits {
  const amount = readAmount(() => grantSpendFields(form.spendPerUse, form))
  const cap = readAmount(() => grantDailySpendFields(form.dailySpendLimit))
  const hosts = parseAllowedHosts(form.hostsText)
  return {
    limits: { ...amount.fields, ...cap.fields, ...hosts.fields },
    spendError: amount.error || cap.error,
    isCapWrong: cap.error !== '',
    hostsError: hosts.error,
  }
}

/** Amounts that can't be read fail with a sentence for the person. */
function readAmount(read: () => GrantLimits): { fields: GrantLimits; error: string } {
  try {
    return { fields: read(), error: '' }
  } catch (error) {
    return { fields: {}, error: sentenceOf(error) }
  }
}

/** What the worst case of a grant is worked out from. */
export type GrantTerms = Pick<AccessGrant, 'expiresAt' | 'maxUses'> & GrantLimits

export function termsOf({ expires, maxUses }: TermsForm, limits: GrantLimits, now: number): GrantTerms {
  const expiresAt = new Date(now + Number(expires) * 3_600_000).toISOString()
  return { ...limits, expiresAt, maxUses: Number(maxUses) }
}

type GrantSubject = Pick<AccessGrant, 'ownerUserId' | 'agentId' | 'target' | 'operations'>

/** Returns the grant that the form makes. Fails with a sentence for the person when that wouldn't be valid. */
export function grantOnTerms(
  form: TermsForm,
  limits: GrantLimits,
  subject: GrantSubject,
  now: number = Date.now(),
  id: string = crypto.randomUUID(),
): AccessGrant {
  const { purpose, approvalMode } = form
  const { expiresAt, maxUses } = termsOf(form, limits, now)
  return { ...createGrant({ ...subject, id, purpose, expiresAt, maxUses, approvalMode }), ...limits }
}
