/**
 * Uses for which the agent signs.
 *
 * An agent signs an intent for one use, and the server accepts it at most once. Where the owner has to approve the use,
 * the agent asks with the intent, and the approval serves that intent alone. So whoever steals the agent's credential,
 * but not its key, can use no grant for signed uses. In an account that accepts only signed uses, they can use nothing.
 */
import type { AgentUseRequest } from '@orvane-tavra/web-core/records'
import { exactObject } from '../../../http/bodies.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { assertOpaqueId, isPlainObject, ValidationError } from '../../../validate/checks.ts'
import { AgentUseError } from '../../access/agent-use-error.ts'
import type { AgentIntentKeys } from '../../access/intent-keys/agent-intent-keys.ts'
import type { MadeUse, UseParts } from '../use-transaction.ts'
import type { SignedUses } from './intent-audience.ts'
import { createSignedApprovals } from './signed-approvals.ts'
import { useRequestOf, type VerifiedIntent, verifyUseIntent } from './verify-use-intent.ts'

interface SignedUsesParts extends UseParts {
  setting: SignedUses
  intentKeys: AgentIntentKeys
  makeUse: (principal: AgentPrincipal, request: AgentUseRequest, intent: VerifiedIntent) => MadeUse
}

export function createSignedUses(parts: SignedUsesParts) {
  const { setting, intentKeys, makeUse, now } = parts
  const requestFor = createSignedApprovals(parts)

  function assertEnabled() {
    if (!setting.enabled) throw new AgentUseError('intent_v2_disabled', 404, 'signed USE intents are not enabled')
  }

  function use(principal: AgentPrincipal, body: unknown) {
    assertEnabled()
    const { intent, approvalId } = readSignedUse(body)
    const verified = verify(principal, intent)
    const made = makeUse(principal, { ...useRequestOf(verified.payload), approvalId }, verified)
    return { ...made, intentHash: verified.intentHash }
  }

  function requestApproval(principal: AgentPrincipal, body: unknown) {
    assertEnabled()
    const { version, intent } = exactObject(body, ['version', 'intent'], 'invalid signed approval request')
    if (version !== 2 || typeof intent !== 'string') throw new ValidationError('invalid signed approval request')
    return { record: requestFor(principal, verify(principal, intent)) }
  }

  /** A key that still waits for the owner signs nothing. */
  function verify({ userId, agentUid }: AgentPrincipal, intent: string): VerifiedIntent {
    const publicKeyJwk = intentKeys.activeKey(userId, agentUid)
    if (!publicKeyJwk) throw new AgentUseError('no_intent_key', 403, 'register an intent key for this agent first')
    return verifyUseIntent(intent, { ...setting, publicKeyJwk, now: now() })
  }

  return { assertEnabled, use, requestApproval }
}

function readSignedUse(body: unknown) {
  const { version, intent, approvalId = null, ...others } = isPlainObject(body) ? body : {}
  if (version !== 2 || typeof intent !== 'string' || Object.keys(others).length > 0) {
    throw new ValidationError('invalid signed use request')
  }
  if (approvalId !== null) assertOpaqueId(approvalId, 'approvalId')
  return { intent, approvalId }
}
