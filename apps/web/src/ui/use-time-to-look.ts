import { useEffect, useState } from 'react'

/** Longer than the two presses of a double click are apart. */
export const LOOK_MS = 1_000

/**
 * Whether the page has been in front for long enough to see what a press would do. Another site can bring this page to
 * the front under the pointer of a person who is about to press there.
 */
export function useTimeToLook(): boolean {
  const [hadTime, setHadTime] = useState(false)

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    function beginAnew() {
      clearTimeout(timer)
      setHadTime(false)
      timer = setTimeout(() => setHadTime(true), LOOK_MS)
    }
    beginAnew()
    window.addEventListener('focus', beginAnew)
    document.addEventListener('visibilitychange', beginAnew)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('focus', beginAnew)
      document.removeEventListener('visibilitychange', beginAnew)
    }
  }, [])
  return hadTime
}
