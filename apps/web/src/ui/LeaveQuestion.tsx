import { ModalDialog } from './ModalDialog.tsx'

export interface LeaveWords {
  title: string
  description: string
  stay: string
  leave: string
}

interface LeaveQuestionProps extends LeaveWords {
  onStay: () => void
  onLeave: () => void
}

/** Asks before somebody leaves something that they would lose. */
export function LeaveQuestion({ title, description, stay, leave, onStay, onLeave }: LeaveQuestionProps) {
  return (
    <ModalDialog role="alertdialog" title={title} description={description} onClose={onStay}>
      <div className="actions">
        <button type="button" className="button" onClick={onStay}>
          {stay}
        </button>
        <button type="button" className="button button-danger" onClick={onLeave}>
          {leave}
        </button>
      </div>
    </ModalDialog>
  )
}

export const RECOVERY_CODES_SHOWN: LeaveWords = {
  title: 'Leave your recovery codes?',
  description: 'They will not be shown again. Save them first.',
  stay: 'Stay here',
  leave: 'Leave',
}
