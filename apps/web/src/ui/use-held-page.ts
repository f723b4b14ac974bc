import { useEffect, useEffectEvent } from 'react'
import { addBackHandler } from './back-handlers.ts'
import { useAskBeforeUnload } from './use-ask-before-unload.ts'

/**
 * For a screen outside the open vault whose person would lose something with the page. The browser's Back calls
 * `onBack`, and the browser asks before it leaves the page. With null, nothing is held.
 */
export function useHeldPage(onBack: (() => void) | null) {
  const isHeld = onBack !== null
  const goBack = useEffectEvent(() => onBack?.())
  useEffect(() => (isHeld ? addBackHandler(() => goBack()) : undefined), [isHeld])
  useAskBeforeUnload(isHeld)
}
