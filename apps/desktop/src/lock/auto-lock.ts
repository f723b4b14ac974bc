/** Locks when the owner has left the computer: after a while without input, and at once with the screen or before sleep. */
import { DEFAULT_IDLE_SECONDS, IDLE_CHOICES } from '@orvane-tavra/desktop-bridge'
import type { DesktopPowerMonitor } from '../runtime/desktop-runtime.ts'

const POLL_MS = 5000

interface LockControllerOptions {
  powerMonitor: DesktopPowerMonitor
  lock: () => void
  idleSeconds?: number
}

export function validIdleSeconds(seconds: unknown): seconds is number {
  return IDLE_CHOICES.includes(seconds as number)
}

/** Returns the function that stops it. */
export function startLockController(options: LockControllerOptions): () => void {
  const { powerMonitor, lock, idleSeconds = DEFAULT_IDLE_SECONDS } = options
  if (!Number.isInteger(idleSeconds) || idleSeconds < 1) throw new TypeError('Invalid idle timeout')

  const poll = setInterval(() => {
    // On Linux no event tells of a locked screen.
    const isScreenLocked = powerMonitor.getSystemIdleState(idleSeconds) === 'locked'
    if (isScreenLocked || powerMonitor.getSystemIdleTime() >= idleSeconds) lock()
  }, POLL_MS).unref()
  powerMonitor.on('lock-screen', lock)
  powerMonitor.on('suspend', lock)

  return () => {
    clearInterval(poll)
    powerMonitor.removeListener('lock-screen', lock)
    powerMonitor.removeListener('suspend', lock)
  }
}

export function createAutoLock(options: Omit<LockControllerOptions, 'idleSeconds'>) {
  let stop = () => {}

  /** Replaces the one that runs. */
  function start(idleSeconds: number) {
    const stopNext = startLockController({ ...options, idleSeconds })
    stop()
    stop = stopNext
  }

  return {
    start,
    /** Takes another time from the page. If it can't be saved, the old one still holds. */
    change(idleSeconds: unknown, save: (values: { idleSeconds: number }) => void): true {
      if (!validIdleSeconds(idleSeconds)) throw new Error('Choose an auto-lock time from the list.')
      save({ idleSeconds })
      start(idleSeconds)
      return true
    },
    stop: () => stop(),
  }
}
