import { AuthCard } from '../pieces/AuthCard.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { StepHeader } from '../pieces/StepHeader.tsx'
import { StepTitle } from '../pieces/StepTitle.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'

const TIPS = [
  ['Add a login', 'Save your first password with + New item.'],
  ['Use Tavra in your browser', 'Unlock the Orvane Tavra extension with this same password.'],
  ['Connect Claude or ChatGPT', 'Open Agent access and choose Claude or ChatGPT.'],
]

interface VaultReadyStepProps {
  step?: number
  onDone: () => Promise<unknown>
  error?: string
}

export function VaultReadyStep({ step, onDone, error }: VaultReadyStepProps) {
  const { busy, run } = useAction(onDone)
  return (
    <AuthCard>
      <StepHeader step={step} />
      <header className="centred">
        <StepTitle>Your vault is ready</StepTitle>
        <p className="quiet">Everything you add is encrypted on this device before it syncs. Only you can open it.</p>
      </header>
      <ol className="tips">
        {TIPS.map(([title, line]) => (
          <li key={title}>
            <b>{title}</b>
            <p className="quiet">{line}</p>
          </li>
        ))}
      </ol>
      <form className="form" onSubmit={run}>
        <FormMessages texts={[error]} />
        <SubmitButton label="Open your vault" busyLabel="Opening encrypted vault…" busy={busy} arrow />
      </form>
    </AuthCard>
  )
}
