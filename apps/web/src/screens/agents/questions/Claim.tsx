import { plainText } from '../../../lib/plain-text.ts'
import { Icon } from '../../../ui/Icon.tsx'

/** A longer purpose may not fit, since the buttons below it stay in sight. A press on it shows the rest. */
const SHORT = 80

interface ClaimProps {
  purpose: string
  /** The owner has read or written the same words when they gave access. */
  isAgreed?: boolean
}

/** What the agent says it is for. Nobody has checked that. */
export function Claim({ purpose, isAgreed }: ClaimProps) {
  const text = plainText(purpose)
  const isLong = text.length > SHORT
  const claim = (
    <>
      <small>
        {isAgreed ? 'as you agreed' : 'in the agent’s words'} {isLong && <Icon name="down" />}
      </small>{' '}
      <small>Purpose:</small>{' '}
      <span>
        <q dir="auto">{text}</q>
      </span>
    </>
  )
  if (!isLong) return <p className="claim purpose">{claim}</p>
  return (
    <details className="claim">
      <summary className="purpose">{claim}</summary>
    </details>
  )
}
