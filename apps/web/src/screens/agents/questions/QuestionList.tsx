import { Fragment, useDeferredValue, useMemo, useState } from 'react'
import { useTimeToLook } from '../../../ui/use-time-to-look.ts'
import { crowdsLast, fewOfEach, MOST_OF_ONE } from './few-of-each.ts'
import { type Question, QuestionCard, type QuestionCardProps, questionInWords } from './QuestionCard.tsx'
import { useLostAnswers } from './use-lost-answers.ts'
import { useSettledCount, useSteadyOrder } from './use-steady-order.ts'

interface QuestionListProps extends Omit<QuestionCardProps, 'question' | 'isTooSoon' | 'focus' | 'onLost' | 'onLate'> {
  questions: readonly Question[]
  /** What stands above a question that follows another, or follows none. Without it there are no headings. */
  headingOf?: (question: Question, above: Question | undefined) => string | null
  /** The request that the address names. */
  namedId?: string | null
}

const NONE: readonly Question[] = []

/** Questions to the owner. Each keeps its place, and what arrives joins below. */
export function QuestionList({ questions, headingOf, namedId, ...shared }: QuestionListProps) {
  // Each card may offer a thousand logins. What is deferred is drawn in small steps, and the page reacts between them.
  const deferred = useDeferredValue(questions, NONE)
  const steady = useSteadyOrder(useMemo(() => crowdsLast(deferred), [deferred]))
  const [most, setMost] = useState(MOST_OF_ONE)
  const shown = fewOfEach(steady, most, namedId)
  const left = steady.length - shown.length
  const settled = useSettledCount(shown)
  const hadTimeToLook = useTimeToLook()
  const lost = useLostAnswers(questions, shared.calls, shared.onDecided)

  function onDecided(message: string, questionId: string) {
    lost.forget(questionId)
    shared.onDecided(message, questionId)
  }
  const [first] = shown
  return (
    <>
      <div className="unseen" aria-live="polite">
        {/* The next question may be in the same words. Screen readers read out only what is new. */}
        {first && <p key={first.id}>First question: {questionInWords(first, shared.targets)}.</p>}
      </div>
      <div className="questions">
        {shown.map((question, index) => {
          const heading = headingOf?.(question, shown[index - 1])
          return (
            <Fragment key={question.id}>
              {heading && <h2>{heading}</h2>}
              <QuestionCard
                question={question}
                isTooSoon={!hadTimeToLook || index >= settled}
                focus={question.id === namedId}
                {...shared}
                onLost={lost.remember}
                onLate={lost.tellKnownFate}
                onDecided={onDecided}
              />
            </Fragment>
          )
        })}
      </div>
      {left > 0 && (
        <button type="button" className="button" onClick={() => setMost(most + MOST_OF_ONE)}>
          Show more ({left.toLocaleString()} left)
        </button>
      )}
    </>
  )
}
