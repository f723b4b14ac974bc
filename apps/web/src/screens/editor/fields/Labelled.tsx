import type { ComponentProps, ReactNode } from 'react'

interface LabelledProps {
  /** The id of the control. */
  id: string
  label: string
  tag?: string | null
  isOptional?: boolean
  /** The control, and below it what there is to say about its value. */
  children: ReactNode
}

export function Labelled({ id, label, tag, isOptional, children }: LabelledProps) {
  return (
    <div className="field">
      <label className="label" htmlFor={id}>
        {label} {tag && <span className="tag">{tag}</span>}
        {isOptional && <small>optional</small>}
      </label>
      {children}
    </div>
  )
}

interface TextInputProps extends Omit<ComponentProps<'input'>, 'className' | 'onChange'> {
  onType: (text: string) => void
  isMono?: boolean
}

/** What is typed into the vault is no business of the browser's own memory. */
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
