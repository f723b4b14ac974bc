/*
 * Draws one or two password fields whose texts belong to the parent: values come in as props and
 * typing goes out through callbacks. Nothing is compared or checked here, so the parent must do
 * that.
 */
import { Field } from '../../ui/Field.tsx'

interface NewPasswordFieldsProps {
  label?: string
  placeholder: string
  value: string
  onChange: (value: string) => void
  /** Without a confirmation, the password is typed only once. */
  confirmation?: string
  confirmationLabel?: string
  /**
   * Goes with confirmation: the second field shows that prop, so the parent has to store the text
   * that arrives here.
   */
  onConfirmationChange?: (value: string) => void
}

/** A new password, and the same again to confirm it. */
export function NewPasswordFields(props: NewPasswordFieldsProps) {
  const { label = 'New password', confirmationLabel = 'Confirm new password', confirmation } = props
  return (
    <>
      <Field
        label={label}
        type="password"
        autoComplete="new-password"
        placeholder={props.placeholder}
        value={props.value}
        onType={props.onChange}
      />
      {confirmation !== undefined && (
        <Field
          label={confirmationLabel}
          type="password"
          autoComplete="new-password"
          placeholder={confirmationLabel}
          value={confirmation}
          onType={(text) => props.onConfirmationChange?.(text)}
        />
      )}
    </>
  )
}
