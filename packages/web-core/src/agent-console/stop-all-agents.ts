import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import type { StoppedAgents } from '../records/index.ts'
import type { FlagResult, TouchedItem } from '../secret-rotation/index.ts'

/** The calls of the vault server that stop agents. */
export interface StopCalls {
  /** Ends everything that agents hold, also what this page never loaded. Older servers don't have it. */
  stopAllAgents?(): Promise<Partial<StoppedAgents>>
  revokeAgentGrant(grantId: string): Promise<unknown>
  decideAgentApproval(approvalId: string, decision: 'deny'): Promise<unknown>
}

/** Marks items whose secret must be replaced. */
export type FlagForRotation = (touched: readonly TouchedItem[]) => Promise<FlagResult>

export interface WhatToStop {
  grants?: readonly Pick<AccessGrant, 'id' | 'status'>[]
  approvals?: readonly Pick<VaultApproval, 'id' | 'status'>[]
  /** The items whose secret an agent had. */
  touched?: readonly TouchedItem[]
  flagForRotation?: FlagForRotation
}

export interface StopResult {
  revoked: number
  denied: number
  flagged: number
  failures: StopFailure[]
  /** These two are there when the server has stopped everything by itself. */
  credentials?: number
  serverStopped?: true
}

export interface StopFailure {
  kind: 'grant' | 'approval' | 'rotation'
  /** The grant, approval or item. */
  id: string
  message: string
}

/**
 * Stops all agents, and marks the secrets that they had. Fails, with nothing marked, when the server refuses to stop
 * them. Everything else that fails is listed in the result.
 */
export async function stopAllAgents(
  calls: StopCalls,
  { grants = [], approvals = [], touched = [], flagForRotation }: WhatToStop = {},
): Promise<StopResult> {
  const stopped = (await stopOnServer(calls)) ?? (await stopOneByOne(calls, grants, approvals))
  if (!flagForRotation) return { ...stopped, flagged: 0 }
  const { flagged, skipped } = await flagAll(touched, flagForRotation)
  const notFlagged = skipped.map(({ itemId, reason }) => ({ kind: 'rotation' as const, id: itemId, message: reason }))
  return { ...stopped, flagged: flagged.length, failures: [...stopped.failures, ...notFlagged] }
}

type Stopped = Omit<StopResult, 'flagged'>

/** Returns null where the server can't stop everything at once. */
async function stopOnServer(calls: StopCalls): Promise<Stopped | null> {
  if (!calls.stopAllAgents) return null
  try {
    const { revoked = 0, denied = 0, credentials = 0 } = await calls.stopAllAgents()
    return { revoked, denied, credentials, serverStopped: true, failures: [] }
  } catch (error) {
    if (Object(error).status === 404) return null
    throw error
  }
}

/** Ends what the page has loaded. Each call stands alone, so that one failure leaves nothing else running. */
async function stopOneByOne(
  calls: StopCalls,
  grants: NonNullable<WhatToStop['grants']>,
  approvals: NonNullable<WhatToStop['approvals']>,
): Promise<Stopped> {
  const stopped = { revoked: 0, denied: 0, failures: [] as StopFailure[] }
  for (const { id, status } of grants) {
    if (status !== 'active') continue
    try {
      await calls.revokeAgentGrant(id)
      stopped.revoked++
    } catch (error) {
      stopped.failures.push({ kind: 'grant', id, message: messageOf(error, 'could not revoke grant') })
    }
  }
  for (const { id, status } of approvals) {
    if (status !== 'pending') continue
    try {
      await calls.decideAgentApproval(id, 'deny')
      stopped.denied++
    } catch (error) {
      stopped.failures.push({ kind: 'approval', id, message: messageOf(error, 'could not deny approval') })
    }
  }
  return stopped
}

/** Never fails: where nothing could be flagged, every item is returned as skipped. */
export async function flagAll(touched: readonly TouchedItem[], flagForRotation: FlagForRotation): Promise<FlagResult> {
  if (touched.length === 0) return { flagged: [], skipped: [] }
  try {
    return await flagForRotation(touched)
  } catch (error) {
    const reason = messageOf(error, 'could not flag item')
    return { flagged: [], skipped: touched.map(({ itemId }) => ({ itemId, reason })) }
  }
}

function messageOf(error: unknown, fallback: string): string {
  return (error instanceof Error && error.message) || fallback
}
