/*
 * Reads the account's agent limits, holds them as editable text, and saves them after checking
 * them. The state value drives it: "loading" makes the effect read, which ends in "ready" or
 * "missing", and save goes through "saving" back to "ready". The server's answers to a read and to
 * a save both pass through show, so the fields then hold the stored values.
 */
import { parseAudCents } from '@orvane-tavra/web-core/agent-console'
import type { AccountGrantLimits } from '@orvane-tavra/web-core/records'
import { useEffect, useEffectEvent, useState } from 'react'
import { messageOf, refusalOf } from '../../../lib/agent-calls.ts'
import type { FeedbackLine } from '../../../ui/use-feedback.ts'

export interface AccountLimitsActions {
  onRead: () => Promise<AccountGrantLimits>
  /** Returns the limits as the server has stored them. */
  onSave: (
    limits: Pick<AccountGrantLimits, 'version' | 'dailySpendLimitCents' | 'agentUsesPerMinute'>,
  ) => Promise<AccountGrantLimits>
}

/**
 * NOT_VALID states this number in words, so the two have to change together.
 */
const MAX_USES_PER_MINUTE = 10_000

const NOT_LOADED = 'Couldn’t load your agent limits. Try again.'
const NOT_SAVED = 'Couldn’t save your agent limits. Try again.'
const NOT_VALID = 'Enter an AUD amount with up to two decimal places and 1–10,000 uses per minute.'
/** Where there are accounts, this refusal signs the owner out, and the sign-in page says what wasn't done. */
const NO_SIGN_IN =
  "Raising a limit is only available when you're signed in to an account. You can lower limits here, but not raise them again."

/** The account's limits for all agents, read when the card appears, and what the owner types in their place. */
export function useAccountLimits({ onRead, onSave }: AccountLimitsActions) {
  const [state, setState] = useState<'loading' | 'missing' | 'ready' | 'saving'>('loading')
  // This text and the uses below are what the hook returns until a read succeeds; they are not the
  // account's limits.
  const [dollars, setDollars] = useState('50.00')
  const [uses, setUses] = useState('30')
  const [feedback, setFeedback] = useState<FeedbackLine | null>(null)

  // Turns cents into text with two decimals: 5000 becomes "50.00" and 1205 becomes "12.05".
  function show({ dailySpendLimitCents, agentUsesPerMinute }: AccountGrantLimits) {
    setDollars((dailySpendLimitCents / 100).toFixed(2))
    setUses(String(agentUsesPerMinute))
    setState('ready')
  }

  // As an effect event it sees the latest onRead without being a dependency, so a new callback
  // from the parent doesn't start another read.
  const read = useEffectEvent(async (isOvertaken: () => boolean) => {
    const limits = await onRead().catch(() => null)
    // The effect's cleanup has run by now, for example because the card is gone. A late answer
    // must not overwrite newer state.
    if (isOvertaken()) return
    if (limits) return show(limits)
    setState('missing')
    setFeedback({ kind: 'error', text: NOT_LOADED })
  })
  useEffect(() => {
    // The effect runs after each change of state, but reads only for "loading". That is how
    // readAgain starts a new read.
    if (state !== 'loading') return
    let isOvertaken = false
    void read(() => isOvertaken)
    return () => {
      isOvertaken = true
    }
  }, [state])

  function readAgain() {
    setState('loading')
    setFeedback(null)
  }

  async function save() {
    const dailySpendLimitCents = parseAudCents(dollars)
    // Anything but plain digits, such as "1.5", "-3" or "1e3", becomes 0 and then fails the
    // minimum of 1.
    const agentUsesPerMinute = /^\d+$/.test(uses) ? Number(uses) : 0
    if (dailySpendLimitCents === null || agentUsesPerMinute < 1 || agentUsesPerMinute > MAX_USES_PER_MINUTE) {
      setFeedback({ kind: 'error', text: NOT_VALID })
      return
    }
    setState('saving')
    setFeedback(null)
    try {
      show(await onSave({ version: 1, dailySpendLimitCents, agentUsesPerMinute }))
      setFeedback({ kind: 'ok', text: 'Agent limits saved.' })
    } catch (error) {
      const needsSignIn = refusalOf(error).code === 'reauth_required'
      // The typed texts are left alone, so the owner can correct them or save again.
      setState('ready')
      setFeedback({ kind: 'error', text: needsSignIn ? NO_SIGN_IN : messageOf(error, NOT_SAVED) })
    }
  }

  /** Once something else is typed, it no longer holds that the limits are saved. */
  const typing = (setText: (text: string) => void) => (text: string) => {
    setText(text)
    // An error stays while the owner types, until the next save or read replaces it.
    setFeedback((last) => (last?.kind === 'ok' ? null : last))
  }

  return { state, dollars, uses, feedback, typeDollars: typing(setDollars), typeUses: typing(setUses), readAgain, save }
}
