import { useState } from 'react'
import { messageOf } from '../../../lib/agent-calls.ts'
import type { AgentActions } from './agent-data.ts'

interface ActionsOptions {
  /** Reads everything anew. */
  load: () => Promise<void>
  showToast: (text: string) => void
}

/** Runs what the owner changes in the console, and keeps the message of what failed until it is dismissed. */
export function useAgentActions({ load, showToast }: ActionsOptions) {
  const [busy, setBusy] = useState('')
  const [error, setError] = useState('')

  async function run<Result>(key: string, work: () => Promise<Result>, done: (result: Result) => string) {
    setBusy(key)
    setError('')
    showToast('')
    try {
      const result = await work()
      await load()
      showToast(done(result))
    } catch (failure) {
      setError(messageOf(failure))
    } finally {
      // Another change may have begun meanwhile, and its button stays disabled.
      setBusy((current) => (current === key ? '' : current))
    }
  }

  const actions: AgentActions = { busy, run }
  return { actions, error, setError }
}
