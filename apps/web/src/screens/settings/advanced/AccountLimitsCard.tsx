/*
 * Shows the two account-wide limits in a form whose state, checks and requests live in
 * `useAccountLimits`. The hook's `state` steers the card: the fields can be edited only when it is
 * `ready`, `loading` puts its own line in place of the feedback, and `missing` swaps the save
 * button for one that reads again. The two buttons have different keys, so React replaces one with
 * the other instead of turning a plain button into a submit button under the focus.
 */
import { type FormEvent, useId } from 'react'
import { Feedback } from '../../../ui/Feedback.tsx'
import { Field } from '../../../ui/Field.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { type AccountLimitsActions, useAccountLimits } from './use-account-limits.ts'

/** What all agents together may spend a day, and how often each may use something. */
export function AccountLimitsCard(actions: AccountLimitsActions) {
  const { state, dollars, uses, feedback, typeDollars, typeUses, readAgain, save } = useAccountLimits(actions)
  const headingId = useId()
  const keptFocus = useKeptFocus<HTMLElement>()

  // Clicking the button and pressing Enter both come here. The form is `noValidate`, so `min`,
  // `max` and `step` don't hold a submit back: an amount such as 5.555 reaches `save`, which has
  // to refuse it with a message.
  function submit(event: FormEvent) {
    event.preventDefault()
    void save()
  }

  return (
    <section className="card" aria-labelledby={headingId} {...keptFocus}>
      <header>
        <h2 id={headingId}>Account-wide agent limits</h2>
        <p className="note">
          Across every agent and grant. Daily spend counts the AUD amount set on each grant use and resets at midnight
          Perth time.
        </p>
      </header>
      <form className="form" noValidate onSubmit={submit}>
        <Field
          label="Daily spend limit (A$)"
          type="number"
          inputMode="decimal"
          min={0}
          max={10_000_000}
          step={0.01}
          required
          disabled={state !== 'ready'}
          value={dollars}
          onType={typeDollars}
        />
        <Field
          label="Uses per agent per minute"
          type="number"
          inputMode="numeric"
          min={1}
          max={10_000}
          step={1}
          required
          disabled={state !== 'ready'}
          value={uses}
          onType={typeUses}
        />
        <p className="note">
          A spike pauses that agent until you approve a new request. Uses are counted over the last 60 seconds.
        </p>
        <Feedback feedback={state === 'loading' ? { kind: 'ok', text: 'Loading agent limits…' } : feedback} />
        <div className="actions">
          {state === 'missing' ? (
            <button key="read" type="button" className="button" onClick={readAgain}>
              Try again
            </button>
          ) : (
            <button key="save" type="submit" className="button" disabled={state !== 'ready'}>
              {state === 'saving' ? 'Saving…' : 'Save agent limits'}
            </button>
          )}
        </div>
      </form>
    </section>
  )
}
