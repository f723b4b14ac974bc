import { desktopBridge } from '@orvane-tavra/desktop-bridge'
import { useEffect } from 'react'

/** The browser asks before it leaves the page. The desktop window has no such question: it leaves at once. */
export function useAskBeforeUnload(isAsking: boolean) {
  useEffect(() => {
    if (!isAsking || desktopBridge()) return
    const ask = (event: Event) => event.preventDefault()
    window.addEventListener('beforeunload', ask)
    return () => window.removeEventListener('beforeunload', ask)
  }, [isAsking])
}
