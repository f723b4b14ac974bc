/** What keeps the owner from answering another question than the one they have read. */
import { useEffect, useEffectEvent, useState } from 'react'
import { LOOK_MS } from '../../../ui/use-time-to-look.ts'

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

/**
 * Returns how many entries, from the first on, have stood at their places for long enough to see what a press would do. An
 * entry that has only just arrived or moved up may lie under a thumb that was on its way to something else.
 */
export function useSettledCount(list: readonly Entry[]): number {
  const [settled, setSettled] = useState<readonly string[]>([])
  const ids = list.map(({ id }) => id)
  const firstMoved = ids.findIndex((id, index) => id !== settled[index])
  const count = firstMoved === -1 ? ids.length : firstMoved
  // What comes back to its place later has to settle anew.
  if (count < settled.length) setSettled(settled.slice(0, count))

  const settle = useEffectEvent(() => setSettled(ids))
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new order has to settle
  useEffect(() => {
    const timer = setTimeout(settle, LOOK_MS)
    return () => clearTimeout(timer)
  }, [ids.join()])
  return count
}
