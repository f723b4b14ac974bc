import { useId } from 'react'

interface NewPasswordFieldsProps {
  label?: string
  placeholder: string
  value: string
  onChange: (value: string) => void
  /** Without one, the password is asked for once. */
  confirmation?: string
  confirmationLabel?: string
  onConfirmationChange?: (value: string) => void
}

/** A password that somebody makes up, and the same again. */
export function NewPasswordFields(props: NewPasswordFieldsProps) {
  const { label = 'New password', confirmationLabel = 'Confirm new password', confirmation } = props
  const id = useId()
  return (
    <>
      <div className="field">
        <label className="label" htmlFor={id}>
          {label}
        </label>
        <input
          className="input"
          id={id}
          type="password"
          autoComplete="new-password"
          placeholder={props.placeholder}
          value={props.value}
          onChange={(event) => props.onChange(event.target.value)}
        />
      </div>
      {confirmation !== undefined && (
        <div className="field">
          <label className="label" htmlFor={`${id}again`}>
            {confirmationLabel}
          </label>
          <input
            className="input"
            id={`${id}again`}
            type="password"
            autoComplete="new-password"
            placeholder={confirmationLabel}
            value={confirmation}
            onChange={(event) => props.onConfirmationChange?.(event.target.value)}
          />
        </div>
      )}
    </>
  )
}
