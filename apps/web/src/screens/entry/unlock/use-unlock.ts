import { lockedOutWait, UNLOCK_ERRORS } from '@orvane-tavra/tavra-ui'
import { useEffect, useState } from 'react'
import { useAction } from '../pieces/use-action.ts'
import {
  afterFailedTry,
  clearUnlockLockout,
  NO_LOCKOUT,
  readUnlockLockout,
  saveUnlockLockout,
  secondsLeft,
  type UnlockLockout,
} from './unlock-lockout.ts'

const CLOCK_MS = 250

export interface UnlockActions {
  /** Returns whether the vault is open, or 'not-tried' when the password couldn't be checked. */
  onSubmit: (password: string) => Promise<boolean | 'not-tried'>
  onPasskey?: () => Promise<unknown>
  /** Something was typed, so the last error no longer holds. */
  onEdit?: () => void
  error?: string
}

/** The unlock form: what is typed, what runs, how long it is closed, and the one message that it shows. */
export function useUnlock({ onSubmit, onPasskey, onEdit, error }: UnlockActions) {
  const [password, setPassword] = useState('')
  const [lockout, setLockout] = useState(() => readUnlockLockout())
  const [now, setNow] = useState(Date.now)
  const [lastTry, setLastTry] = useState<'password' | 'empty' | 'not-tried' | 'passkey'>('password')
  const wait = secondsLeft(lockout, now)
  const isLockedOut = wait > 0

  useEffect(() => {
    // Replaces a stored lockout that was ignored for ending too late: closer to its end it would be accepted.
    saveUnlockLockout(readUnlockLockout())
  }, [])

  useEffect(() => {
    if (!isLockedOut) return
    const clock = setInterval(() => setNow(Date.now()), CLOCK_MS)
    return () => clearInterval(clock)
  }, [isLockedOut])

  function change(next: UnlockLockout) {
    setLockout(next)
    saveUnlockLockout(next)
  }

  /** Clears a lockout that has ended. Until then, the error of the try that caused it stays hidden. */
  function forgetEndedLockout() {
    if (lockout.until !== 0 && !isLockedOut) change({ ...lockout, until: 0 })
  }

  function type(text: string) {
    setPassword(text)
    if (lastTry === 'empty') setLastTry('password')
    forgetEndedLockout()
    onEdit?.()
  }

  async function tryPassword() {
    const outcome = await onSubmit(password)
    if (outcome === 'not-tried') return setLastTry('not-tried')
    if (outcome) {
      setLockout(NO_LOCKOUT)
      clearUnlockLockout()
    } else {
      const failedAt = Date.now()
      setNow(failedAt)
      change(afterFailedTry(lockout, failedAt))
    }
  }

  const unlocking = useAction(() => {
    if (isLockedOut) return
    forgetEndedLockout()
    setLastTry(password ? 'password' : 'empty')
    return password ? tryPassword() : undefined
  })

  // Tries with a passkey aren't counted, and they work during a lockout.
  const passkey = useAction(() => {
    if (!onPasskey || unlocking.busy) return
    forgetEndedLockout()
    setLastTry('passkey')
    return onPasskey()
  })

  function message() {
    if (isLockedOut) return lockedOutWait(wait)
    if (lockout.until !== 0) return ''
    if (lastTry === 'empty') return UNLOCK_ERRORS.empty
    if (lastTry === 'passkey' || lastTry === 'not-tried') return error
    return error && UNLOCK_ERRORS.wrong
  }

  return { password, type, unlocking, passkey, wait, message: message() }
}
