/*
 * Shows the waiting questions as one section, from data that its parent has already read. It turns
 * access requests and pending approvals into questions for QuestionList, and passes each answer on
 * to the parent's `onDecided`. `useNewQuestions` gets the same data together with `load`, by which
 * it can have the parent read anew.
 */
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import type { AgentData } from '../console/agent-data.ts'
import type { RequestDrafts } from './access-request.ts'
import { approvalQuestion, type QuestionCardProps, requestQuestion } from './QuestionCard.tsx'
import { QuestionList } from './QuestionList.tsx'
import { useNewQuestions } from './use-new-questions.ts'

interface ApprovalsSectionProps extends Pick<QuestionCardProps, 'items' | 'targets' | 'calls' | 'onDecided'> {
  data: AgentData
  requestDrafts: RequestDrafts
  /** Reads the data anew. */
  load: () => Promise<void>
}

/** Everything that agents wait for. */
export function ApprovalsSection(props: ApprovalsSectionProps) {
  const { data, items, targets, calls, requestDrafts, onDecided, load } = props
  useNewQuestions({ calls, data, load })
  const keptFocus = useKeptFocus<HTMLElement>()
  // `data.approvals` holds uses of every status. Only pending ones become questions; approved ones
  // go to the list as `approved`, beside the rest of the data.
  const pending = data.approvals.filter(({ status }) => status === 'pending')
  const approved = data.approvals.filter(({ status }) => status === 'approved')
  // Access requests come first here, ahead of the uses.
  const questions = [...data.accessRequests.map(requestQuestion), ...pending.map(approvalQuestion)]
  return (
    <section className="group" aria-labelledby="waiting-for-you" {...keptFocus}>
      <h2 id="waiting-for-you">Waiting for you</h2>
      {questions.length === 0 && <p className="quiet">No requests waiting.</p>}
      <QuestionList
        questions={questions}
        data={{ ...data, approved }}
        items={items}
        targets={targets}
        calls={calls}
        drafts={requestDrafts}
        onDecided={onDecided}
      />
      <p className="note">
        Requests appear here when an agent’s access says <b>Ask me before every use</b>. With Use, the password goes to
        the website, never into the agent.
      </p>
    </section>
  )
}
