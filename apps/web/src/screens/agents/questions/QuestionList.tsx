import { Fragment, useDeferredValue } from 'react'
import { useTimeToLook } from '../../../ui/use-time-to-look.ts'
import { type Question, QuestionCard, type QuestionCardProps } from './QuestionCard.tsx'
import { useJustMoved, useSteadyOrder } from './use-steady-order.ts'

interface QuestionListProps extends Omit<QuestionCardProps, 'question' | 'focus'> {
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
  const steady = useSteadyOrder(useDeferredValue(questions, NONE))
  const hasMoved = useJustMoved(steady)
  const hadTimeToLook = useTimeToLook()
  return (
    <div className="questions" data-still={(!hasMoved && hadTimeToLook) || undefined}>
      {steady.map((question, index) => {
        const heading = headingOf?.(question, steady[index - 1])
        return (
          <Fragment key={question.id}>
            {heading && <h2>{heading}</h2>}
            <QuestionCard question={question} focus={question.id === namedId} {...shared} />
          </Fragment>
        )
      })}
    </div>
  )
}
