import type { BreachedLogin } from '@orvane-tavra/web-core'
import { useEffect, useRef, useState } from 'react'
import { sentenceOf } from '../../lib/sentence-of.ts'

/** Looks the passwords up in a public list. Calls `onAsk` for each password, and stops when `signal` is aborted. */
export type OnFindBreaches = (options: { signal: AbortSignal; onAsk: () => void }) => Promise<BreachedLogin[]>

interface BreachCheck {
  running: boolean
  /** How many passwords the running check has asked about. */
  asked: number
  /** Null before the first check. */
  breaches: BreachedLogin[] | null
  error: string
}

/** Checks the passwords when asked to, and stops when the screen goes away. */
export function useBreachCheck(onFindBreaches: OnFindBreaches) {
  const [state, setState] = useState<BreachCheck>({ running: false, asked: 0, breaches: null, error: '' })
  const current = useRef<AbortController>(null)
  useEffect(() => () => current.current?.abort(), [])

  async function run() {
    const check = new AbortController()
    current.current = check
    setState((last) => ({ ...last, running: true, asked: 0, error: '' }))
    const onAsk = () => setState((last) => ({ ...last, asked: last.asked + 1 }))
    try {
      const breaches = await onFindBreaches({ signal: check.signal, onAsk })
      setState({ running: false, asked: 0, breaches, error: '' })
    } catch (error) {
      // The last result stays on screen: a failed check says nothing against it.
      setState((last) => ({ ...last, running: false, error: sentenceOf(error) }))
    }
  }

  return { ...state, run }
}
