import type { FormEvent } from 'react'
import { Feedback } from '../../../ui/Feedback.tsx'
import { Field } from '../../../ui/Field.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { RecoveryCodes } from './RecoveryCodes.tsx'
import { SetupQrCode } from './SetupQrCode.tsx'
import { type TwoStepAccess, useTwoStep } from './use-two-step.ts'

export function TwoStepCard(access: TwoStepAccess) {
  const twoStep = useTwoStep(access)
  const { enabled, setup, recoveryCodes, busy } = twoStep
  const keptFocus = useKeptFocus<HTMLElement>()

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
            <code className="well">{setup.secret}</code>
          </div>
          <CodeForm {...twoStep} onSubmit={twoStep.confirm} action="Confirm and enable" />
        </>
      )}
      {recoveryCodes && <RecoveryCodes codes={recoveryCodes} run={twoStep.run} onDone={twoStep.forgetCodes} />}
      {!setup && !recoveryCodes && enabled && (
        <CodeForm {...twoStep} onSubmit={twoStep.disable} action="Turn off two-step sign-in" isDangerous />
      )}
      {!setup && !recoveryCodes && !enabled && (
        <div className="actions">
          <button type="button" className="button" disabled={busy} onClick={twoStep.start}>
            Set up two-step sign-in
          </button>
        </div>
      )}
      <Feedback feedback={twoStep.feedback} />
    </section>
  )
}

function statusWord(enabled: boolean | null): string {
  if (enabled === null) return 'Loading…'
  return enabled ? 'Enabled' : 'Off'
}

interface CodeFormProps {
  code: string
  setCode: (code: string) => void
  busy: boolean
  action: string
  isDangerous?: boolean
  onSubmit: () => Promise<void>
}

function CodeForm({ code, setCode, busy, action, isDangerous = false, onSubmit }: CodeFormProps) {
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
      <div className="actions">
        <button
          type="submit"
          className={isDangerous ? 'button button-danger' : 'button'}
          disabled={busy || !/^\d{6}$/.test(code)}
        >
          {action}
        </button>
      </div>
    </form>
  )
}
