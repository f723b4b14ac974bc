import { Icon } from '../../../ui/Icon.tsx'

/** The Back button is drawn even when it does nothing, so that everything below keeps its place from step to step. */
export function StepHeader({ onBack, step }: { onBack?: () => void; step?: number }) {
  return (
    <header className="door-head">
      <button type="button" className="button button-quiet button-icon" aria-label="Back" onClick={onBack}>
        <Icon name="back" />
      </button>
      <p className="note">{step && `Step ${step} of 4`}</p>
    </header>
  )
}
