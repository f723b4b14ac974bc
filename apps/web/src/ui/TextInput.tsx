/**
 * Every field in which people type. Unless it is for prose, it takes what is typed as it is: phones would begin a username
 * with a capital, and correct it to a word that they know.
 */
import type { ChangeEvent, ComponentProps } from 'react'
import { HiddenRest, useBeginning } from './HiddenRest.tsx'

interface TextFieldProps {
  value?: string
  onType: (text: string) => void
  isMono?: boolean
  /** For titles, notes and descriptions, in which the browser may help. */
  isProse?: boolean
}

function fieldProps({ value, onType, isMono, isProse }: TextFieldProps) {
  return {
    className: isMono ? 'input input-mono' : 'input',
    // Keeps the browser from remembering what is typed into the vault and suggesting it elsewhere.
    autoComplete: 'off',
    ...(!isProse && { autoCapitalize: 'none', autoCorrect: 'off', spellCheck: false }),
    value,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => onType(target.value),
  }
}

export type TextInputProps = TextFieldProps & Omit<ComponentProps<'input'>, 'className' | 'onChange' | 'value'>

export function TextInput({ value = '', onType, isMono, isProse, ...input }: TextInputProps) {
  const beginning = useBeginning(value, onType)
  return (
    <>
      <input {...fieldProps({ ...beginning, isMono, isProse })} {...input} />
      <HiddenRest {...beginning} />
    </>
  )
}

type TextBoxProps = TextFieldProps & Omit<ComponentProps<'textarea'>, 'className' | 'onChange' | 'value'>

export function TextBox({ value = '', onType, isMono, isProse, ...box }: TextBoxProps) {
  const beginning = useBeginning(value, onType)
  return (
    <>
      <textarea {...fieldProps({ ...beginning, isMono, isProse })} {...box} />
      <HiddenRest {...beginning} />
    </>
  )
}
