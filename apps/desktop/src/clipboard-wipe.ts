/**
 * Takes what the vault has copied off the clipboard again.
 *
 * The page says what it has copied, and when its time is over. That is kept here, since a page may hang, crash or be
 * closed before then. It is wiped at a lock too. What the owner has copied since stays.
 */
import type { DesktopRuntime } from './runtime/desktop-runtime.ts'

export function createClipboardWipe(clipboard: DesktopRuntime['clipboard']) {
  let copied: string | null = null
  let timer: NodeJS.Timeout | undefined
  let last: Promise<void> | undefined

  async function wipeIfHeld() {
    if (copied === null) return
    const text = copied
    const held = await clipboard.readText()
    if (withPlainLineEnds(held) === withPlainLineEnds(text)) await clipboard.writeText('')
    // A failed wipe is made up for at the next lock. Meanwhile the page may have copied another text.
    if (copied === text) copied = null
  }

  /** Wipes at once what the page has copied last. */
  function wipeNow(): Promise<void> {
    clearTimeout(timer)
    last = wipeIfHeld()
    // Nobody waits for a wipe by the clock or by a lock.
    last.catch((error) => console.error('The clipboard could not be wiped:', error))
    return last
  }

  return {
    wipeNow,
    /** Wipes this text, now or once its time is over. */
    async wipe(text: unknown, afterMs: unknown = 0): Promise<void> {
      copied = String(text)
      clearTimeout(timer)
      if (typeof afterMs === 'number' && afterMs > 0) timer = setTimeout(wipeNow, afterMs).unref()
      else await wipeNow()
    },
    /** The wipe by which the app's end has begun. */
    finish: () => last,
  }
}

/** Windows gives a copied text line ends of its own. */
const withPlainLineEnds = (text: string) => text.replaceAll('\r\n', '\n')
