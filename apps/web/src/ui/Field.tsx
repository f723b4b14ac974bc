import { useId } from 'react'
import { Labelled } from './Labelled.tsx'
import { TextInput, type TextInputProps } from './TextInput.tsx'

interface FieldProps extends Omit<TextInputProps, 'id'> {
  label: string
}

/** An input under its label, and below it whatever explains what was typed. */
export function Field({ label, children, ...input }: FieldProps) {
  const id = useId()
  return (
    <Labelled id={id} label={label}>
      <TextInput {...input} id={id} />
      {children}
    </Labelled>
  )
}
