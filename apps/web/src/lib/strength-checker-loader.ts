/**
 * Fetches the password-strength estimator for one screen, and tries again when that fails.
 *
 * The estimator itself is loaded once for the whole page: screens that ask at the same time wait for the same load.
 */
import { loadPasswordStrength, passwordStrengthReady } from '@orvane-tavra/web-core'
import { createStore } from './store.ts'

const RETRY_DELAYS_MS = [2_000, 5_000, 15_000]

/** Whether all tries of an earlier screen have failed. The next screen says so at once, while it tries again. */
let hasFailed = false

export function strengthCheckerLoader(load = loadPasswordStrength) {
  const { get, set, subscribe } = createStore({ ready: passwordStrengthReady(), failed: hasFailed })

  /** Starts the load. Returns the function that stops it when the screen goes away. */
  function start() {
    let stopped = false
    let timer: ReturnType<typeof setTimeout> | undefined

    async function attempt(number: number) {
      try {
        await load()
        hasFailed = false
        if (!stopped) set({ ready: true, failed: false })
      } catch {
        if (stopped) return
        const delay = RETRY_DELAYS_MS[number]
        if (delay !== undefined) {
          timer = setTimeout(attempt, delay, number + 1)
          return
        }
        hasFailed = true
        set({ ready: false, failed: true })
      }
    }

    if (!get().ready) void attempt(0)
    return () => {
      stopped = true
      clearTimeout(timer)
    }
  }

  return { get, subscribe, start }
}
