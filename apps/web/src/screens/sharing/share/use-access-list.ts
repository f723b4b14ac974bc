/*
 * Reads the list of access when the target changes and again on `reload`, and lets just the most
 * recently started read write the state.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import type { Access, ShareTarget } from '../../../lib/sharing-views.ts'

export type OnListAccess = (target: ShareTarget) => Promise<Access[]>

/** Who has access; null until that is known. When it can't be read again, the last answer stays. */
export function useAccessList(target: ShareTarget, onListAccess: OnListAccess) {
  const [people, setPeople] = useState<Access[] | null>(null)
  const [problem, setProblem] = useState('')
  const newest = useRef<Promise<Access[]>>(null)

  async function load(of: ShareTarget) {
    const reading = onListAccess(of)
    newest.current = reading
    const [found, failure] = await reading.then(
      (answer) => [answer, ''] as const,
      (error) => [null, sentenceOf(error)] as const,
    )
    // An older read may settle after a newer one, so its answer and its failure are both dropped.
    if (newest.current !== reading) return
    if (found) setPeople(found)
    setProblem(failure)
  }

  // Sees the current `onListAccess` without making it a dependency, so a new callback alone starts
  // no read.
  const loadFirst = useEffectEvent(load)
  useEffect(() => {
    void loadFirst(target)
  }, [target])

  return { people, problem, reload: () => load(target) }
}
