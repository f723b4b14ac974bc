import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { AgentAccessRequest, AgentApprovalView } from '@orvane-tavra/web-core/records'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import type { AgentData } from '../console/agent-data.ts'
import { agentName } from '../identities/agent-names.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { AccessRequestCard } from './AccessRequestCard.tsx'
import type { RequestDrafts } from './access-request.ts'
import { UseApprovalCard } from './UseApprovalCard.tsx'

/** What an agent asks the owner. */
export type Question =
  | { id: string; request: AgentAccessRequest; approval?: undefined }
  | { id: string; approval: AgentApprovalView; request?: undefined }

export const requestQuestion = (request: AgentAccessRequest): Question => ({ id: request.id, request })
export const approvalQuestion = (approval: AgentApprovalView): Question => ({ id: approval.id, approval })

export function questionInWords({ request, approval }: Question, targets: Pick<AgentTargets, 'label'>): string {
  if (request) return `${agentName(request.agentId)} wants to use a login on ${request.host}`
  const { agentId, operation, targetType: type, targetId: id } = approval
  return `${agentName(agentId)} wants to ${operation.toLowerCase()} ${targets.label({ type, id })}`
}

export interface QuestionData extends Pick<AgentData, 'grants' | 'tokens'> {
  /** The newest that agents haven't used yet. */
  approved: readonly AgentApprovalView[]
}

export interface QuestionCardProps {
  question: Question
  /** The question has only just come to where it stands. */
  isTooSoon: boolean
  data: QuestionData
  items: readonly DecryptedItem[]
  targets: AgentTargets
  calls: AgentCalls
  drafts: RequestDrafts
  /** Gets what there is to tell the owner after their answer. The answered question has to go then. */
  onDecided: (message: string, questionId: string) => void
  /** Called when nobody knows whether the owner's answer has arrived. */
  onLost: (question: Question) => void
  /** Called when the question takes no answer any more. Returns whether the owner was told what became of it. */
  onLate: (question: Question) => Promise<boolean>
  /** Told beside the rest when an agent gets access. */
  afterAccess?: string
  /** The address of the page names this question. */
  focus?: boolean
}

export function QuestionCard({ question, isTooSoon, ...props }: QuestionCardProps) {
  const { items, drafts, afterAccess = '', focus, ...shared } = props
  const { id, request, approval } = question
  const onDecided = (message: string) => shared.onDecided(message, id)
  const place = { isTooSoon, onLost: () => shared.onLost(question), onLate: () => shared.onLate(question) }
  if (approval) return <UseApprovalCard approval={approval} {...shared} {...place} onDecided={onDecided} />
  const { agentId, host } = request
  return (
    <AccessRequestCard
      request={request}
      items={items}
      data={shared.data}
      targets={shared.targets}
      calls={shared.calls}
      drafts={drafts}
      focus={focus}
      {...place}
      onDecided={(outcome, _request, refusal) => {
        const given = `Access given to ${agentId} for ${host}.${refusal || afterAccess}`
        onDecided(outcome === 'approved' ? given : `Denied. ${agentId} got nothing.`)
      }}
    />
  )
}
