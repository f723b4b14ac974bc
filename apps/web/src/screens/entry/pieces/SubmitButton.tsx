import { Icon } from '../../../ui/Icon.tsx'

interface SubmitButtonProps {
  label: string
  /** Takes the label's place while the submission runs. */
  busyLabel?: string
  busy: boolean
  disabled?: boolean
  /** The button leads on to another step. */
  arrow?: boolean
}

export function SubmitButton({ label, busyLabel = label, busy, disabled, arrow }: SubmitButtonProps) {
  return (
    <button type="submit" className="button button-main" disabled={busy || disabled} aria-busy={busy}>
      {busy && <i className="spinner" />}
      {busy ? busyLabel : label}
      {arrow && !busy && <Icon name="arrow" />}
    </button>
  )
}
