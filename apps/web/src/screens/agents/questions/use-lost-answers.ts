import { answerTo } from '@orvane-tavra/web-core/agent-console'
import { useEffect, useEffectEvent, useRef } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { NEWEST_APPROVALS } from '../console/agent-data.ts'
import type { Question } from './QuestionCard.tsx'

const FATES: Partial<Record<string, string>> = {
  missing: 'We couldn’t find that request.',
  approved: 'That request was approved.',
  denied: 'That request was denied.',
}

/** Says what became of a request that isn't open any more. */
export const fateText = (status: string): string =>
  FATES[status] ?? 'That request has expired. Ask the agent to try again.'

type FateCalls = Pick<AgentCalls, 'getAgentAccessRequest' | 'listAgentApprovals'>

/**
 * Remembers the questions whose answer may have reached the server although nothing came back. Such a question goes as
 * soon as the list is read again, and the owner has to learn which answer counts.
 */
export function useLostAnswers(
  questions: readonly Question[],
  calls: FateCalls,
  tell: (message: string, questionId: string) => void,
) {
  const lost = useRef(new Map<string, Question>())

  const tellFate = useEffectEvent(async (question: Question) => {
    const status = await statusOf(question, calls).catch(() => null)
    if (status) tell(fateText(status), question.id)
  })
  useEffect(() => {
    for (const [id, question] of lost.current) {
      if (questions.some((open) => open.id === id)) continue
      lost.current.delete(id)
      void tellFate(question)
    }
  }, [questions])

  return {
    /** Tells what became of a question that takes no answer any more. Returns false where that isn't known. */
    async tellKnownFate(question: Question): Promise<boolean> {
      const status = await statusOf(question, calls).catch(() => null)
      const isWithdrawn = status === 'expired' && question.approval !== undefined
      const isKnown = status === 'approved' || status === 'denied' || isWithdrawn
      if (isKnown) tell(fateText(status), question.id)
      return isKnown
    },
    remember: (question: Question) => void lost.current.set(question.id, question),
    forget: (questionId: string) => void lost.current.delete(questionId),
  }
}

async function statusOf({ id, request }: Question, calls: FateCalls): Promise<string | undefined> {
  if (request) return (await calls.getAgentAccessRequest(id)).status
  const approval = (await calls.listAgentApprovals(null, NEWEST_APPROVALS)).find((one) => one.id === id)
  return approval && answerTo(approval)
}
