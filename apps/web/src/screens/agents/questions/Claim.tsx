import { plainText } from '../../../lib/plain-text.ts'

interface ClaimProps {
  purpose: string
  runId?: string | null
}

/** What the agent says it is for. Nobody has checked it. */
export function Claim({ purpose, runId }: ClaimProps) {
  return (
    <p className="claim purpose">
      <small>in the agent’s words</small> <small>Purpose:</small>{' '}
      <span>
        <q dir="auto">{plainText(purpose)}</q>
        {runId && (
          <>
            {' · '}
            <code>{runId}</code>
          </>
        )}
      </span>
    </p>
  )
}
