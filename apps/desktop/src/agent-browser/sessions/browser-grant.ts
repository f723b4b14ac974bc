/** What the owner has granted for one browser session. */
import type { ActionRules } from '@orvane-tavra/desktop-bridge'
import { normalizeActionRules } from '../rules/action-rules.ts'
import { normalizeAllowedHosts } from '../rules/allowed-sites.ts'

export interface BrowserGrant {
  grantId: string
  agentId: string
  runId: string | null
  /** The owner's own words. */
  purpose: string
  /** The saved login to sign in with. */
  itemId: string | null
  allowedHosts: string[]
  actionRules: ActionRules
  /** In milliseconds. */
  expiresAt: number
}

/** A grant as it is handed in: what is left out has its default. */
export type BrowserGrantInput = Pick<BrowserGrant, 'grantId' | 'allowedHosts' | 'expiresAt'> & {
  agentId?: string | null
  runId?: string | null
  purpose?: string | null
  itemId?: string | null
  actionRules?: Partial<ActionRules> | null
}

export function isId(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{1,160}$/.test(value)
}

/** One line of 1 to 200 characters. */
export function isPurpose(value: unknown): value is string {
  return typeof value === 'string' && /^[^\p{Cc}\p{Cf}]{1,200}$/u.test(value)
}

/** Fails with the first fault it finds. */
export function normalizeGrant(input: unknown): BrowserGrant {
  if (typeof input !== 'object' || input === null) throw new TypeError('grant required')
  const grant = input as Partial<Record<keyof BrowserGrant, unknown>>
  const { grantId, expiresAt } = grant
  const itemId = grant.itemId ?? null
  const agentId = grant.agentId ?? 'agent'
  const runId = grant.runId ?? null
  const purpose = grant.purpose ?? 'Browser session'

  if (!isId(grantId)) throw new TypeError('grant id required')
  if (itemId !== null && !isId(itemId)) throw new TypeError('invalid login item')
  if (typeof expiresAt !== 'number' || !Number.isFinite(expiresAt)) throw new TypeError('grant expiry required')
  if (!isId(agentId) || (runId !== null && !isId(runId))) throw new TypeError('invalid agent or run id')
  if (!isPurpose(purpose)) throw new TypeError('invalid purpose')
  const allowedHosts = normalizeAllowedHosts(grant.allowedHosts)
  const actionRules = normalizeActionRules(grant.actionRules)
  return { grantId, agentId, runId, purpose, itemId, allowedHosts, actionRules, expiresAt }
}
