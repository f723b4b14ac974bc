/**
 * Every field in which people type. Unless it is for prose, it takes what is typed as it is: phones would begin a username
 * with a capital, and correct it to a word that they know.
 */
import type { ChangeEvent, ComponentProps } from 'react'

interface TextFieldProps {
  onType: (text: string) => void
  isMono?: boolean
  /** For titles, notes and descriptions, in which the browser may help. */
  isProse?: boolean
}

function fieldProps({ onType, isMono, isProse }: TextFieldProps) {
  return {
    className: isMono ? 'input input-mono' : 'input',
    // Keeps the browser from remembering what is typed into the vault and suggesting it elsewhere.
    autoComplete: 'off',
    ...(!isProse && { autoCapitalize: 'none', autoCorrect: 'off', spellCheck: false }),
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => onType(target.value),
  }
}

export type TextInputProps = TextFieldProps & Omit<ComponentProps<'input'>, 'className' | 'onChange'>

export function TextInput({ onType, isMono, isProse, ...input }: TextInputProps) {
  return <input {...fieldProps({ onType, isMono, isProse })} {...input} />
}

type TextBoxProps = TextFieldProps & Omit<ComponentProps<'textarea'>, 'className' | 'onChange'>

export function TextBox({ onType, isMono, isProse, ...box }: TextBoxProps) {
  return <textarea {...fieldProps({ onType, isMono, isProse })} {...box} />
}
