import { type ComponentProps, useId } from 'react'
import { Labelled } from './Labelled.tsx'

interface FieldProps extends Omit<ComponentProps<'input'>, 'id' | 'className' | 'onChange'> {
  label: string
  onType: (text: string) => void
  isMono?: boolean
}

/** An input under its label, and below it whatever explains what was typed. */
export function Field({ label, onType, isMono, children, ...input }: FieldProps) {
  const id = useId()
  return (
    <Labelled id={id} label={label}>
      <input
        {...input}
        id={id}
        className={isMono ? 'input input-mono' : 'input'}
        onChange={(event) => onType(event.target.value)}
      />
      {children}
    </Labelled>
  )
}
