/**
 * "Stop all agents": the question, the stop, and the secrets that should be replaced after it.
 *
 * The server stops agents only for somebody who has just signed in. When it refuses, the owner is signed out. The stop is
 * then repeated as soon as the console opens after the next sign-in.
 */
import { type DecryptedItem, type FlagResult, type TouchedItem, touchedItems } from '@orvane-tavra/web-core'
import { type StopResult, stopAllAgents } from '@orvane-tavra/web-core/agent-console'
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

export function useStopAll(options: StopAllOptions) {
  const { calls, data, isLoaded, items, onFlagForRotation, load, showToast, setError } = options
  const [question, setQuestion] = useState<StopQuestion | null>(null)
  const newest = useRef(0)
  const [toRotate, setToRotate] = useState<readonly TouchedItem[] | null>(null)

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
      touched = touchedItems(await inTime(calls.listAgentAudit(EVENTS_READ), SOON_MS), items)
    } catch {
      error = 'We couldn’t check which secrets agents have touched.'
    }
    if (own !== newest.current) return null
    setQuestion({ touched, isChecking: false, isStopping: false, error })
    return { touched }
  }

  async function stop(touched: readonly TouchedItem[] | null) {
    setQuestion({ touched, isChecking: false, isStopping: true, error: '' })
    try {
      const flagged = touched ?? []
      const result = await stopAllAgents(calls, { ...data, touched: flagged, flagForRotation: onFlagForRotation })
      // A server that can't stop everything at once was told only of what the page had read.
      if (!result.serverStopped && !isLoaded) throw new Error('they couldn’t be read')
      // Those that got no flag are listed too: the owner has to open them. Without a list, nobody can say that there is
      // nothing to replace.
      setToRotate(touched)
      setQuestion(null)
      await load()
      showToast(stoppedMessage(result, touched?.length ?? null))
      setError(leftOverMessage(result))
    } catch (failure) {
      setQuestion({ touched, isChecking: false, isStopping: false, error: notStoppedMessage(failure) })
    }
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

function failuresOf({ failures }: StopResult) {
  const { rotation = [], access = [] } = Object.groupBy(failures, ({ kind }) =>
    kind === 'rotation' ? 'rotation' : 'access',
  )
  return { rotation, access }
}

export function notStoppedMessage(failure: unknown): string {
  // Some reasons end by asking to try again themselves.
  const reason = messageOf(failure, 'something went wrong').replace(/(?: (?:and|before you) try again)?\.$/, '')
  return `Agents weren't stopped: ${reason}. Try again.`
}

/** `touched` is null when nobody knows how many secrets agents have touched. */
export function stoppedMessage(result: StopResult, touched: number | null): string {
  if (touched === null) return 'All agents stopped. We couldn’t check which secrets they have touched.'
  const failed = failuresOf(result).rotation.length
  if (failed > 0) return `Flagged ${result.flagged} of ${touched}; ${failed} couldn't be flagged (open them to check)`
  if (touched === 0) return 'All agents stopped. Access is revoked and waiting requests are denied.'
  return `All agents stopped. ${touched} ${touched === 1 ? 'secret needs' : 'secrets need'} rotating.`
}

/** Only a server that can't stop everything at once leaves something over. */
function leftOverMessage(result: StopResult): string {
  const failed = failuresOf(result).access.length
  if (failed === 0) return ''
  return `Stopped most agents, but ${failed} access ${failed === 1 ? 'change' : 'changes'} failed. Try again.`
}
