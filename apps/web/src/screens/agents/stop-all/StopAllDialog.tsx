import { ModalDialog } from '../../../ui/ModalDialog.tsx'
import type { SecretsToRotate, StopQuestion } from './use-stop-all.ts'

interface StopAllDialogProps {
  question: StopQuestion
  /** Null while nobody knows how many there are. */
  activeTokens: number | null
  /** Whether a desktop app is there. Its AI apps have no tokens of the server, so the stop doesn't reach them. */
  hasShield: boolean
  onCancel: () => void
  onConfirm: () => void
}

export function StopAllDialog({ question, activeTokens, hasShield, onCancel, onConfirm }: StopAllDialogProps) {
  const { secrets, isChecking, isStopping, error } = question
  const count = activeTokens ? `${activeTokens} ` : ''
  return (
    <ModalDialog
      role="alertdialog"
      title="Stop every agent now?"
      // A stop that is under way can't be called back.
      onClose={() => !isStopping && onCancel()}
    >
      <ul className="stop-lines">
        <li>{`— Revoke all ${count}active ${activeTokens === 1 ? 'token' : 'tokens'}`}</li>
        <li>— Cut off running agents: their next request is refused</li>
        {(isChecking || secrets.isComplete) && <li>— {isChecking ? CHECKING : flagLine(secrets)}</li>}
        <li>— Deny every waiting request</li>
      </ul>
      <p className="unseen" role="status">
        {isChecking && 'Checking which secrets agents touched…'}
      </p>
      {/* Each takes the place of the other, so that the buttons stay where they are. */}
      {error ? (
        <p className="error" role="alert">
          {error}
        </p>
      ) : (
        <p className="note">
          This doesn’t affect your own logins or your vault. You can create new tokens afterwards.
          {hasShield && ' AI apps that you connected in Shield go on until you turn off “AI access” there.'}
        </p>
      )}
      <div className="answers">
        <button
          type="button"
          className="button"
          aria-label="Keep agents running"
          disabled={isStopping}
          onClick={onCancel}
        >
          Cancel
        </button>
        <button
          type="button"
          className="button button-danger"
          aria-label="Confirm stop all agents"
          disabled={isStopping || isChecking}
          onClick={onConfirm}
        >
          {isStopping ? 'Stopping…' : 'Stop all agents'}
        </button>
      </div>
    </ModalDialog>
  )
}

const CHECKING = 'Check which secrets agents have touched…'

function flagLine({ touched, flagged }: SecretsToRotate): string {
  const count = touched.length + flagged.length
  if (count === 0) return 'Flag secrets agents have touched for rotation (none so far)'
  return `Flag the ${count} ${count === 1 ? 'secret' : 'secrets'} agents have touched for rotation`
}
