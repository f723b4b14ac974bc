/*
 * Draws a field for a secret and a button that switches between masked and shown text. A `grouped`
 * field goes to a single-line input whose value and handlers come from `useGroupedDigits`, any
 * other field to `LinesInput`; both get the attributes gathered in `input` and report to the same
 * `onChange`. The parent owns the value, while whether it is shown lives here and starts as hidden
 * again with every new mount.
 */
import { useState } from 'react'
import { TextInput } from '../../../ui/TextInput.tsx'
import { useGroupedDigits } from '../card/use-grouped-digits.ts'
import { LinesInput } from './LinesInput.tsx'
import type { EditorFieldDefinition } from './layout-editor-fields.ts'

interface SecretInputProps {
  id: string
  field: Pick<EditorFieldDefinition, 'key' | 'label' | 'mono' | 'inputMode' | 'placeholder' | 'grouped'>
  value: string
  onChange: (value: string) => void
  onGenerate?: () => void
  onRevealChange?: (isShown: boolean) => void
  /** The id of the element with the warning about the value, while there is one. */
  warningId?: string
}

/** Masked until "Show" is pressed. */
export function SecretInput(props: SecretInputProps) {
  const { id, field, value, onChange, onGenerate, onRevealChange, warningId } = props
  const [isShown, setShown] = useState(false)
  const { key, label, mono, inputMode, placeholder, grouped = false } = field
  // Runs for ungrouped fields too, because React needs the same hooks in the same order at each
  // render.
  const digits = useGroupedDigits(value, grouped, onChange)
  const toggle = isShown ? 'Hide' : 'Show'
  const input = {
    id,
    isMono: mono || key === 'password',
    'aria-label': label,
    'aria-describedby': warningId,
    'aria-invalid': warningId ? true : undefined,
    inputMode,
    placeholder,
    autoComplete: key === 'password' ? 'new-password' : 'off',
  }

  return (
    <div className="input-box">
      {grouped ? (
        <TextInput {...input} {...digits} type={isShown ? 'text' : 'password'} />
      ) : (
        <LinesInput {...input} value={value} isMasked={!isShown} onType={onChange} />
      )}
      <span className="actions">
        <button
          type="button"
          className="button button-quiet"
          aria-pressed={isShown}
          aria-label={`${toggle} ${label === 'PIN' ? label : label.toLowerCase()}`}
          onClick={() => {
            setShown(!isShown)
            // `isShown` still has this render's value after the setter ran, so both calls get the
            // same answer: from masked, both get true.
            onRevealChange?.(!isShown)
          }}
        >
          {toggle}
        </button>
        {onGenerate && (
          <button type="button" className="button" aria-label="Generate password" onClick={onGenerate}>
            Generate
          </button>
        )}
      </span>
    </div>
  )
}
