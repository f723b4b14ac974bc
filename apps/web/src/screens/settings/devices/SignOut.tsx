import { useKeptFocus } from '../../../ui/use-kept-focus.ts'

interface SignOutProps {
  action: string
  /** What a screen reader says instead of the action. */
  name?: string
  question: string
  confirm: string
  confirmName: string
  keepName: string
  busy: boolean
  isAsking: boolean
  onAsk: (isAsking: boolean) => void
  onConfirm: () => void
}

/**
 * A button that, once pressed, is replaced by a question. The server can't close a vault: its device learns of the sign-out
 * with its next request.
 */
export function SignOut(props: SignOutProps) {
  const { action, name = action, question, confirm, confirmName, keepName, busy, isAsking, onAsk, onConfirm } = props
  const keptFocus = useKeptFocus<HTMLFieldSetElement>()
  return (
    <fieldset className="actions sign-out" aria-label={isAsking ? question : name} {...keptFocus}>
      {isAsking ? (
        <>
          <div>
            <p>{question}</p>
            <p className="note">A vault that is open there stays open until that device next saves or syncs.</p>
          </div>
          <div className="actions">
            <button
              type="button"
              className="button button-danger"
              aria-label={confirmName}
              disabled={busy}
              onClick={onConfirm}
            >
              {confirm}
            </button>
            <button type="button" className="button" aria-label={keepName} disabled={busy} onClick={() => onAsk(false)}>
              Cancel
            </button>
          </div>
        </>
      ) : (
        <button type="button" className="button" aria-label={name} disabled={busy} onClick={() => onAsk(true)}>
          {action}
        </button>
      )}
    </fieldset>
  )
}
