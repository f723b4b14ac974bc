import {
  analysePasswordHealth,
  type DecryptedItem,
  type HealthReport,
  preparePasswordHealth,
} from '@orvane-tavra/web-core'
import { useEffect, useState } from 'react'
import { useStrengthChecker } from './use-strength-checker.ts'

/** Whether the report says which passwords are weak, doesn't yet, or can't. */
export type StrengthState = 'known' | 'pending' | 'failed'

/**
 * What is wrong with the passwords of the items. It is worked out a little at a time, so that ten thousand don't hold
 * up the page; the last report stands meanwhile, and before the first there is none.
 */
export function usePasswordHealth(items: DecryptedItem[]): { report: HealthReport | null; strength: StrengthState } {
  const { ready, failed } = useStrengthChecker()
  const [report, setReport] = useState<HealthReport | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: with the estimator there the same items say more
  useEffect(() => {
    const leaving = new AbortController()
    preparePasswordHealth(items, { signal: leaving.signal }).then(
      () => setReport(analysePasswordHealth(items)),
      () => {}, // the items have changed, or the screen went away
    )
    return () => leaving.abort()
  }, [items, ready])

  const isKnown = report?.strengthPending === false
  return { report, strength: isKnown ? 'known' : failed ? 'failed' : 'pending' }
}
