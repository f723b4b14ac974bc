import { type ComponentProps, useId } from 'react'

interface FieldProps extends Omit<ComponentProps<'input'>, 'id' | 'className' | 'onChange'> {
  label: string
  onType: (text: string) => void
  look?: 'mono'
}

/** An input under its label, and below it whatever explains what was typed. */
export function Field({ label, onType, look, children, ...input }: FieldProps) {
  const id = useId()
  return (
    <div className="field">
      <label className="label" htmlFor={id}>
        {label}
      </label>
      <input
        {...input}
        id={id}
        className={look ? `input input-${look}` : 'input'}
        onChange={(event) => onType(event.target.value)}
      />
      {children}
    </div>
  )
}
