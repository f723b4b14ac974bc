/*
 * Shows the Recovery Key in lines, with a button to copy it and a warning to keep it offline. It
 * holds no state of its own: `code` comes from the parent, and the main button only reports back.
 */
import { Icon } from '../../../ui/Icon.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { StepHeader } from '../pieces/StepHeader.tsx'
import { StepTitle } from '../pieces/StepTitle.tsx'
import { CopyKeyButton } from './CopyKeyButton.tsx'
import { linesOf } from './key-groups.ts'

interface SaveKeyStepProps {
  step?: number
  code: string
  /**
   * When absent, the Back button is still drawn but a press on it does nothing.
   */
  onBack?: () => void
  /**
   * Rests on the person's word. Nothing is checked here; ConfirmKeyStep asks for the proof.
   */
  onSaved: () => void
}

export function SaveKeyStep({ step, code, onBack, onSaved }: SaveKeyStepProps) {
  return (
    <AuthCard>
      <StepHeader onBack={onBack} step={step} />
      <header>
        <StepTitle>Save your recovery key</StepTitle>
        <p className="quiet">This key can restore your vault if you forget your password. Keep it somewhere safe.</p>
      </header>
      <div className="well recovery-key">
        <section aria-label="Recovery Key">
          {linesOf(code).map((line) => (
            <p key={line}>{line}</p>
          ))}
        </section>
        <CopyKeyButton code={code} />
      </div>
      <div className="banner banner-warn">
        <p>
          <b>Store this key offline</b>
          <br />
          Anyone with this key can access your vault.
        </p>
      </div>
      <button type="button" className="button button-main" onClick={onSaved}>
        I've saved it securely
        <Icon name="arrow" />
      </button>
    </AuthCard>
  )
}
