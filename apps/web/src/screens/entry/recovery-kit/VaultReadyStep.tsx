import { Icon } from '../../../ui/Icon.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { StepHeader } from '../pieces/StepHeader.tsx'
import { StepTitle } from '../pieces/StepTitle.tsx'

const TIPS = [
  ['Add a login', 'Save your first password with + New item.'],
  ['Use Tavra in your browser', 'Unlock the Orvane Tavra extension with this same password.'],
  ['Connect Claude or ChatGPT', 'Open Agent access and choose Claude or ChatGPT.'],
]

export function VaultReadyStep({ step, onDone }: { step?: number; onDone: () => void }) {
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
      <button type="button" className="button button-main" onClick={onDone}>
        Open your vault
        <Icon name="arrow" />
      </button>
    </AuthCard>
  )
}
