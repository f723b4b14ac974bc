import type { OrvaneTavraApi } from '@orvane-tavra/web-core'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { type Access, listAccess, type ShareTarget } from './access.ts'

/** Who has access; null until that is known. */
export function useAccessList(api: OrvaneTavraApi, target: ShareTarget) {
  const [list, setList] = useState<{ people: Access[] | null; problem: string }>({ people: null, problem: '' })
  const newest = useRef<Promise<Access[]>>(null)

  async function load(of: ShareTarget) {
    const reading = listAccess(api, of)
    newest.current = reading
    const read = await reading.then(
      (people) => ({ people, problem: '' }),
      (error) => ({ people: null, problem: sentenceOf(error) }),
    )
    if (newest.current === reading) setList(read)
  }

  const loadFirst = useEffectEvent(load)
  useEffect(() => {
    void loadFirst(target)
  }, [target])

  return { ...list, reload: () => load(target) }
}
