/*
 * Gathers everything agents wait for into one page where the owner can answer. `useApprovals`
 * delivers the waiting questions, an error and `load`; the page lines the questions up and hands
 * them to QuestionList. An answer returns through `onDecided`, which shows its message and reads
 * the data anew, so the answered question goes when the new reading arrives. What became of a
 * named request that no longer waits stands above the list, and a failed reading below it.
 */
import { Orb } from '@orvane-tavra/tavra-ui'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { useMemo, useState } from 'react'
import '../../../questions.css'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { approvalsPath } from '../../../lib/approvals-route.ts'
import { PathLink } from '../../../ui/PathLink.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useToast } from '../../../ui/use-toast.ts'
import { ExposureContext } from '../exposure/ExposureLine.tsx'
import { agentTargets } from '../targets/agent-targets.tsx'
import type { RequestDrafts } from './access-request.ts'
import { approvalQuestion, type Question, requestQuestion } from './QuestionCard.tsx'
import { QuestionList } from './QuestionList.tsx'
import { useApprovals } from './use-approvals.ts'
import { fateText } from './use-lost-answers.ts'

interface ApprovalsPageProps {
  calls: AgentCalls
  items: readonly DecryptedItem[]
  drafts: RequestDrafts
  /** The request that the address names. */
  requestId: string | null
  accountsMode: boolean
}

/** The page for a phone that was unlocked to answer an agent. */
export function ApprovalsPage({ calls, items, drafts, requestId, accountsMode }: ApprovalsPageProps) {
  // `waiting` is missing until a reading has succeeded. After that it can stand beside an `error`,
  // when a later reading fails.
  const { waiting, error, load } = useApprovals({ calls, requestId, accountsMode })
  const news = useToast()
  const [answeredId, setAnsweredId] = useState('')
  const keptFocus = useKeptFocus<HTMLElement>()
  const targets = useMemo(() => agentTargets(items), [items])

  // Undefined both when the address names no request and when the named one no longer waits.
  // `others` then keeps every access request.
  const named = waiting?.accessRequests.find(({ id }) => id === requestId)
  const others = waiting?.accessRequests.filter((request) => request !== named) ?? []
  // The named request comes first because the owner opened the page for it, then the uses, then
  // the remaining requests.
  const questions = [
    ...(named ? [requestQuestion(named)] : []),
    ...(waiting?.approvals.map(approvalQuestion) ?? []),
    ...others.map(requestQuestion),
  ]
  // Whoever has just answered the request here needs the room for the next question.
  const isSaid = answeredId === requestId && questions.length > 0
  // The id is compared so that an outcome read for an earlier address isn't shown. Example: after
  // answering `request-1` with one use left, the banner stays away; with nothing left, it shows.
  const fate = !named && !isSaid && waiting?.named?.requestId === requestId ? waiting?.named?.fate : undefined

  /** Questions of one kind stand under one heading, as far as nothing has come between them. */
  function headingOf({ id, request }: Question, above?: Question): string | null {
    // The negations compare the kinds, not the requests. Two uses and then an access request give
    // "Waiting for you", no heading, "Access requests". The question after the named one starts a
    // group even if it is of the same kind.
    const isFirst = !above || above.id === requestId || !above.request !== !request
    if (!isFirst || id === requestId) return null
    if (!request) return 'Waiting for you'
    return named ? 'More requests' : 'Access requests'
  }

  // The message and the id are set before the reading ends, so the owner sees the result without
  // waiting for the server.
  function onDecided(message: string, questionId: string) {
    news.show(message)
    setAnsweredId(questionId)
    void load()
  }

  const problem = error && <LoadError error={error} onRetry={load} />
  return (
    <main className="alone stack approvals" {...keptFocus}>
      <header className="line">
        <Orb size={32} label="" />
        <h1>Approvals</h1>
        <PathLink className="link-quiet" path="/">
          Open Orvane Tavra
        </PathLink>
      </header>
      <p className="news" role="status">
        {news.text}
      </p>
      {!waiting && (problem || <p aria-busy="true">Loading…</p>)}
      {fate && <p className="banner">{fateText(fate)}</p>}
      {waiting && !fate && questions.length === 0 && <p className="quiet">No requests waiting.</p>}
      {waiting && (
        <ExposureContext value={{ ...waiting, targets }}>
          <QuestionList
            key={requestId}
            questions={questions}
            headingOf={headingOf}
            namedId={requestId}
            data={waiting}
            items={items}
            targets={targets}
            calls={calls}
            drafts={drafts}
            onDecided={onDecided}
            afterAccess=" It can carry on."
          />
        </ExposureContext>
      )}
      {/* Above the questions it would push their buttons away. */}
      {waiting && problem}
      {requestId && <PathLink path={approvalsPath()}>See all approvals</PathLink>}
    </main>
  )
}

interface LoadErrorProps {
  error: string
  onRetry: () => Promise<void>
}

function LoadError({ error, onRetry }: LoadErrorProps) {
  const [isTrying, setIsTrying] = useState(false)

  async function retry() {
    setIsTrying(true)
    // The button is released only when this resolves, so `onRetry` has to report a failure through
    // `error` and not by rejecting.
    await onRetry()
    setIsTrying(false)
  }

  return (
    <section className="card" role="alert">
      <h2>We couldn’t load your approvals</h2>
      <p>{error} Nothing has changed.</p>
      <div className="actions">
        <button type="button" className="button" disabled={isTrying} onClick={retry}>
          {isTrying ? 'Loading…' : 'Try again'}
        </button>
      </div>
    </section>
  )
}
