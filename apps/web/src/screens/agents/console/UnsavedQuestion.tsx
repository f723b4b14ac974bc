import { LeaveQuestion } from '../../../ui/LeaveQuestion.tsx'

interface UnsavedQuestionProps {
  onStay: () => void
  onLeave: () => void
}

/** Asked before the owner leaves a passport or a form in the console that isn't saved. */
export function UnsavedQuestion(props: UnsavedQuestionProps) {
  return (
    <LeaveQuestion
      {...props}
      title="Leave without saving?"
      description="What you changed here will be lost."
      stay="Keep editing"
      leave="Discard changes"
    />
  )
}
