/**
 * The grant with which the owner answers an agent that asks for access to a site.
 *
 * The agent names only the site. Which login it gets, how often and until when is the owner's decision.
 */
import {
  type AccessGrant,
  destinationMatchesMaterial,
  destinationOrigin,
  hostAllowed,
  normalizePurpose,
} from '@orvane-tavra/agent-broker'
import { type DecryptedItem, type ItemPayload, textOf, titleOf } from '@orvane-tavra/web-core'
import type { AgentAccessRequest } from '@orvane-tavra/web-core/records'
import { plainText } from '../../../lib/plain-text.ts'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import {
  type ExpiryChoice,
  expiryLabel,
  grantOnTerms,
  MAX_USES,
  readLimits,
  type TermsForm,
  type TypedLimits,
} from '../grants/grant-terms.ts'

/** A login that the owner could choose. */
export interface LoginCandidate {
  id: string
  title: string
  /** Empty when the saved address isn't a whole web address. */
  host: string
  payload: ItemPayload
}

/** What the owner has chosen, as the form holds it. */
export interface GrantDraft extends TermsForm {
  /** Empty while no login is chosen. */
  loginId: string
}

/** What the owner has changed in the forms of open requests, by the ids of the requests. */
export type RequestDrafts = Map<string, GrantDraft>

export const REQUEST_EXPIRY_CHOICES: readonly ExpiryChoice[] = ['1', '24', '168', '720']

const byTitle = new Intl.Collator()

/** Returns all logins, those of the site first. */
export function loginCandidates(
  items: readonly DecryptedItem[],
  { host }: Pick<AgentAccessRequest, 'host'>,
): LoginCandidate[] {
  const isElsewhere = (login: LoginCandidate) => Number(login.host !== host)
  return items
    .filter(({ payload }) => payload.type === 'login')
    .map(({ record, payload }) => ({
      id: record.id,
      title: titleOf(payload),
      host: URL.parse(textOf(payload.url))?.hostname ?? '',
      payload,
    }))
    .sort((a, b) => isElsewhere(a) - isElsewhere(b) || byTitle.compare(a.title, b.title))
}

/** Returns the form as it opens. A login is chosen only where no other is saved for the same host. */
export function defaultGrantDraft(
  { host, purpose }: Partial<AgentAccessRequest>,
  candidates: readonly LoginCandidate[],
): GrantDraft {
  const [login, ...others] = candidates.filter((candidate) => candidate.host === host)
  return {
    loginId: login && others.length === 0 ? login.id : '',
    expires: '1',
    maxUses: '5',
    purpose: plainText(purpose ?? ''),
    approvalMode: 'per_use',
    unmetered: true,
    spendPerUse: '',
    dailySpendLimit: '',
    hostsText: host ?? '',
  }
}

/** Says why the login could never be filled on the site that the agent asks for. Returns an empty text when it could. */
export function whyNeverFilled(
  { title, host, payload }: LoginCandidate,
  request: Pick<AgentAccessRequest, 'site' | 'host'>,
): string {
  const material = { kind: 'login', origin: textOf(payload.url) }
  if (destinationMatchesMaterial({ type: 'origin', value: request.site }, material)) return ''
  const origin = destinationOrigin(material.origin)
  if (!origin) {
    return `No website can be read from the saved address of ${title}, so Tavra can’t fill it. Save the whole address, with https://.`
  }
  // The host alone would seem to be the right one where only the port or the scheme differs.
  return `${title} is saved for ${host === request.host ? origin : host}. Tavra won’t fill it on another site.`
}

export function requestExpiryText({ expiresAt }: Pick<AgentAccessRequest, 'expiresAt'>, now: number): string {
  const leftMs = Date.parse(expiresAt) - now
  if (!(leftMs > 0)) return 'Expired'
  const minutes = Math.ceil(leftMs / 60_000)
  return `Expires in ${minutes} ${minutes === 1 ? 'minute' : 'minutes'}`
}

/** Says what is wrong with the terms. Returns an empty text when a grant could be made of them. */
export function termsProblem(
  { maxUses, expires }: TermsForm,
  { limits, spendError, hostsError }: TypedLimits,
  host: string,
): string {
  const uses = Number(maxUses)
  if (!Number.isInteger(uses) || uses < 1 || uses > MAX_USES) {
    return `Maximum uses must be a whole number from 1 to ${MAX_USES}.`
  }
  if (!expiryLabel(expires)) return 'Choose how long access lasts.'
  if (spendError || hostsError) return spendError || hostsError
  // The login goes to the site that the agent asks for or nowhere, so with another list the grant could never be used.
  const isUseless = limits.allowedHosts && !hostAllowed(host, limits.allowedHosts)
  return isUseless ? `“Only send to” must include ${host}, or this access could never be used.` : ''
}

/** Returns the grant that a yes would make, or what the form still lacks. */
export function grantFromAccessRequest(
  request: Pick<AgentAccessRequest, 'agentId' | 'host'>,
  draft: GrantDraft,
  ownerUserId: string,
  now?: number,
  id?: string,
): { record: AccessGrant; error?: undefined } | { error: string; record?: undefined } {
  if (!draft.loginId) return { error: 'Choose which login it can use.' }
  if (!normalizePurpose(draft.purpose)) return { error: 'Add a purpose.' }
  const typed = readLimits(draft)
  const problem = termsProblem(draft, typed, request.host)
  if (problem) return { error: problem }
  const target = { type: 'item', id: draft.loginId } as const
  const subject = { ownerUserId, agentId: request.agentId, target, operations: ['USE' as const] }
  try {
    return { record: grantOnTerms(draft, typed.limits, subject, now, id) }
  } catch (error) {
    return { error: sentenceOf(error) }
  }
}
