import { shieldErrorRoute } from './shield-error-route.ts'
import type { ShieldView } from './view-props.ts'

interface ShieldErrorCalloutProps {
  message: string
  /** The view below. */
  view: ShieldView
  onOpen: (view: ShieldView) => void
  unlock: (() => void) | undefined
}

/** What went wrong, with the button that leads to where it can be mended. */
export function ShieldErrorCallout({ message, view, onOpen, unlock }: ShieldErrorCalloutProps) {
  const { label, to } = shieldErrorRoute(message, view)
  const onPress = to === 'unlock' ? unlock : () => onOpen(to)
  return (
    <p className="banner banner-danger refused" role="alert">
      <span>{message}</span>
      {onPress && (
        <button type="button" className="button" onClick={onPress}>
          {label}
        </button>
      )}
    </p>
  )
}
