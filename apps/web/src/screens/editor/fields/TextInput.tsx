/*
 * Hands a parent the typed text instead of the change event, for an input and for a textarea. The
 * other props are spread first, so the `autoComplete` set here wins over one that a caller passes.
 */
import type { ComponentProps } from 'react'

interface TextInputProps extends Omit<ComponentProps<'input'>, 'className' | 'onChange'> {
  onType: (text: string) => void
  isMono?: boolean
}

/** Keeps the browser from remembering what is typed into the vault and suggesting it elsewhere. */
export function TextInput({ onType, isMono, ...input }: TextInputProps) {
  return (
    <input
      {...input}
      className={isMono ? 'input input-mono' : 'input'}
      autoComplete="off"
      onChange={(event) => onType(event.target.value)}
    />
  )
}

interface TextBoxProps extends Omit<ComponentProps<'textarea'>, 'className' | 'onChange'> {
  onType: (text: string) => void
}

export function TextBox({ onType, ...box }: TextBoxProps) {
  return <textarea {...box} className="input" autoComplete="off" onChange={(event) => onType(event.target.value)} />
}
