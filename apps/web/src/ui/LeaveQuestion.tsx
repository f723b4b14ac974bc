import { ModalDialog } from './ModalDialog.tsx'
import { useTimeToLook } from './use-time-to-look.ts'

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

/**
 * Asks before somebody loses something. The question may come up right under the pointer, so it takes no yes from the second
 * press of a double click.
 */
export function LeaveQuestion({ title, description, stay, leave, onStay, onLeave }: LeaveQuestionProps) {
  const hadTimeToLook = useTimeToLook()
  return (
    <ModalDialog role="alertdialog" title={title} description={description} onClose={onStay}>
      <div className="actions">
        <button type="button" className="button" onClick={onStay}>
          {stay}
        </button>
        <button type="button" className="button button-danger" disabled={!hadTimeToLook} onClick={onLeave}>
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
