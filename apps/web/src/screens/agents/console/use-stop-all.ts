/**
 * "Stop all agents": the question, the stop, and the secrets that should be replaced after it.
 *
 * The server stops agents only for somebody who has just signed in. When it refuses, the owner is signed out. The stop is
 * then repeated as soon as the console opens after the next sign-in.
 */
import { type DecryptedItem, type FlagResult, type TouchedItem, touchedItems } from '@orvane-tavra/web-core'
import { stopAllAgents } from '@orvane-tavra/web-core/agent-console'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { type AgentCalls, messageOf } from '../../../lib/agent-calls.ts'
import { inTime, SOON_MS } from '../../../lib/in-time.ts'
import { takePendingStopAll } from '../../../lib/pending-stop-all.ts'
import type { AgentData } from '../agent-data.ts'

const EVENTS_READ = 500

export type FlagForRotation = (touched: readonly TouchedItem[]) => Promise<FlagResult>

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
  /** The items whose present secret an agent had. Null while they are looked up, and when they couldn't be. */
  touched: readonly TouchedItem[] | null
  isChecking: boolean
  isStopping: boolean
  error: string
}

/** The secrets that should be replaced after a stop. */
export interface SecretsToRotate {
  touched: readonly TouchedItem[]
  /** False when the log or the vault couldn't be read. There may be other secrets then. */
  isComplete: boolean
}

export function useStopAll(options: StopAllOptions) {
  const { calls, data, isLoaded, items, onRefreshItems, onFlagForRotation, load, showToast, setError } = options
  const [question, setQuestion] = useState<StopQuestion | null>(null)
  const newest = useRef(0)
  const [toRotate, setToRotate] = useState<SecretsToRotate | null>(null)

  const findTouched = async (among: readonly DecryptedItem[]) =>
    touchedItems(await calls.listAgentAudit(EVENTS_READ), among)

  /** Opens the question and looks the touched items up. Returns null if the owner has closed that question meanwhile. */
  async function ask() {
    const own = ++newest.current
    setQuestion({ touched: null, isChecking: true, isStopping: false, error: '' })
    setToRotate(null)
    setError('')
    showToast('')
    let touched: readonly TouchedItem[] | null = null
    let error = ''
    try {
      touched = await inTime(findTouched(items), SOON_MS)
    } catch {
      error = 'We couldn’t check which secrets agents have touched.'
    }
    if (own !== newest.current) return null
    setQuestion({ touched, isChecking: false, isStopping: false, error })
    return { touched }
  }

  /** `known` are the touched items that the question has named. */
  async function stop(known: readonly TouchedItem[] | null) {
    setQuestion({ touched: known, isChecking: false, isStopping: true, error: '' })
    try {
      const { serverStopped, failures } = await stopAllAgents(calls, data)
      // A server that can't stop everything at once was told only of what the page had read.
      if (!serverStopped && !isLoaded) throw new Error('they couldn’t be read')
      setError(leftOverMessage(failures.length))
    } catch (failure) {
      setQuestion({ touched: known, isChecking: false, isStopping: false, error: notStoppedMessage(failure) })
      return
    }
    setQuestion(null)
    showToast('All agents stopped. Checking which secrets they have touched…')
    void load()
    await listSecrets(known ?? [])
  }

  /** Lists the touched items and flags them. */
  async function listSecrets(known: readonly TouchedItem[]) {
    // Another device may have saved a secret since this page last read the vault.
    const found = await inTime(onRefreshItems().then(findTouched)).catch(() => null)
    const secrets = { touched: found ?? known, isComplete: found !== null }
    // Those that get no flag are listed too: the owner has to open them.
    setToRotate(secrets)
    showToast(stoppedMessage(secrets, await flag(secrets.touched)))
  }

  /** Returns how many of the items couldn't be flagged. */
  async function flag(touched: readonly TouchedItem[]): Promise<number> {
    if (touched.length === 0) return 0
    const flags = await inTime(onFlagForRotation(touched)).catch(() => null)
    return flags ? flags.skipped.length : touched.length
  }

  const repeatPending = useEffectEvent(async () => {
    if (!takePendingStopAll(calls.userId)) return
    const asked = await ask()
    if (asked) await stop(asked.touched)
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
    confirm: () => void stop(question?.touched ?? null),
  }
}

export function notStoppedMessage(failure: unknown): string {
  // Some reasons end by asking to try again themselves.
  const reason = messageOf(failure, 'something went wrong').replace(/(?: (?:and|before you) try again)?\.$/, '')
  return `Agents weren't stopped: ${reason}. Try again.`
}

/** `failed` is how many of the touched items couldn't be flagged. */
export function stoppedMessage({ touched, isComplete }: SecretsToRotate, failed: number): string {
  const count = touched.length
  if (failed > 0) return `Flagged ${count - failed} of ${count}; ${failed} couldn't be flagged (open them to check)`
  if (count > 0) return `All agents stopped. ${count} ${count === 1 ? 'secret needs' : 'secrets need'} rotating.`
  if (!isComplete) return 'All agents stopped. We couldn’t check which secrets they have touched.'
  return 'All agents stopped. Access is revoked and waiting requests are denied.'
}

/** Only a server that can't stop everything at once leaves something over. */
function leftOverMessage(failed: number): string {
  if (failed === 0) return ''
  return `Stopped most agents, but ${failed} access ${failed === 1 ? 'change' : 'changes'} failed. Try again.`
}
