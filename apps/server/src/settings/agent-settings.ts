/** The two switches by which the server itself demands approvals: see agents/access/posture/. */
import { type Environment, switchFromEnv } from '../lib/environment.ts'

export function strictAgentShieldMode(env: Environment = process.env): boolean {
  return approvalSwitch(env, 'TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL')
}

export function agentApprovalCategoriesMode(env: Environment = process.env): boolean {
  return approvalSwitch(env, 'TAVRA_AGENT_APPROVAL_CATEGORIES')
}

/** An empty text is refused too: the operator may have meant to switch approvals on. */
function approvalSwitch(env: Environment, name: string): boolean {
  if (env[name] === '') throw new Error(`${name} must be 0 or 1`)
  return switchFromEnv(env, name) ?? false
}
