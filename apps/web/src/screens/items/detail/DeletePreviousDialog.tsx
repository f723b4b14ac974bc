import { LeaveQuestion } from '../../../ui/LeaveQuestion.tsx'

interface DeletePreviousDialogProps {
  what: 'password' | 'secret'
  /** How many previous ones there are. */
  count: number
  onDelete: () => void
  onClose: () => void
}

/** The question stands beside the previous secrets, so it says which of them go. */
export function DeletePreviousDialog({ what, count, onDelete, onClose }: DeletePreviousDialogProps) {
  const isOne = count === 1
  const previous = isOne ? `previous ${what}` : `${count} previous ${what}s`
  return (
    <LeaveQuestion
      title={`Delete the ${previous}?`}
      description={`Only do this once you have used the new ${what} and it works. The previous ${isOne ? 'one' : 'ones'} can't be brought back.`}
      stay={isOne ? 'Keep it' : 'Keep them'}
      leave={`Delete ${previous}`}
      onStay={onClose}
      onLeave={() => {
        onClose()
        onDelete()
      }}
    />
  )
}
