/*
 * Renders one field of the editor: its label, the control that suits its definition, and the hints
 * below. The value is read from the payload under the field's key, and edits go up through
 * onChange, so nothing is stored here. A secret field takes precedence over a multiline one, and
 * the rest get a one-line input or one that can grow into a box.
 */
import { cardBrand, type ItemPayload, textOf } from '@orvane-tavra/web-core'
import { Labelled } from '../../../ui/Labelled.tsx'
import { TextBox, TextInput } from '../../../ui/TextInput.tsx'
import { editorFieldWarning } from './editor-field-warning.ts'
import { generateFieldPassword } from './generate-field-password.ts'
import { LinesInput } from './LinesInput.tsx'
import type { EditorFieldDefinition } from './layout-editor-fields.ts'
import { PasswordStrength } from './PasswordStrength.tsx'
import { Problem } from './Problem.tsx'
import { SecretInput } from './SecretInput.tsx'

/** The fields that are marked as optional. A login consists mostly of them, so there they aren't marked. */
const OPTIONAL = ['pin', 'rotateUrl', 'username', 'password', 'url']

interface EditorFieldProps {
  formId: string
  field: EditorFieldDefinition
  payload: ItemPayload
  /** The login starts with its one-time code, and its other fields are optional. */
  codeFirst: boolean
  /** The editor was opened to replace the password. */
  isRotation: boolean
  /**
   * Receives the whole new value, whether it was typed or generated.
   */
  onChange: (value: string) => void
  /**
   * Is passed on to secret fields only, as the others have nothing to reveal.
   */
  onRevealChange?: (isShown: boolean) => void
}

export function EditorField(props: EditorFieldProps) {
  const { formId, field, payload, codeFirst, isRotation, onChange, onRevealChange } = props
  const { key, label, placeholder, inputMode } = field
  const id = `${formId}-${key}`
  const type = textOf(payload.type)
  const value = textOf(payload[key])
  // Card means that there is no brand to show, so fields other than the number get no tag either.
  const brand = key === 'number' ? cardBrand(value) : 'Card'
  const warning = editorFieldWarning(type, key, value)
  // Must match the id of the Problem below, since the control refers to it as its description.
  // Without a warning the control refers to nothing.
  const warningId = warning ? `${formId}-hint-${key}` : undefined
  // An address is one line, whatever was copied with it.
  const Input = field.link ? TextInput : LinesInput

  // A username is marked as optional on a login only if that login starts with its code; a pin is
  // marked on a card.
  return (
    <Labelled
      id={id}
      label={label}
      tag={brand === 'Card' ? null : brand}
      isOptional={OPTIONAL.includes(key) && (type !== 'login' || codeFirst)}
    >
      {field.secret ? (
        <SecretInput
          id={id}
          field={field}
          value={value}
          onChange={onChange}
          onGenerate={field.generate && (() => onChange(generateFieldPassword()))}
          onRevealChange={onRevealChange}
          warningId={warningId}
        />
      ) : field.multiline ? (
        <TextBox id={id} rows={3} value={value} placeholder={placeholder} onType={onChange} />
      ) : (
        <Input
          id={id}
          isMono={field.mono || field.link}
          isProse={field.isProse}
          value={value}
          placeholder={placeholder}
          inputMode={inputMode}
          onType={onChange}
          aria-describedby={warningId}
          aria-invalid={warning ? true : undefined}
        />
      )}
      {type === 'login' && key === 'password' && (
        <>
          <PasswordStrength password={value} ownWords={[textOf(payload.username), textOf(payload.title)]} />
          {isRotation && <p role="status">Change this on the website too, then Save.</p>}
        </>
      )}
      {field.mayWarn && (
        <Problem id={`${formId}-hint-${key}`} role="status">
          {warning}
        </Problem>
      )}
    </Labelled>
  )
}
