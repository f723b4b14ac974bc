import { useStrengthChecker } from '../../../lib/use-strength-checker.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { passwordRules, rulesMet } from './password-rules.ts'

export function PasswordRuleMeter({ password }: { password: string }) {
  // This meter doesn't use the estimator. It is loaded here so that it is ready when the vault opens.
  useStrengthChecker()
  const { score, word } = rulesMet(password)
  return (
    <>
      <div className="meter" aria-live="polite">
        {[1, 2, 3, 4].map((bar) => (
          <i key={bar} className={bar <= score ? 'lit' : undefined} />
        ))}
        <span>{word}</span>
      </div>
      <ul className="rules">
        {passwordRules.map(({ label, test }) => (
          <li key={label} className={test(password) ? 'met' : undefined}>
            <Icon name="tick" />
            {label}
          </li>
        ))}
      </ul>
    </>
  )
}
