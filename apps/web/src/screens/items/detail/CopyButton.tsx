/*
 * Draws an icon button that leaves the copying to its caller and keeps the click from handlers
 * further up.
 */
import { Icon } from '../../../ui/Icon.tsx'

export function CopyButton({ what, onCopy }: { what: string; onCopy: () => void }) {
  return (
    <button
      type="button"
      className="button button-quiet button-icon"
      aria-label={`Copy ${what}`}
      title="Copy"
      onClick={(event) => {
        event.stopPropagation()
        onCopy()
      }}
    >
      <Icon name="copy" />
    </button>
  )
}
