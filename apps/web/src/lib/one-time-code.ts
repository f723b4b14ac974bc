import { generateTotp } from '@orvane-tavra/web-core'
import { createStore, type ReadableStore } from './store.ts'

export interface OneTimeCode {
  token: string
  /** How long a code holds, and how long this one still does, in seconds. */
  period: number
  left: number
}

/** Null without a secret. */
export type OneTimeCodeState = OneTimeCode | { invalid: true } | null

/** The current code of a secret. It is renewed every second for as long as somebody is subscribed. */
export function liveOneTimeCode(secret: string, label: string): ReadableStore<OneTimeCodeState> {
  const { get, set, subscribe } = createStore(currentCode(secret, label))
  return {
    get,
    subscribe(listener) {
      const unsubscribe = subscribe(listener)
      if (!secret) return unsubscribe
      const timer = setInterval(() => set(currentCode(secret, label)), 1000)
      return () => {
        clearInterval(timer)
        unsubscribe()
      }
    },
  }
}

function currentCode(secret: string, label: string): OneTimeCodeState {
  if (!secret) return null
  try {
    const timestamp = Date.now()
    const { token, period } = generateTotp(secret, { label, timestamp })
    return { token, period, left: period - (Math.floor(timestamp / 1000) % period) }
  } catch {
    return { invalid: true }
  }
}
