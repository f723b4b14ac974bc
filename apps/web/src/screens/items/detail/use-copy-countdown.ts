import { useEffect, useState } from 'react'

const SECONDS_TO_CLEAR = 30

/** Counts down to when the clipboard is wiped, from the last value that was copied here. */
export function useCopyCountdown(onCopy: (value: string, label: string) => Promise<boolean>) {
  const [copiedAtMs, setCopiedAtMs] = useState(0)
  const [secondsLeft, setSecondsLeft] = useState(0)
  const isCounting = secondsLeft > 0

  useEffect(() => {
    if (!isCounting) return
    // Browsers let the timers of a hidden tab run less often, so the seconds are taken from the clock.
    const timer = setInterval(() => {
      const secondsPassed = Math.floor((performance.now() - copiedAtMs) / 1000)
      setSecondsLeft(Math.max(0, SECONDS_TO_CLEAR - secondsPassed))
    }, 1000)
    return () => clearInterval(timer)
  }, [isCounting, copiedAtMs])

  async function copy(value: string, label: string) {
    if (!(await onCopy(value, label))) return
    setCopiedAtMs(performance.now())
    setSecondsLeft(SECONDS_TO_CLEAR)
  }

  return { secondsLeft, copy }
}
