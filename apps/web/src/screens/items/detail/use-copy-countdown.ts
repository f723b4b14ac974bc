import { useEffect, useState } from 'react'

const SECONDS_TO_CLEAR = 30

/** Counts down to when the clipboard is wiped, from the last value that was copied here. */
export function useCopyCountdown(onCopy: (value: string, label: string) => Promise<boolean>) {
  const [secondsLeft, setSecondsLeft] = useState(0)
  const isCounting = secondsLeft > 0

  useEffect(() => {
    if (!isCounting) return
    const timer = setInterval(() => setSecondsLeft((seconds) => seconds - 1), 1000)
    return () => clearInterval(timer)
  }, [isCounting])

  async function copy(value: string, label: string) {
    if (await onCopy(value, label)) setSecondsLeft(SECONDS_TO_CLEAR)
  }

  return { secondsLeft, copy }
}
