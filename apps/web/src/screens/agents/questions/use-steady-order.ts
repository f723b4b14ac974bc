/** What keeps the owner from answering another question than the one they have read. */
import { useEffect, useState } from 'react'

interface Entry {
  id: string
}

/** Returns the list with what was there before in its former order, and everything new below. */
export function useSteadyOrder<Known extends Entry>(list: readonly Known[]): Known[] {
  const [order, setOrder] = useState<readonly string[]>([])
  const entries = new Map(list.map((entry) => [entry.id, entry]))
  const next = [...new Set([...order, ...entries.keys()])].filter((id) => entries.has(id))
  if (next.join() !== order.join()) setOrder(next)
  return next.map((id) => entries.get(id)!)
}

/** How long a thumb may still be on its way to what stood here before. */
const AIMING_MS = 500

/** Returns true for a moment after an entry has gone: what stood below it has then moved under the thumb. */
export function useJustMoved(list: readonly Entry[]): boolean {
  const [shown, setShown] = useState<readonly string[]>([])
  const [lastGone, setLastGone] = useState('')
  const ids = list.map(({ id }) => id)
  if (ids.join() !== shown.join()) {
    setShown(ids)
    const gone = shown.find((id) => !ids.includes(id))
    if (gone !== undefined) setLastGone(gone)
  }

  useEffect(() => {
    if (!lastGone) return
    const timer = setTimeout(() => setLastGone(''), AIMING_MS)
    return () => clearTimeout(timer)
  }, [lastGone])
  return lastGone !== ''
}
