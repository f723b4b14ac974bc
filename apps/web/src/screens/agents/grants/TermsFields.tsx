/** The fields that every form for a grant has, and what they come to. */
import { type AccessRule, describeAccess } from '@orvane-tavra/web-core/agent-console'
import { useId } from 'react'
import { Field } from '../../../ui/Field.tsx'
import { Labelled } from '../../../ui/Labelled.tsx'
import { type ExpiryChoice, expiryLabel, MAX_USES, type TermsForm } from './grant-terms.ts'

/**
 * The form is owned by the parent. A field passes only what it changes, so the parent has to merge
 * the changes into the form and not replace it.
 */
export interface TermsFieldProps {
  form: TermsForm
  change: (changes: Partial<TermsForm>) => void
}

/** The server refuses every use for a longer purpose. */
const MAX_PURPOSE_LENGTH = 200

export function PurposeField({ form, change, placeholder }: TermsFieldProps & { placeholder?: string }) {
  return (
    <Field
      label="Purpose"
      placeholder={placeholder}
      isProse
      required
      maxLength={MAX_PURPOSE_LENGTH}
      value={form.purpose}
      onType={(purpose) => change({ purpose })}
    />
  )
}

/**
 * The number stays text in the form, so the owner can empty the field while typing. The bounds
 * here are only the input's own; the text becomes a number in termsOf.
 */
export function UsesField({ form, change }: TermsFieldProps) {
  return (
    <Field
      label="Maximum uses"
      type="number"
      min={1}
      max={MAX_USES}
      value={form.maxUses}
      onType={(maxUses) => change({ maxUses })}
    />
  )
}

/**
 * The choices are hours as text and appear in the order given. The form's expiry should be among
 * them, or the select has no option to match its value.
 */
export function ExpiryField({ form, change, choices }: TermsFieldProps & { choices: readonly ExpiryChoice[] }) {
  const id = useId()
  return (
    <Labelled id={id} label="Grant expiry">
      <select
        id={id}
        className="input"
        value={form.expires}
        onChange={(event) => change({ expires: event.target.value })}
      >
        {choices.map((hours) => (
          <option key={hours} value={hours}>
            {expiryLabel(hours)}
          </option>
        ))}
      </select>
    </Labelled>
  )
}

/**
 * These two are left out because the preview works them out from the form, so they can't disagree
 * with what is typed.
 */
interface TermsPreviewProps extends Omit<AccessRule, 'expiresLabel' | 'maxUses'> {
  form: TermsForm
}

/** Says in everyday words what the agent could do. */
export function TermsPreview({ form, ...rule }: TermsPreviewProps) {
  // An expiry of "24" is described as "24 hours". An emptied uses field counts as 0 here, since
  // Number('') is 0.
  const { can, cannot } = describeAccess({
    ...rule,
    expiresLabel: expiryLabel(form.expires),
    maxUses: Number(form.maxUses),
  })
  return (
    <div className="well">
      <p className="eyebrow">PREVIEW</p>
      <p>{can}</p>
      {cannot && <p className="quiet">{cannot}</p>}
    </div>
  )
}
