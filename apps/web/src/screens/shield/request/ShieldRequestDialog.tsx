/*
 * Shows an app's waiting request as a dialog, sends the owner's answer through the gateway and
 * then says what it did. `requestSummary` supplies the words, and its `kind` decides between the
 * question about a provider and the one about a used-up cap. A pressed button goes through `send`:
 * success swaps the buttons for the outcome, while failure keeps them and adds the reason and a
 * way out.
 */
import type { ShieldRequest } from '@orvane-tavra/desktop-bridge'
import { useState } from 'react'
import { bringIntoSight } from '../../../lib/bring-into-sight.ts'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { ModalDialog } from '../../../ui/ModalDialog.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useTimeToLook } from '../../../ui/use-time-to-look.ts'
import { capText } from '../pieces/amounts.ts'
import { ShieldTag } from '../pieces/ShieldTag.tsx'
import type { ShieldView, ViewProps } from '../shell/view-props.ts'
import { type RequestAnswer, type RequestSummary, requestOutcome, requestSummary } from './request-summary.ts'

interface ShieldRequestDialogProps extends Pick<ViewProps, 'now' | 'gateway' | 'run' | 'go'> {
  request: ShieldRequest
  close: () => void
}

/** An app waits for the owner's answer. It goes on waiting until it has one, so only a button closes this. */
export function ShieldRequestDialog({ request, now, gateway, run, close, go }: ShieldRequestDialogProps) {
  // Null as long as the question stands. It is set after the gateway has taken the answer, not
  // when a button is pressed.
  const [answer, setAnswer] = useState<RequestAnswer | null>(null)
  const [isSending, setSending] = useState(false)
  const [refusal, setRefusal] = useState('')
  // Worked out anew at each render, so the countdown moves when the parent passes a later `now`.
  const summary = requestSummary(request, now)
  const isAsk = summary.kind === 'ask'

  function send(word: RequestAnswer) {
    setSending(true)
    // A new try starts without the old message, which also takes "Back to Shield" away unless it
    // fails again.
    setRefusal('')
    void run(async () => {
      try {
        await gateway.answer(request.id, word)
        setAnswer(word)
      } catch (error) {
        // The notice above the view lies behind this dialog.
        setRefusal(sentenceOf(error))
        // Passed on, so that `run` learns of the failure as well.
        throw error
      } finally {
        // Needed after a failure too, or the answer buttons would stay disabled and the owner
        // couldn't try again.
        setSending(false)
      }
    })
  }

  // Sends nothing to the gateway, so leaving a question unanswered doesn't deny it.
  function leaveFor(view: ShieldView) {
    close()
    go(view)
  }

  return (
    <ModalDialog
      eyebrow={<p className={`eyebrow eyebrow-${isAsk ? 'accent' : 'warn'}`}>{summary.eyebrow}</p>}
      title={summary.title}
      onClose={() => {}}
    >
      <RequestFacts summary={summary} />
      <div className="group" {...useKeptFocus<HTMLDivElement>()}>
        {answer ? (
          <>
            <Outcome {...requestOutcome(answer, request)} />
            <div className="answers">
              <button type="button" className="button" onClick={() => leaveFor(isAsk ? 'status' : 'apps')}>
                {isAsk ? 'Back to Status' : 'Back to Apps'}
              </button>
            </div>
          </>
        ) : (
          <>
            <Answers summary={summary} isSending={isSending} onAnswer={send} />
            {refusal && (
              <>
                <p className="error" role="alert">
                  {refusal}
                </p>
                <button type="button" className="button" ref={bringIntoSight} onClick={() => leaveFor('status')}>
                  Back to Shield
                </button>
              </>
            )}
            {summary.kind === 'limit' && (
              <button type="button" className="link-quiet" onClick={() => leaveFor('activity')}>
                See what {summary.app} spent it on
              </button>
            )}
          </>
        )}
      </div>
    </ModalDialog>
  )
}

/**
 * A limit request means that the cap is used up, so its bar is drawn full, at 100 of 100, without
 * any sum. Screen readers skip the bar, as the title already tells them.
 */
function RequestFacts({ summary }: { summary: RequestSummary }) {
  if (summary.kind === 'limit') {
    return (
      <>
        <p className="quiet">{summary.body}</p>
        <div className="spend spend-danger">
          <progress className="bar" max="100" value="100" aria-hidden="true" />
        </div>
      </>
    )
  }
  return (
    <dl className="asked">
      <div>
        <dt>Model</dt>
        <dd>
          <code>{summary.model}</code>
        </dd>
      </div>
      <div>
        <dt>Why you're asked</dt>
        <dd>{summary.why}</dd>
      </div>
      <div>
        <dt>Spent today</dt>
        <dd>{summary.spent}</dd>
      </div>
    </dl>
  )
}

interface AnswersProps {
  summary: RequestSummary
  isSending: boolean
  onAnswer: (answer: RequestAnswer) => void
}

function Answers({ summary, isSending, onAnswer }: AnswersProps) {
  // The dialog may come up right under the pointer, so it takes no yes from the second press of a double click.
  const hadTimeToLook = useTimeToLook()
  // `allowsMore` marks an answer that gives the app more than it has now, and such a button waits
  // for the time to look. "Deny" and "Keep the limit" pass false and can be pressed at once. While
  // an answer is on its way all of them are disabled, so no second one can follow it.
  const button = (answer: RequestAnswer, label: string, allowsMore = true) => (
    <button
      type="button"
      className="button"
      disabled={isSending || (allowsMore && !hadTimeToLook)}
      onClick={() => onAnswer(answer)}
    >
      {label}
    </button>
  )
  // Without a cap `raiseTo` is null, and "Keep the limit" is the one answer left.
  if (summary.kind === 'limit') {
    return (
      <div className="answers answers-more">
        {button('keep', 'Keep the limit', false)}
        {summary.raiseTo && button('raise', `Raise to ${capText(summary.raiseTo)} for today`)}
      </div>
    )
  }
  return (
    <>
      <div className="answers answers-more">
        {button('deny', 'Deny', false)}
        {button('once', 'Allow once')}
      </div>
      {button('always', `Always allow ${summary.provider} for ${summary.app}`)}
      <p className="note">Always updates {summary.app}'s ticket. You can switch it back in Apps.</p>
    </>
  )
}

/**
 * Takes its props straight from what `requestOutcome` returns, so a new field there reaches this
 * component by type.
 */
function Outcome({ tag, tone, sentence }: ReturnType<typeof requestOutcome>) {
  return (
    <p className="outcome" role="status">
      <ShieldTag tone={tone}>{tag}</ShieldTag> {sentence}
    </p>
  )
}
