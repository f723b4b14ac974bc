/*
 * Draws the card for two-step sign-in from the state in `useTwoStep` and hands clicks back to its
 * actions. `setup`, `recoveryCodes` and `enabled` decide which body stands: `start` brings the
 * setup, `confirm` swaps it for the recovery codes, `forgetCodes` leads on to the form for turning
 * off, and `disable` returns to the first button. Both forms use the same `code`, which the hook
 * empties after each step that succeeds.
 */
import type { FormEvent, ReactNode } from 'react'
import { copyWithAutoClear } from '../../../lib/copy-with-auto-clear.ts'
import { Feedback } from '../../../ui/Feedback.tsx'
import { Field } from '../../../ui/Field.tsx'
import type { FeedbackLine } from '../../../ui/use-feedback.ts'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { RecoveryCodes } from './RecoveryCodes.tsx'
import { SetupQrCode } from './SetupQrCode.tsx'
import { type TwoStepActions, useTwoStep } from './use-two-step.ts'

export function TwoStepCard(actions: TwoStepActions) {
  const twoStep = useTwoStep(actions)
  const { enabled, setup, recoveryCodes, busy, feedback } = twoStep
  // True while a CodeForm is on screen. That form shows errors next to its field, so the Feedback
  // at the end of the card leaves them out, or a wrong code would be announced twice. Other
  // messages, and errors while no form stands, still go to the Feedback.
  const asksForCode = setup !== null || (enabled && !recoveryCodes)
  const keptFocus = useKeptFocus<HTMLElement>()
  /** For an authenticator app on this device, which can't scan the QR code on its own screen. */
  const copySetupKey = () => twoStep.run(() => copyWithAutoClear(setup!.secret), 'Setup key copied.')

  return (
    <section className="card" aria-label="Two-step sign-in" {...keptFocus}>
      <header>
        <div className="line">
          <h2>Two-step sign-in</h2>
          <span className={enabled ? 'tag tag-ok' : 'tag'}>{statusWord(enabled)}</span>
        </div>
        <p className="note">After your vault password, enter a code from an authenticator app.</p>
      </header>

      {setup && (
        <>
          <p>Scan this QR code in your authenticator app, then enter the current code to confirm.</p>
          <SetupQrCode key={setup.uri} uri={setup.uri} />
          <div className="field">
            <span className="label">Setup key</span>
            <div className="well line">
              <code>{setup.secret}</code>
              <button type="button" className="button" aria-label="Copy setup key" onClick={copySetupKey}>
                Copy
              </button>
            </div>
          </div>
          <CodeForm {...twoStep} onSubmit={twoStep.confirm} action="Confirm and enable">
            <button type="button" className="button" disabled={busy} onClick={twoStep.cancelSetup}>
              Cancel
            </button>
          </CodeForm>
        </>
      )}
      {recoveryCodes && <RecoveryCodes codes={recoveryCodes} run={twoStep.run} onDone={twoStep.forgetCodes} />}
      {!setup && !recoveryCodes && enabled && (
        <>
          <p>To turn it off, enter the current code.</p>
          <CodeForm {...twoStep} onSubmit={twoStep.disable} action="Turn off two-step sign-in" isDangerous />
        </>
      )}
      {!setup && !recoveryCodes && !enabled && (
        <div className="actions">
          <button type="button" className="button" disabled={busy} onClick={twoStep.start}>
            Set up two-step sign-in
          </button>
        </div>
      )}
      <Feedback feedback={asksForCode && feedback?.kind === 'error' ? null : feedback} />
    </section>
  )
}

/**
 * Null is told apart from false only here. The card's body treats both as not enabled, so the
 * setup button is already there while the tag says "Loading…".
 */
function statusWord(enabled: boolean | null): string {
  if (enabled === null) return 'Loading…'
  return enabled ? 'Enabled' : 'Off'
}

/**
 * `code`, `setCode`, `feedback` and `busy` carry the names that `useTwoStep` returns, because the
 * card spreads that result into the form. A new name in one place needs the same in the other.
 */
interface CodeFormProps {
  code: string
  setCode: (code: string) => void
  feedback: FeedbackLine | null
  busy: boolean
  action: string
  isDangerous?: boolean
  onSubmit: () => Promise<void>
  /** Other buttons beside the first one. */
  children?: ReactNode
}

function CodeForm(props: CodeFormProps) {
  const { code, setCode, feedback, busy, action, isDangerous = false, onSubmit, children } = props

  // Passes no code on, since `onSubmit` reads it from the hook's state. The format isn't checked
  // here either: the submit button is disabled until there are exactly six digits, and a disabled
  // submit button also stops Enter from sending the form.
  function submit(event: FormEvent) {
    event.preventDefault()
    void onSubmit()
  }

  return (
    <form className="form" onSubmit={submit}>
      <Field
        label="Current 6-digit code"
        inputMode="numeric"
        autoComplete="one-time-code"
        isMono
        value={code}
        onType={setCode}
      />
      <p className="error" role="alert">
        {feedback?.kind === 'error' && feedback.text}
      </p>
      <div className="actions">
        <button
          type="submit"
          className={isDangerous ? 'button button-danger' : 'button'}
          disabled={busy || !/^\d{6}$/.test(code)}
        >
          {action}
        </button>
        {children}
      </div>
    </form>
  )
}
