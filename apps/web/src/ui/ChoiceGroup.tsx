import { type ReactNode, useId } from 'react'

interface ChoiceGroupProps<T extends string | number> {
  label: string
  options: readonly {
    value: T
    label: ReactNode
    /** What is read out, where the label alone would say too little. */
    name?: string
  }[]
  /** With a value that isn't among the options, none of them is chosen. */
  value: T | null
  onPick: (value: T) => void
  look?: 'segments' | 'chips'
  isDisabled?: boolean
  /** Whether a press on the chosen value picks it again, as with "7 days" that begin now. */
  canPickAgain?: boolean
}

/** A choice of one among several values. The browser's radio buttons bring the one tab stop and the arrow keys. */
export function ChoiceGroup<T extends string | number>(props: ChoiceGroupProps<T>) {
  const { label, options, value, onPick, look = 'segments', isDisabled, canPickAgain } = props
  const group = useId()
  return (
    <div className={look} role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value} className={look === 'segments' ? 'segment' : 'chip'}>
          <input
            type="radio"
            name={group}
            aria-label={option.name}
            checked={option.value === value}
            disabled={isDisabled}
            onChange={() => onPick(option.value)}
            onClick={() => canPickAgain && option.value === value && onPick(option.value)}
          />
          {option.label}
        </label>
      ))}
    </div>
  )
}
