import { type BreachedLogin, checkBreachedPasswords, type DecryptedItem } from '@orvane-tavra/web-core'
import type { App } from '../app.ts'
import { stepsOf } from '../steps.ts'

const UNREACHABLE = "Have I Been Pwned can't be reached. Check your connection and try again."

interface CheckOptions {
  /** Ends the check when the person leaves. */
  signal: AbortSignal
  /** Called before every request. */
  onAsk: () => void
}

/** Looks the passwords up in the public list of breached ones. */
export async function findBreaches(
  app: App,
  items: readonly DecryptedItem[],
  { signal, onAsk }: CheckOptions,
): Promise<BreachedLogin[]> {
  const step = stepsOf(app)
  async function fetchImpl(url: string, init: RequestInit) {
    // Hashing the passwords and reading an answer take a while. After a lock meanwhile, nothing more is asked.
    await step(Promise.resolve())
    onAsk()
    return step(
      fetch(url, { ...init, signal }).catch((cause) => {
        throw new Error(UNREACHABLE, { cause })
      }),
    )
  }
  return step(checkBreachedPasswords(items, { fetchImpl }))
}
