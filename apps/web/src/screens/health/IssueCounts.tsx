/*
 * Shows how many logins have each kind of issue, in the order of COUNT_LABELS. While the strength
 * of the passwords isn't known, the weak count gives way to a sign.
 */
import type { HealthIssue, LoginWithIssues } from '@orvane-tavra/web-core'
import type { StrengthState } from '../../lib/use-password-health.ts'
import { COUNT_LABELS } from './password-issues.ts'

interface IssueCountsProps {
  logins: readonly LoginWithIssues[]
  strength: StrengthState
}

export function IssueCounts({ logins, strength }: IssueCountsProps) {
  // A login counts once under each of its issues: one that is short and reused adds 1 to both, so
  // the counts can exceed the number of logins.
  const count = (issue: HealthIssue) => logins.filter(({ issues }) => issues.includes(issue)).length
  return (
    <section className="group" aria-labelledby="security-counts">
      <h2 id="security-counts">Security</h2>
      <dl className="card issue-counts">
        {COUNT_LABELS.map(([issue, label]) => (
          <div key={issue}>
            <dt className="note">{label}</dt>
            <dd>{issue === 'weak' && strength !== 'known' ? <Unknown strength={strength} /> : count(issue)}</dd>
          </div>
        ))}
      </dl>
    </section>
  )
}

/**
 * Drawn only when the strength isn't 'known', so anything but 'pending' means that the check
 * failed.
 */
function Unknown({ strength }: { strength: StrengthState }) {
  const [sign, meaning] = strength === 'pending' ? ['…', 'Checking'] : ['–', 'Not checked']
  return (
    <span role="img" aria-label={meaning}>
      {sign}
    </span>
  )
}
