import type { ReactNode } from 'react'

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
