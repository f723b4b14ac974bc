/*
 * Draws a card with the brand, a slogan and up to two buttons, and hands each press to its caller.
 * It keeps no state, so the parent decides which step comes next.
 */
import { Icon } from '../../../ui/Icon.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { BrandLockup } from '../pieces/BrandLockup.tsx'
import { StepTitle } from '../pieces/StepTitle.tsx'

/**
 * Without `onExisting` the second button is left out altogether, not disabled.
 */
export function WelcomeStep({ onCreate, onExisting }: { onCreate: () => void; onExisting?: () => void }) {
  return (
    <AuthCard narrow aria-label="Create your vault">
      <BrandLockup />
      <header className="centred">
        <StepTitle className="display">Your digital life.</StepTitle>
        <p className="display display-accent">In your hands.</p>
        <p className="quiet">Secure. Private. Open source.</p>
      </header>
      <div className="group">
        <button type="button" className="button button-main" onClick={onCreate}>
          Create your vault
          <Icon name="arrow" />
        </button>
        {onExisting && (
          <button type="button" className="button" onClick={onExisting}>
            I already have one
          </button>
        )}
      </div>
    </AuthCard>
  )
}
