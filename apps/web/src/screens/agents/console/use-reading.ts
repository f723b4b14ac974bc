import { useRef, useState } from 'react'

/** What the console reads from the server again and again. What was read before stays when it can't be read anew. */
export function useReading<Value>(read: () => Promise<Value>) {
  const [last, setLast] = useState<{ value: Value | null; hasFailed: boolean }>({ value: null, hasFailed: false })
  const newest = useRef(0)

  /** Never throws. When several are under way, only the newest changes anything. Returns whether something was read. */
  async function readAgain(): Promise<boolean> {
    const own = ++newest.current
    const answer = await read().then(
      (value) => ({ value, hasFailed: false }),
      () => null,
    )
    if (own !== newest.current) return false
    setLast((before) => answer ?? { ...before, hasFailed: true })
    return answer !== null
  }

  return { ...last, readAgain, forgetFailure: () => setLast((before) => ({ ...before, hasFailed: false })) }
}
