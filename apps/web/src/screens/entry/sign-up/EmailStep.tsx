/*
 * Asks for the address of a new account and starts the sending of the code. It keeps no text of
 * its own: each change goes up to the caller and comes back as `email`. A vault on this computer
 * gets other words but the same form and the same steps.
 */
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { Field } from '../../../ui/Field.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { StepHeader } from '../pieces/StepHeader.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'

const ON_THIS_COMPUTER = {
  intro: "This local vault uses your email as an account name. You'll get a sign-up code on this device.",
  next: 'Continue',
}
const ELSEWHERE = {
  intro:
    "We'll email you a 6-digit code to confirm the address. Your email is the only personal detail Orvane Tavra keeps.",
  next: 'Send code',
}

interface EmailStepProps {
  /** The vault is on this computer alone. */
  isLocal: boolean
  /**
   * Held by SignUpScreen, so it is still there when the person comes back from the next step.
   */
  email: string
  onType: (email: string) => void
  /**
   * Takes no address, because the caller already holds it. Moving on to the next step is the
   * caller's task too.
   */
  onSend: () => Promise<unknown>
  onBack: () => void
  error?: string
}

export function EmailStep({ isLocal, email, onType, onSend, onBack, error }: EmailStepProps) {
  const { busy, run } = useAction(onSend)
  const { intro, next } = isLocal ? ON_THIS_COMPUTER : ELSEWHERE

  return (
    <AuthCard>
      <StepHeader onBack={onBack} step={1} />
      <header>
        <h1>Create your account</h1>
        <p className="quiet">{intro}</p>
      </header>
      <form className="form" onSubmit={run} noValidate>
        <Field
          label="Email"
          type="email"
          name="email"
          autoComplete="email"
          ref={focusOnArrival}
          value={email}
          onType={onType}
        />
        <FormMessages texts={[error]} />
        <SubmitButton label={next} busy={busy} disabled={!email} arrow />
      </form>
    </AuthCard>
  )
}
