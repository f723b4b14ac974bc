import type { OrvaneTavraApi } from '@orvane-tavra/web-core'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { type Access, listAccess, type ShareTarget } from './access.ts'

/** Who has access; null until that is known. When it can't be read again, the last answer stays. */
export function useAccessList(api: OrvaneTavraApi, target: ShareTarget) {
  const [people, setPeople] = useState<Access[] | null>(null)
  const [problem, setProblem] = useState('')
  const newest = useRef<Promise<Access[]>>(null)

  async function load(of: ShareTarget) {
    const reading = listAccess(api, of)
    newest.current = reading
    const [found, failure] = await reading.then(
      (answer) => [answer, ''] as const,
      (error) => [null, sentenceOf(error)] as const,
    )
    if (newest.current !== reading) return
    if (found) setPeople(found)
    setProblem(failure)
  }

  const loadFirst = useEffectEvent(load)
  useEffect(() => {
    void loadFirst(target)
  }, [target])

  return { people, problem, reload: () => load(target) }
}
