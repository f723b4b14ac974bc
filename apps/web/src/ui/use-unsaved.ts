import { useEffectEvent, useLayoutEffect } from 'react'

export type OnUnsavedChange = (isUnsaved: boolean) => void

/** Tells the caller with true when the person would lose something by leaving, and with false when they no longer would. */
export function useUnsaved(isUnsaved: boolean, onUnsavedChange?: OnUnsavedChange) {
  const tell = useEffectEvent((news: boolean) => onUnsavedChange?.(news))
  useLayoutEffect(() => {
    if (!isUnsaved) return
    tell(true)
    return () => tell(false)
  }, [isUnsaved])
}
