import { wipeAwaitsPress } from '../lib/copy-with-auto-clear.ts'
import { useStore } from '../lib/use-store.ts'

/** Shown where the browser lets the page clear the clipboard only at the next press. */
export function ClipboardNote() {
  const isWaiting = useStore(wipeAwaitsPress)
  return (
    <div aria-live="polite">
      {isWaiting && (
        <p className="toast">What you copied is still in the clipboard. It is cleared at your next press here.</p>
      )}
    </div>
  )
}
