/**
 * When the server itself demands that the owner approves a use.
 *
 * The operator sets two switches, which hold for every account. They only ever add approvals: they never remove one
 * that a grant, a passport or a hosted connection needs, and nothing that an agent sends changes them.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { AGENT_USE_CATEGORIES } from '../../../validate/agent-records/grant-record.ts'
import { isPlainObject } from '../../../validate/checks.ts'

export interface ApprovalPosture {
  /** The owner has to approve every use by an agent. */
  strictMode: boolean
  /** The owner has to approve every use whose category isn't "read". New grants may name a category. */
  categoriesMode: boolean
}

type AgentUseCategory = (typeof AGENT_USE_CATEGORIES)[number] | 'unknown'

/** Checks what a host may have set by itself, so that no other value is ever taken for "off". */
export function createApprovalPosture({ strictMode, categoriesMode }: ApprovalPosture): ApprovalPosture {
  if (typeof strictMode !== 'boolean') throw new TypeError('Agent Shield strict mode must be boolean')
  if (typeof categoriesMode !== 'boolean') throw new TypeError('Agent approval categories mode must be boolean')
  return { strictMode, categoriesMode }
}

/** Only the owner sets a grant's category. Anything but the four known ones counts as "unknown". */
export function agentUseCategory(grant: Pick<AccessGrant, 'category'> | null | undefined): AgentUseCategory {
  return AGENT_USE_CATEGORIES.find((category) => category === grant?.category) ?? 'unknown'
}

/** Returns why the owner has to approve a use, passports aside, or null when nothing demands it. */
export function askReason(
  grant: Pick<AccessGrant, 'approvalMode' | 'category'> | null,
  hosted: boolean,
  { strictMode, categoriesMode }: ApprovalPosture,
) {
  if (grant?.approvalMode === 'per_use') return 'grant_per_use'
  if (hosted) return 'hosted'
  if (strictMode) return 'shield_strict'
  if (categoriesMode && grant && agentUseCategory(grant) !== 'read') return 'shield_category'
  return null
}

/** Whether the owner has to approve a use under this grant, passports aside. */
export function requiresAgentShieldApproval(
  grant: Pick<AccessGrant, 'approvalMode' | 'category'>,
  principal: { hosted?: boolean },
  strictMode = false,
  categoriesMode = false,
): boolean {
  const areFlags = typeof strictMode === 'boolean' && typeof categoriesMode === 'boolean'
  if (!isPlainObject(grant) || !isPlainObject(principal) || !areFlags) {
    throw new TypeError('trusted grant, principal and strict approval mode are required')
  }
  return askReason(grant, principal.hosted === true, { strictMode, categoriesMode }) !== null
}
