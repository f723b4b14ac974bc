import { useEffect, useEffectEvent, useRef } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import type { AgentData } from '../console/agent-data.ts'

const LOOK_MS = 5000

interface NewQuestionsOptions {
  calls: AgentCalls
  data: Pick<AgentData, 'approvals' | 'accessRequests'>
  /** Reads everything anew. */
  load: () => Promise<void>
}

/**
 * Notices while the owner looks at the questions that there are others now. Only these are asked for again and again: an
 * account may have thousands of grants and events.
 */
export function useNewQuestions({ calls, data, load }: NewQuestionsOptions) {
  const isLooking = useRef(false)

  const look = useEffectEvent(async () => {
    // Each load overtakes the one before it. On a slow connection none would ever arrive.
    if (isLooking.current) return
    isLooking.current = true
    const lists = [calls.listAgentApprovals('pending'), calls.listAgentAccessRequests()] as const
    const waiting = await Promise.all(lists).catch(() => null)
    const shown = [data.approvals.filter(({ status }) => status === 'pending'), data.accessRequests]
    if (waiting && idsOf(waiting) !== idsOf(shown)) await load()
    isLooking.current = false
  })

  useEffect(() => {
    const timer = setInterval(() => void look(), LOOK_MS)
    return () => clearInterval(timer)
  }, [])
}

const idsOf = (lists: readonly (readonly { id: string }[])[]) =>
  lists
    .flat()
    .map(({ id }) => id)
    .sort()
    .join()
