import { plainText } from '../../../lib/plain-text.ts'
import { Icon } from '../../../ui/Icon.tsx'

/** A longer purpose may not fit, since the buttons below it stay in sight. A press on it shows the rest. */
const SHORT = 80

interface ClaimProps {
  purpose: string
  runId?: string | null
}

/** What the agent says it is for. Nobody has checked it. */
export function Claim({ purpose, runId }: ClaimProps) {
  const text = plainText(purpose)
  const isLong = text.length > SHORT
  const claim = (
    <>
      <small>in the agent’s words {isLong && <Icon name="down" />}</small> <small>Purpose:</small>{' '}
      <span>
        <q dir="auto">{text}</q>
        {runId && (
          <>
            {' · '}
            <code>{runId}</code>
          </>
        )}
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
