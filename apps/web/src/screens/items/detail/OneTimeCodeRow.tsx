/*
 * Shows the current one-time code of a secret with a countdown and a copy button. `useOneTimeCode`
 * gives nothing, an invalid result or a token with its timing, and the row draws nothing, an error
 * text or the code to match.
 */
import type { OneTimeCode } from '../../../lib/one-time-code.ts'
import { useOneTimeCode } from '../../../lib/use-one-time-code.ts'
import { CopyButton } from './CopyButton.tsx'

const LABEL = 'One-time code'
const LOW_SECONDS = 5

interface OneTimeCodeRowProps {
  secret: string
  title: string
  /**
   * Gets the token without the space that is shown between its two halves.
   */
  onCopy: (value: string, label: string) => void
}

/** The current code, and how long it is still valid. */
export function OneTimeCodeRow({ secret, title, onCopy }: OneTimeCodeRowProps) {
  const code = useOneTimeCode(secret, title)
  if (!code) return null
  return (
    <div className="fact">
      <dt>{LABEL}</dt>
      {'invalid' in code ? (
        <dd>Invalid TOTP secret</dd>
      ) : (
        <dd>
          <span className="fact-value one-time-code">
            {code.token.slice(0, 3)} {code.token.slice(3)}
          </span>
          <Countdown {...code} />
          <CopyButton what={LABEL.toLowerCase()} onCopy={() => onCopy(code.token, LABEL)} />
        </dd>
      )}
    </div>
  )
}

/**
 * `pathLength` makes the ring `period` units long, so the dash covers the share that is left: 12
 * of 30 seconds draw 40% of it. At exactly 5 seconds the low look already applies.
 */
function Countdown({ left, period }: OneTimeCode) {
  const look = left <= LOW_SECONDS ? 'countdown countdown-low' : 'countdown'
  return (
    <span className={look} role="timer" aria-label={`${left} seconds left`}>
      <svg viewBox="0 0 36 36" aria-hidden="true">
        <path d="M18 2h16v32H2V2z" />
        <path d="M18 2h16v32H2V2z" pathLength={period} strokeDasharray={`${left} ${period}`} />
      </svg>
      {left}s
    </span>
  )
}
