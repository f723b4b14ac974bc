import {
  analysePasswordHealth,
  type DecryptedItem,
  type HealthReport,
  preparePasswordHealth,
} from '@orvane-tavra/web-core'
import { useEffect, useState } from 'react'
import { useStrengthChecker } from './use-strength-checker.ts'

/** Whether the report says which passwords are weak, will say so later, or can't because the estimator didn't load. */
export type StrengthState = 'known' | 'pending' | 'failed'

/**
 * Reports what is wrong with the passwords of the items. The report is worked out a little at a time, so that ten
 * thousand items don't block the page. Until it is done the last report stands, or null.
 */
export function usePasswordHealth(items: DecryptedItem[]): { report: HealthReport | null; strength: StrengthState } {
  const { ready, failed } = useStrengthChecker()
  const [report, setReport] = useState<HealthReport | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: with the estimator loaded, the report says more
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
