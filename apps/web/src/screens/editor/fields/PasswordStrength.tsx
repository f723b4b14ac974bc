import { passwordStrength } from '@orvane-tavra/web-core'
import { useStrengthChecker } from '../../../lib/use-strength-checker.ts'

interface PasswordStrengthProps {
  password: string
  /** Words that somebody who guesses would try first, such as the username. */
  ownWords: string[]
}

/** Keeps its room while there is no password yet or the estimator is still loading. */
export function PasswordStrength({ password, ownWords }: PasswordStrengthProps) {
  useStrengthChecker()
  const strength = password && passwordStrength(password, ownWords.filter(Boolean))
  return (
    <div className="meter">
      {strength && (
        <>
          <progress value={strength.score + 1} max={5} aria-label="Password strength" />
          <span>{strength.score}/4</span>
        </>
      )}
    </div>
  )
}
