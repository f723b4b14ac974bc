/**
 * "Stop all agents": the question, the stop, and the secrets that should be replaced after it.
 *
 * The server stops agents only for somebody who has just signed in. When it refuses, the owner is signed out. The stop is
 * then repeated as soon as the console opens after the next sign-in.
 */
import { type DecryptedItem, flaggedItems, type TouchedItem, touchedItems } from '@orvane-tavra/web-core'
import { type FlagForRotation, flagAll, stopAllAgents } from '@orvane-tavra/web-core/agent-console'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { type AgentCalls, messageOf } from '../../../lib/agent-calls.ts'
import { inTime, SOON_MS } from '../../../lib/in-time.ts'
import { takePendingStopAll } from '../../../lib/pending-stop-all.ts'
import type { AgentData } from '../console/agent-data.ts'
import { readBegunUses } from './begun-uses.ts'

interface StopAllOptions {
  calls: AgentCalls
  data: Pick<AgentData, 'grants' | 'approvals'>
  /** Whether `data` has been read. */
  isLoaded: boolean
  items: readonly DecryptedItem[]
  /** Returns the items as the server has them now. */
  onRefreshItems: () => Promise<readonly DecryptedItem[]>
  onFlagForRotation: FlagForRotation
  /** Reads everything anew. */
  load: () => Promise<void>
  showToast: (text: string) => void
  setError: (text: string) => void
}

/** The open question whether to stop every agent. */
export interface StopQuestion {
  secrets: SecretsToRotate
  /** Whether they are still looked up. */
  isChecking: boolean
  isStopping: boolean
  error: string
}

/** The secrets that should be replaced after a stop. */
export interface SecretsToRotate {
  /** The items whose present secret an agent had, without those that are flagged. */
  touched: readonly TouchedItem[]
  /** Those that an earlier stop has flagged. */
  flagged: readonly TouchedItem[]
  /** False when not all of the log was read, or the vault couldn't be. There may be other secrets then. */
  isComplete: boolean
}

export function useStopAll(options: StopAllOptions) {
  const { calls, data, isLoaded, items, onRefreshItems, onFlagForRotation, load, showToast, setError } = options
  const [question, setQuestion] = useState<StopQuestion | null>(null)
  const newest = useRef(0)
  const [toRotate, setToRotate] = useState<SecretsToRotate | null>(null)

  async function findSecrets(among: readonly DecryptedItem[]): Promise<SecretsToRotate> {
    const { events, isComplete } = await readBegunUses(calls)
    return { touched: touchedItems(events, among), flagged: flaggedItems(among), isComplete }
  }

  /** Opens the question and looks the secrets up. Returns null if the owner has closed that question meanwhile. */
  async function ask(): Promise<SecretsToRotate | null> {
    const own = ++newest.current
    const unchecked = { touched: [], flagged: flaggedItems(items), isComplete: false }
    setQuestion({ secrets: unchecked, isChecking: true, isStopping: false, error: '' })
    setToRotate(null)
    setError('')
    showToast('')
    const secrets = await inTime(findSecrets(items), SOON_MS).catch(() => unchecked)
    if (own !== newest.current) return null
    const error = secrets.isComplete ? '' : 'We couldn’t check all of your secrets.'
    setQuestion({ secrets, isChecking: false, isStopping: false, error })
    return secrets
  }

  /** `known` are the secrets that the question has named. */
  async function stop(known: SecretsToRotate) {
    setQuestion({ secrets: known, isChecking: false, isStopping: true, error: '' })
    let leftOver: number
    try {
      const { serverStopped, failures } = await stopAllAgents(calls, data)
      // A server that can't stop everything at once was told only of what the page had read.
      if (!serverStopped && !isLoaded) throw new Error('they couldn’t be read')
      leftOver = failures.length
    } catch (failure) {
      setQuestion({ secrets: known, isChecking: false, isStopping: false, error: notStoppedMessage(failure) })
      return
    }
    setQuestion(null)
    setError(leftOverMessage(leftOver))
    const start = leftOver === 0 ? 'All agents stopped. ' : ''
    showToast(`${start}Checking which secrets they have touched…`)
    void load()

    // Another device may have saved a secret since this page last read the vault.
    const refreshed = inTime(onRefreshItems())
    const secrets = await refreshed.then(findSecrets).catch(() => ({ ...known, isComplete: false }))
    // Those that get no flag are listed too: the owner has to open them.
    setToRotate(secrets)
    const { skipped } = await flagAll(secrets.touched, (touched) => inTime(onFlagForRotation(touched)))
    showToast(stoppedMessage(start, secrets, skipped.length))
  }

  const repeatPending = useEffectEvent(async () => {
    if (!takePendingStopAll(calls.userId)) return
    const asked = await ask()
    if (asked) await stop(asked)
  })
  useEffect(() => void repeatPending(), [])

  return {
    question,
    /** What is to be replaced after a stop. Null before it. */
    toRotate,
    ask: () => void ask(),
    cancel() {
      newest.current++
      setQuestion(null)
    },
    confirm: () => void (question && stop(question.secrets)),
  }
}

export function notStoppedMessage(failure: unknown): string {
  // Some reasons end by asking to try again themselves.
  const reason = messageOf(failure, 'something went wrong').replace(/(?: (?:and|before you) try again)?\.$/, '')
  return `Agents weren't stopped: ${reason}. Try again.`
}

/** `start` says that all agents are stopped, where they are. `failed` is how many secrets couldn't be flagged. */
export function stoppedMessage(
  start: string,
  { touched, flagged, isComplete }: SecretsToRotate,
  failed: number,
): string {
  const count = touched.length + flagged.length
  if (failed > 0) return `Flagged ${count - failed} of ${count}; ${failed} couldn't be flagged (open them to check)`
  if (count > 0) return `${start}${count} ${count === 1 ? 'secret needs' : 'secrets need'} rotating.`
  if (!isComplete) return `${start}We couldn’t check which secrets they have touched.`
  return start && `${start}Access is revoked and waiting requests are denied.`
}

/** Only a server that can't stop everything at once leaves something over. */
function leftOverMessage(failed: number): string {
  if (failed === 0) return ''
  return `Stopped most agents, but ${failed} access ${failed === 1 ? 'change' : 'changes'} failed. Try again.`
}
