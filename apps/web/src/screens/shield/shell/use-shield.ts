import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import type { ShieldGateway } from '../model/shield-gateway.ts'
import { EMPTY_SHIELD_SNAPSHOT, loadShieldSnapshot, type ShieldSnapshot } from '../model/shield-snapshot.ts'
import { NOT_DONE, NOT_REACHED, shieldNoticeReducer } from './notice.ts'
import { startShieldPolling } from './start-shield-polling.ts'

const REFRESH_MS = 15_000
/** An app that waits for an answer waits for minutes only. */
const REFRESH_WHILE_ASKED_MS = 5_000

interface ShieldOptions {
  gateway: ShieldGateway
  /** Shown from the start, so that nothing is read then. */
  initialData?: ShieldSnapshot
  /** Stands still instead of the clock. */
  now?: number
}

/** How Shield stands, read again and again, and what the owner changes about it. */
export function useShield({ gateway, initialData, now: fixedNow }: ShieldOptions) {
  const { available } = gateway
  // Null until the first answer: it isn't known whether Shield is on.
  const [snapshot, setSnapshot] = useState(initialData ?? (available ? null : EMPTY_SHIELD_SNAPSHOT))
  const [notice, report] = useReducer(shieldNoticeReducer, null)
  const [clock, setClock] = useState(() => Date.now())
  const newest = useRef(0)
  const isAsked = Boolean(snapshot?.pending.length)

  /** Never throws. When several are under way, only the newest changes anything. */
  async function refresh(): Promise<void> {
    const own = ++newest.current
    try {
      const read = await loadShieldSnapshot(gateway)
      if (own !== newest.current) return
      const { problem, on, locked } = read.status ?? {}
      // Nothing is known then, but that apps may still use the keys while the vault is open.
      setSnapshot(problem && (!on || locked) ? null : read)
      setClock(Date.now())
      report(problem ? { type: 'loadFailed', message: problem } : { type: 'loadOk' })
    } catch (error) {
      if (own === newest.current) report({ type: 'loadFailed', message: sentenceOf(error, NOT_REACHED) })
    }
  }

  /** Never throws: a failure becomes the notice. */
  async function run(action: () => Promise<unknown>): Promise<void> {
    try {
      await action()
      report({ type: 'actionOk' })
    } catch (error) {
      report({ type: 'actionFailed', message: sentenceOf(error, NOT_DONE) })
    }
    await refresh()
  }

  const refreshNow = useEffectEvent(refresh)
  const hasData = initialData !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: another desktop app is read at once
  useEffect(() => {
    if (available && !hasData) void refreshNow()
  }, [gateway])
  // biome-ignore lint/correctness/useExhaustiveDependencies: so is its next turn
  useEffect(() => {
    if (!available) return
    return startShieldPolling(() => refreshNow(), isAsked ? REFRESH_WHILE_ASKED_MS : REFRESH_MS)
  }, [gateway, isAsked])

  // The owner sees how long an app still waits.
  const isTicking = isAsked && fixedNow === undefined
  useEffect(() => {
    if (!isTicking) return
    const timer = setInterval(() => setClock(Date.now()), 1_000)
    return () => clearInterval(timer)
  }, [isTicking])

  return { snapshot, notice, report, refresh, run, now: fixedNow ?? clock }
}
