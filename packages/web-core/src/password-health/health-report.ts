/**
 * Which saved logins need attention, and why. Nothing leaves the device, and the report holds no password.
 *
 * Scoring thousands of passwords at once would freeze a page, so `preparePasswordHealth` can score them beforehand, a
 * few milliseconds at a time. Each score is kept for as long as its payload is in memory. It stays true, since an edit
 * makes a new payload, and a lock that drops the payloads drops the scores too.
 */

import type { ItemPayload } from '../item-types/index.ts'
import { nextTurn } from '../next-turn.ts'
import { passwordStrength, passwordStrengthReady } from '../password/index.ts'
import type { DecryptedItem } from '../vault/index.ts'
import { type SavedLogin, savedLogins } from './saved-logins.ts'

export const HealthIssue = Object.freeze({
  weak: 'weak',
  reused: 'reused',
  short: 'short',
  insecureUrl: 'insecure_url',
})
export type HealthIssue = (typeof HealthIssue)[keyof typeof HealthIssue]

export interface LoginWithIssues {
  itemId: string
  title: string
  issues: HealthIssue[]
  /** From 0, the weakest, to 4; null while the strength estimator isn't loaded. */
  strengthScore: number | null
}

/** Logins with more issues come first, and among those with equally many the weaker ones. */
export type HealthReport = LoginWithIssues[] & {
  /** True if the strength estimator wasn't loaded, so that no login counts as weak yet. */
  strengthPending: boolean
}

const HIGHEST_WEAK_SCORE = 2
const LEAST_LENGTH = 12
const TURN_MS = 8

const scores = new WeakMap<ItemPayload, number>()

export function analysePasswordHealth(items: readonly DecryptedItem[]): HealthReport {
  const logins = savedLogins(items)
  const uses = new Map<string, number>()
  for (const { password } of logins) uses.set(signOf(password), (uses.get(signOf(password)) ?? 0) + 1)

  const report: LoginWithIssues[] = []
  for (const login of logins) {
    const strengthScore = strengthScoreOf(login)
    const issues = issuesOf(login, strengthScore, uses.get(signOf(login.password))! > 1)
    if (issues.length > 0) report.push({ itemId: login.itemId, title: login.title, issues, strengthScore })
  }
  uses.clear()

  report.sort((a, b) => b.issues.length - a.issues.length || (a.strengthScore ?? 0) - (b.strengthScore ?? 0))
  return Object.assign(report, { strengthPending: !passwordStrengthReady() })
}

/**
 * Scores the passwords ahead of a report, so that the report takes no time. Does nothing until the estimator is loaded.
 * The caller aborts it when the vault is locked, so that it doesn't hold on to the items.
 */
export async function preparePasswordHealth(
  items: readonly DecryptedItem[],
  { signal }: { signal?: AbortSignal } = {},
): Promise<void> {
  if (!passwordStrengthReady()) return
  let turnEndsAt = performance.now() + TURN_MS
  for (const login of savedLogins(items)) {
    signal?.throwIfAborted()
    strengthScoreOf(login)
    if (performance.now() >= turnEndsAt) {
      await nextTurn()
      turnEndsAt = performance.now() + TURN_MS
    }
  }
}

/** The browser compares very long texts with each other until it finds one. Of these, both ends and the length are enough. */
function signOf(password: string): string {
  return password.length > 2000 ? password.length + password.slice(0, 1000) + password.slice(-1000) : password
}

function strengthScoreOf({ payload, password }: SavedLogin): number | null {
  const known = scores.get(payload)
  if (known !== undefined) return known
  const strength = passwordStrength(password)
  if (!strength) return null
  scores.set(payload, strength.score)
  return strength.score
}

function issuesOf({ payload, password }: SavedLogin, strengthScore: number | null, isReused: boolean): HealthIssue[] {
  const issues: HealthIssue[] = []
  if (strengthScore !== null && strengthScore <= HIGHEST_WEAK_SCORE) issues.push(HealthIssue.weak)
  if (password.length < LEAST_LENGTH) issues.push(HealthIssue.short)
  if (isReused) issues.push(HealthIssue.reused)
  if (typeof payload.url === 'string' && /^http:\/\//i.test(payload.url)) issues.push(HealthIssue.insecureUrl)
  return issues
}
