/*
 * Shows the amount per use, the daily cap and the checkbox that switches the amount off. The typed
 * values live in the parent's form as text, and each edit goes up through change as one changed
 * field. The amount is in dollars but the cap is in cents, so 12.50 in the first equals 1250 in
 * the second.
 */
import { Field } from '../../../ui/Field.tsx'
import type { TermsFieldProps } from './TermsFields.tsx'

interface SpendFieldsProps extends TermsFieldProps {
  isAmountWrong?: boolean
  isCapWrong?: boolean
  describedBy?: string
}

/** What each use of an access counts toward the owner's daily limit. */
export function SpendFields({ form, change, isAmountWrong, isCapWrong, describedBy }: SpendFieldsProps) {
  // While this is set, the amount is neither required nor marked wrong, but its text stays in the
  // form and shows again after unticking.
  const { unmetered } = form
  return (
    <>
      <div className="field-row">
        <Field
          label="Spend amount per use (AUD)"
          inputMode="decimal"
          placeholder="e.g. 12.50"
          required={!unmetered}
          disabled={unmetered}
          aria-invalid={isAmountWrong && !unmetered}
          aria-describedby={describedBy}
          value={form.spendPerUse}
          onType={(spendPerUse) => change({ spendPerUse })}
        />
        <Field
          label="Daily spend cap (AUD cents, optional)"
          inputMode="numeric"
          placeholder="e.g. 2500"
          aria-invalid={isCapWrong}
          aria-describedby={describedBy}
          value={form.dailySpendLimit}
          onType={(dailySpendLimit) => change({ dailySpendLimit })}
        />
      </div>
      <label className="option">
        <input type="checkbox" checked={unmetered} onChange={(event) => change({ unmetered: event.target.checked })} />
        Unmetered
      </label>
    </>
  )
}
