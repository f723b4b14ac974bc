import { Orb } from '@orvane-tavra/tavra-ui'
import { focusOnArrival } from '../../lib/focus-on-arrival.ts'
import { AuthCard } from './pieces/AuthCard.tsx'

interface StatusScreenProps {
  title: string
  subtitle: string
  /** What the person can do about it. The first action is the likeliest to help. */
  actions?: readonly { label: string; run: () => void }[]
}

/** Says what the whole page is waiting for, or what keeps it from starting. */
export function StatusScreen({ title, subtitle, actions = [] }: StatusScreenProps) {
  return (
    <AuthCard narrow>
      <div className="lockup">
        <Orb size={44} label="" float={actions.length === 0} />
      </div>
      <header className="centred">
        <h1>{title}</h1>
        <p className="quiet" role="status">
          {subtitle}
        </p>
      </header>
      {actions.length > 0 && (
        <div className="group">
          {actions.map(({ label, run }, index) => (
            <button
              key={label}
              type="button"
              className={index ? 'button' : 'button button-main'}
              ref={index ? undefined : focusOnArrival}
              onClick={run}
            >
              {label}
            </button>
          ))}
        </div>
      )}
    </AuthCard>
  )
}
