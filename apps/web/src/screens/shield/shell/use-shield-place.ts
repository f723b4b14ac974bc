import { useEffect, useEffectEvent, useState } from 'react'
import { addBackHandler } from '../../../ui/back-handlers.ts'
import type { ShieldView } from './view-props.ts'

interface PlaceOptions {
  initialView: ShieldView
  /** Called whenever the owner goes somewhere. */
  onMove: () => void
}

/** Which view of Shield is open, and the way back from it. */
export function useShieldPlace({ initialView, onMove }: PlaceOptions) {
  const [{ view, cameFrom }, setPlace] = useState<{ view: ShieldView; cameFrom: readonly ShieldView[] }>({
    view: initialView,
    cameFrom: [],
  })

  function back() {
    onMove()
    setPlace((last) => ({ view: last.cameFrom.at(-1) ?? last.view, cameFrom: last.cameFrom.slice(0, -1) }))
  }

  const hasBack = cameFrom.length > 0
  const goBack = useEffectEvent(back)
  useEffect(() => (hasBack ? addBackHandler(() => goBack()) : undefined), [hasBack])

  return {
    view,
    /** Null where the owner has come from nowhere in Shield. */
    back: hasBack ? back : null,
    /** Goes on from where the owner is. Back leads here again. */
    go(next: ShieldView) {
      onMove()
      setPlace((last) => (next === last.view ? last : { view: next, cameFrom: [...last.cameFrom, last.view] }))
    },
    /** Begins anew there, as a tab does. */
    open(next: ShieldView) {
      onMove()
      setPlace({ view: next, cameFrom: [] })
    },
  }
}
