import { shieldErrorRoute } from './shield-error-route.ts'
import type { ShieldView } from './view-props.ts'

interface ShieldErrorCalloutProps {
  message: string
  onOpen: (view: ShieldView) => void
  unlock: (() => void) | undefined
}

/** What went wrong, with the button that leads to where it can be mended. */
export function ShieldErrorCallout({ message, onOpen, unlock }: ShieldErrorCalloutProps) {
  const { label, to } = shieldErrorRoute(message)
  const onPress = to === 'unlock' ? unlock : () => onOpen(to)
  return (
    <p className="banner banner-danger refused" role="alert" ref={uncoverFocus}>
      <span>{message}</span>
      {onPress && (
        <button type="button" className="button" onClick={onPress}>
          {label}
        </button>
      )}
    </p>
  )
}

/** This stays at the top of the view, where the button that was just pressed may be. */
function uncoverFocus(callout: HTMLElement | null) {
  if (callout) document.activeElement?.scrollIntoView({ block: 'nearest' })
}
