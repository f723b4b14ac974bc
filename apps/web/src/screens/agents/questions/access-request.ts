/**
 * The grant with which the owner answers an agent that asks for access to a site.
 *
 * The agent names only the site. Which login it gets, how often and until when is the owner's decision.
 */
import {
  type AccessGrant,
  type ApprovalMode,
  createGrant,
  destinationMatchesMaterial,
  destinationOrigin,
  hostAllowed,
  normalizePurpose,
} from '@orvane-tavra/agent-broker'
import { type DecryptedItem, type ItemPayload, textOf, titleOf } from '@orvane-tavra/web-core'
import { grantDailySpendFields, grantSpendFields } from '@orvane-tavra/web-core/agent-console'
import type { AgentAccessRequest } from '@orvane-tavra/web-core/records'
import { plainText } from '../../../lib/plain-text.ts'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { parseAllowedHosts } from '../grants/allowed-hosts.ts'

/** A login that the owner could choose. */
export interface LoginCandidate {
  id: string
  title: string
  /** Empty when the saved address isn't a whole web address. */
  host: string
  payload: ItemPayload
}

/** What the owner has chosen, as the form holds it. */
export interface GrantDraft {
  /** Empty while no login is chosen. */
  loginId: string
  /** Hours, as one of the choices has them. */
  expires: string
  maxUses: string
  purpose: string
  approvalMode: ApprovalMode
  unmetered: boolean
  /** Dollars. */
  spendPerUse: string
  /** Cents. */
  dailySpendLimit: string
  hostsText: string
}

/** What the owner has changed in the forms of open requests, by the ids of the requests. */
export type RequestDrafts = Map<string, GrantDraft>

export const REQUEST_EXPIRY_CHOICES: readonly (readonly [hours: string, label: string])[] = [
  ['1', '1 hour'],
  ['24', '24 hours'],
  ['168', '7 days'],
  ['720', '30 days'],
]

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

/** What a yes would allow, whichever login is chosen. */
export type GrantTerms = Pick<AccessGrant, 'expiresAt' | 'maxUses'> & Partial<AccessGrant>

/** Returns the terms that the form holds. Fails with a message for the person. */
export function termsOf(draft: GrantDraft, { host }: Pick<AgentAccessRequest, 'host'>, now: number): GrantTerms {
  const maxUses = Number(draft.maxUses)
  if (!Number.isInteger(maxUses) || maxUses < 1 || maxUses > 10_000) {
    throw new RangeError('Maximum uses must be a whole number from 1 to 10000.')
  }
  const hours = Number(draft.expires)
  if (!REQUEST_EXPIRY_CHOICES.some(([choice]) => Number(choice) === hours)) {
    throw new RangeError('Choose how long access lasts.')
  }
  const amount = grantSpendFields(draft.spendPerUse, { unmetered: draft.unmetered })
  const cap = grantDailySpendFields(draft.dailySpendLimit ?? '')
  const { fields, error } = parseAllowedHosts(draft.hostsText)
  if (error) throw new TypeError(error)
  // The login goes to the site that the agent asks for or nowhere, so with another list the grant could never be used.
  if (fields.allowedHosts && !hostAllowed(host, fields.allowedHosts)) {
    throw new RangeError(`“Only send to” must include ${host}, or this access could never be used.`)
  }
  return { maxUses, expiresAt: new Date(now + hours * 3_600_000).toISOString(), ...amount, ...cap, ...fields }
}

/** Returns the grant that a yes would make, or what the form still lacks. */
export function grantFromAccessRequest(
  request: Pick<AgentAccessRequest, 'agentId' | 'host'>,
  draft: GrantDraft,
  ownerUserId: string,
  now: number = Date.now(),
  id: string = crypto.randomUUID(),
): { record: AccessGrant; error?: undefined } | { error: string; record?: undefined } {
  const purpose = normalizePurpose(draft.purpose)
  if (!draft.loginId) return { error: 'Choose which login it can use.' }
  if (!purpose) return { error: 'Add a purpose.' }
  try {
    const { approvalMode } = draft
    const { maxUses, expiresAt, ...limits } = termsOf(draft, request, now)
    const grant = createGrant({
      id,
      ownerUserId,
      agentId: request.agentId,
      target: { type: 'item', id: draft.loginId },
      operations: ['USE'],
      purpose,
      expiresAt,
      maxUses,
      approvalMode,
    })
    return { record: { ...grant, ...limits } }
  } catch (error) {
    return { error: sentenceOf(error) }
  }
}
