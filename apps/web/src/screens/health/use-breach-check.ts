import { type BreachedLogin, checkBreachedPasswords, type DecryptedItem } from '@orvane-tavra/web-core'
import { useEffect, useRef, useState } from 'react'
import { sentenceOf } from '../../lib/sentence-of.ts'

const UNREACHABLE = "Have I Been Pwned can't be reached. Check your connection and try again."

interface BreachCheck {
  running: boolean
  /** How many passwords the running check has asked about. */
  asked: number
  /** Null before the first check. */
  breaches: BreachedLogin[] | null
  error: string
}

/** Looks the passwords up in the public list when asked to, and stops when the screen goes away. */
export function useBreachCheck(items: readonly DecryptedItem[], findBreaches = checkBreachedPasswords) {
  const [state, setState] = useState<BreachCheck>({ running: false, asked: 0, breaches: null, error: '' })
  const current = useRef<AbortController>(null)
  useEffect(() => () => current.current?.abort(), [])

  async function run() {
    const leaving = new AbortController()
    const { signal } = leaving
    current.current = leaving
    setState((last) => ({ ...last, running: true, asked: 0, error: '' }))
    const fetchImpl = (url: string, init: RequestInit) => {
      setState((last) => ({ ...last, asked: last.asked + 1 }))
      return fetch(url, { ...init, signal }).catch((cause) => {
        throw new Error(UNREACHABLE, { cause })
      })
    }
    try {
      const breaches = await findBreaches(items, { fetchImpl })
      setState({ running: false, asked: 0, breaches, error: '' })
    } catch (error) {
      // The last result stays on screen: a failed check says nothing against it.
      setState((last) => ({ ...last, running: false, error: sentenceOf(error) }))
    }
  }

  return { ...state, run }
}
