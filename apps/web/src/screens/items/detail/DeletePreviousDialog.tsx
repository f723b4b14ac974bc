import { LeaveQuestion } from '../../../ui/LeaveQuestion.tsx'

interface DeletePreviousDialogProps {
  what: 'password' | 'secret'
  onDelete: () => void
  onClose: () => void
}

/** The question stands beside the previous secret, so it says which of the two goes. */
export function DeletePreviousDialog({ what, onDelete, onClose }: DeletePreviousDialogProps) {
  return (
    <LeaveQuestion
      title={`Delete the previous ${what}?`}
      description={`Only do this once you have used the new ${what} and it works. The previous one can't be brought back.`}
      stay="Keep it"
      leave={`Delete previous ${what}`}
      onStay={onClose}
      onLeave={() => {
        onClose()
        onDelete()
      }}
    />
  )
}
