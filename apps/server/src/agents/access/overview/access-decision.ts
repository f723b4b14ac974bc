import type { DecisionSource, UseDecision } from '../decision/use-decision.ts'

/** What a reader learns about a use. It is "unknown" where only the use itself can tell. */
export type AccessDecision =
  | UseDecision
  | {
      decision: 'unknown'
      reason: 'execution_context_required' | 'credential_context_required'
      source: DecisionSource
    }

export type Outcome = Pick<AccessDecision, 'decision' | 'reason'>

const BEST_FIRST: readonly AccessDecision['decision'][] = ['allow', 'ask', 'unknown']

/** Returns what holds where several grants decide: with one that allows a use, the agent needs no other. */
export function bestOf(decisions: readonly AccessDecision[]): AccessDecision | undefined {
  for (const kind of BEST_FIRST) {
    const best = decisions.find(({ decision }) => decision === kind)
    if (best) return best
  }
  return decisions[0]
}

/** Whether two decisions say the same, whichever rules they come from. No reason stands for two kinds of decision. */
export function isAlike(one: Outcome, other: Outcome): boolean {
  return one.reason === other.reason
}
