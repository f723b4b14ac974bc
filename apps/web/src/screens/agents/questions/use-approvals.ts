import type { AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import type {
  AccountGrantLimits,
  AgentAccessRequest,
  AgentApprovalView,
  AgentGrantView,
} from '@orvane-tavra/web-core/records'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { type AgentCalls, messageOf, refusalOf } from '../../../lib/agent-calls.ts'
import { inTime, SOON_MS } from '../../../lib/in-time.ts'

const REFRESH_MS = 4_000
const NEWEST_APPROVED = 100

export interface Waiting {
  accessRequests: readonly AgentAccessRequest[]
  approvals: readonly AgentApprovalView[]
  /** The newest that agents haven't used yet. Empty when they couldn't be read, like the grants and tokens. */
  approved: readonly AgentApprovalView[]
  grants: readonly AgentGrantView[]
  tokens: readonly AgentCredentialRecord[]
  /** Null when they couldn't be read. A worst case that depends on them is then missing. */
  limits: AccountGrantLimits | null
  /** What became of the request that the address names. */
  named: { requestId: string; fate: RequestFate } | null
}

type RequestFate = AgentAccessRequest['status'] | 'missing' | 'unknown'

interface ApprovalsOptions {
  calls: AgentCalls
  /** The request that the address names. */
  requestId: string | null
  accountsMode: boolean
}

/** What waits for the owner, read again every few seconds for as long as the page is open. */
export function useApprovals({ calls, requestId, accountsMode }: ApprovalsOptions) {
  const [waiting, setWaiting] = useState<Waiting | null>(null)
  const [error, setError] = useState('')
  const turns = useRef({ begun: 0, ended: 0 })

  /** Never throws. What has been read stays until there is something newer. */
  async function load() {
    const turn = ++turns.current.begun
    const outcome = await readWaiting(calls, { requestId, accountsMode, last: waiting }).then(
      (read) => ({ read, failure: '' }),
      (reason) => ({ read: null, failure: messageOf(reason, 'We couldn’t load your approvals.') }),
    )
    // A slow answer must not bring back a question that the owner has answered since.
    if (turn < turns.current.ended) return
    turns.current.ended = turn
    if (outcome.read) setWaiting(outcome.read)
    setError(outcome.failure)
  }

  const refresh = useEffectEvent(() => void load())
  // biome-ignore lint/correctness/useExhaustiveDependencies: another address is read at once
  useEffect(() => {
    refresh()
    const timer = setInterval(refresh, REFRESH_MS)
    window.addEventListener('focus', refresh)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', refresh)
    }
  }, [requestId])

  return { waiting, error, load }
}

interface ReadOptions extends Omit<ApprovalsOptions, 'calls'> {
  last: Waiting | null
}

async function readWaiting(calls: AgentCalls, { requestId, accountsMode, last }: ReadOptions): Promise<Waiting> {
  /** Never fails, and never takes long: the owner can answer without these, and above all say no. */
  const readAround = async () => {
    const [grants, approved, tokens, limits] = await Promise.all([
      readSoon(calls.listAgentGrantsWithBindings()),
      readSoon(calls.listAgentApprovals('approved', NEWEST_APPROVED)),
      accountsMode ? readSoon(calls.listAgentCredentials()) : null,
      readSoon(calls.getAccountGrantLimits()),
    ])
    return {
      grants: grants?.records ?? last?.grants ?? [],
      approved: approved ?? last?.approved ?? [],
      tokens: tokens ?? last?.tokens ?? [],
      limits: limits ?? last?.limits ?? null,
    }
  }
  const [accessRequests, approvals, fate, around] = await Promise.all([
    calls.listAgentAccessRequests(),
    calls.listAgentApprovals('pending'),
    requestId && fateOf(calls, requestId),
    last ?? readAround(),
  ])
  // An account may have a thousand grants. They are read again only for a question that is new, and when a request for
  // access has gone: its answer may have been a grant.
  const isOutdated =
    last &&
    (hasMore([...approvals, ...accessRequests], [...last.approvals, ...last.accessRequests]) ||
      hasMore(last.accessRequests, accessRequests))
  const { grants, approved, tokens, limits } = isOutdated ? await readAround() : around
  const named = fate ? { requestId: requestId!, fate } : null
  return { accessRequests, approvals, approved, grants, tokens, limits, named }
}

/** Whether something in the list isn't among the others. */
const hasMore = (list: readonly { id: string }[], others: readonly { id: string }[]) =>
  list.some(({ id }) => !others.some((other) => other.id === id))

const readSoon = <T>(work: Promise<T>): Promise<T | null> => inTime(work, SOON_MS).catch(() => null)

/** Never fails: the other questions count as much as this one. */
async function fateOf(calls: AgentCalls, requestId: string): Promise<RequestFate> {
  try {
    return (await calls.getAgentAccessRequest(requestId)).status
  } catch (error) {
    return refusalOf(error).status === 404 ? 'missing' : 'unknown'
  }
}
