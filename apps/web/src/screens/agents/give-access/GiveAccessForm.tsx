/*
 * Renders the form with which an owner gives an agent the use of one item or a whole vault. The
 * parts keep no form state themselves: they read `form` and `choice` from the `giveAccess` object
 * and pass partial updates to its `change`. The hook then works out `choice` afresh from the new
 * form, so errors, the selected option and the presence of the hosts field follow from what was
 * typed. Submitting ends in the hook's `submit`, which does nothing while something is missing or
 * a save is running.
 */
import { PERMISSION_DESCRIPTIONS, PERMISSION_LABELS } from '@orvane-tavra/tavra-ui'
import { memo, useId } from 'react'
import { Field } from '../../../ui/Field.tsx'
import { Labelled } from '../../../ui/Labelled.tsx'
import { SpendFields } from '../grants/SpendFields.tsx'
import { ExpiryField, PurposeField, UsesField } from '../grants/TermsFields.tsx'
import { AccessOutcome } from './AccessOutcome.tsx'
import { AgentField } from './AgentField.tsx'
import { ACTIVE_OPERATIONS, GRANT_EXPIRY_CHOICES, GRANT_OPERATION_CHOICES, type TargetOption } from './access-form.ts'
import type { GiveAccess } from './use-give-access.ts'

interface FormProps {
  giveAccess: GiveAccess
}

export function GiveAccessForm({ giveAccess }: FormProps) {
  // The hook focuses `heading` and scrolls to it, so the ref has to stay on the title. A heading
  // can't take focus by itself; its `tabIndex` of -1 lets scripts focus it without adding a tab
  // stop.
  const { heading, form, change, submit } = giveAccess
  const id = useId()
  return (
    <form
      className="card give"
      aria-labelledby={id}
      onSubmit={(event) => {
        // Without this the browser would send the form itself and load the page anew, losing what
        // was typed.
        event.preventDefault()
        void submit()
      }}
    >
      <h2 ref={heading} id={id} tabIndex={-1}>
        Give access
      </h2>
      <div className="form">
        <AgentField giveAccess={giveAccess} />
        <TargetFields giveAccess={giveAccess} />
        <Operations giveAccess={giveAccess} />
        <div className="field-row">
          <PurposeField form={form} change={change} placeholder="e.g. Sign in to the support dashboard" />
          <UsesField form={form} change={change} />
        </div>
        <Spending giveAccess={giveAccess} />
        {giveAccess.choice.hasHostsField && <HostsField giveAccess={giveAccess} />}
      </div>
      <AccessOutcome giveAccess={giveAccess} />
    </form>
  )
}

/**
 * The select shows the option that was found, not `form.target` itself. A target that isn't among
 * the options, such as a shared item of a type that agents aren't offered, therefore falls back to
 * the empty placeholder. Once an option matches, the placeholder is gone and can't be chosen
 * again.
 */
function TargetFields({ giveAccess: { form, change, options, choice } }: FormProps) {
  const id = useId()
  return (
    <div className="field-row">
      <Labelled id={id} label="Target item">
        <select
          id={id}
          className="input"
          value={choice.option?.value ?? ''}
          onChange={(event) => change({ target: event.target.value })}
        >
          {!choice.option && <option value="">Choose an item…</option>}
          <TargetOptions options={options} />
        </select>
      </Labelled>
      <ExpiryField form={form} change={change} choices={GRANT_EXPIRY_CHOICES} />
    </div>
  )
}

/** Thousands of items aren't gone through again for each letter that is typed elsewhere. */
const TargetOptions = memo(function TargetOptions({ options }: { options: readonly TargetOption[] }) {
  // The memo holds as long as `options` stays the same array, which the hook's `useMemo` provides.
  // An array built on each render would undo it.
  return options.map(({ value, label }) => (
    <option key={value} value={value}>
      {label}
    </option>
  ))
})

/**
 * Of the four choices, those in `ACTIVE_OPERATIONS` get a button, which at present is `USE` alone.
 */
function Operations({ giveAccess: { form, change } }: FormProps) {
  const { operations } = form
  const id = useId()
  return (
    <fieldset className="field" aria-labelledby={id}>
      <span className="label" id={id}>
        What can it do?
      </span>
      {GRANT_OPERATION_CHOICES.filter(({ operation }) => ACTIVE_OPERATIONS.includes(operation)).map(
        ({ operation, key }) => {
          const isChosen = operations.includes(operation)
          // A click toggles by passing on a new array: from `['USE']` it leads to `[]`, which
          // `whatIsMissing` answers with “Choose what it can do.”, and the next click leads back
          // to `['USE']`.
          const others = operations.filter((chosen) => chosen !== operation)
          // A button in a form submits by default, hence the explicit type. The `aria-label`
          // replaces the visible text as the name, so the description is tied on separately by its
          // id.
          return (
            <button
              key={key}
              type="button"
              className="chip"
              aria-pressed={isChosen}
              aria-label={`Allow ${key}`}
              aria-describedby={id + key}
              onClick={() => change({ operations: isChosen ? others : [...operations, operation] })}
            >
              {isChosen && '✓ '}
              {PERMISSION_LABELS[key]} <small id={id + key}>{PERMISSION_DESCRIPTIONS[key]}</small>
            </button>
          )
        },
      )}
    </fieldset>
  )
}

function Spending({ giveAccess: { form, change, choice } }: FormProps) {
  // `spendError` is an empty text when nothing is wrong, so it decides both the marking of the
  // amount and whether the alert appears.
  const { spendError, isCapWrong } = choice
  const id = useId()
  return (
    <div className="group">
      <SpendFields
        form={form}
        change={change}
        isAmountWrong={spendError !== ''}
        isCapWrong={isCapWrong}
        describedBy={id}
      />
      <p className="note" id={id}>
        Each use counts this amount toward your shared daily spend limit. Enter a positive amount or tick Unmetered.
        This amount is fixed for the grant; it does not measure charges made by the website.
      </p>
      {spendError && (
        <p className="error" role="alert">
          {spendError}
        </p>
      )}
    </div>
  )
}

/**
 * Shown for a vault or an item that isn't a login. Text typed here stays in the form when a login
 * is chosen afterwards, but `readAccessForm` then ignores it, so a hidden entry can't hold up the
 * grant.
 */
function HostsField({ giveAccess: { form, change, choice } }: FormProps) {
  const { hostsError } = choice
  const id = useId()
  return (
    <Field
      label="Only send to"
      placeholder="e.g. api.example.com, *.example.net"
      aria-invalid={hostsError !== ''}
      aria-describedby={id}
      value={form.hostsText}
      onType={(hostsText) => change({ hostsText })}
    >
      <p className="note" id={id}>
        Optional. Tavra refuses to send this secret to any other host. A “*.” entry covers the subdomains of the name
        after it, but not that name itself. Leave it blank to allow any host. Logins always go only to their saved
        website, so a list here blocks them.
      </p>
      {hostsError && (
        <p className="error" role="alert">
          <span>{hostsError}</span>
        </p>
      )}
    </Field>
  )
}
