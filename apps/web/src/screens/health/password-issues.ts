/** How the Health page words what is wrong with a password. */
import type { HealthIssue, LoginWithIssues } from '@orvane-tavra/web-core'

export const ISSUE_TEXTS: Record<HealthIssue, string> = {
  weak: 'Weak',
  short: 'Under 12 characters',
  reused: 'Reused',
  insecure_url: 'http:// site',
}

/** The issues that are counted on the page, in their order there. */
export const COUNT_LABELS: readonly (readonly [issue: HealthIssue, label: string])[] = [
  ['weak', 'Weak'],
  ['short', 'Under 12 characters'],
  ['reused', 'Reused'],
  ['insecure_url', 'http:// sites'],
]

/** One word for the worst of a login's issues. */
export function worstIssueTag({ issues }: Pick<LoginWithIssues, 'issues'>): string {
  if (issues.includes('reused')) return 'Reused'
  return issues.includes('weak') || issues.includes('short') ? 'Weak' : 'Check'
}
