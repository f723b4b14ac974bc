/** An answer within this time is about the request itself. Nobody copies something else so soon. */
const AT_ONCE_MS = 1000

/**
 * Asks the browser to empty the clipboard later, at a time that the page chooses: it is to write a text that is still to
 * come. Browsers accept that only right after a press, and then also write while another window or tab is in front.
 *
 * If something else was copied meanwhile, Safari refuses the text, and the newer copy stays. Firefox does so only for what
 * was copied in Firefox itself, and Chromium never.
 *
 * Returns the function that empties the clipboard. It answers whether the copied text is gone; if not, the page has to wipe
 * it by itself. Where it is never called, nothing happens.
 */
export function leaveWipeToBrowser(): () => Promise<boolean> {
  const emptyText = Promise.withResolvers<Blob>()
  const askedAtMs = performance.now()

  async function write(): Promise<boolean> {
    try {
      await navigator.clipboard.write([new ClipboardItem({ 'text/plain': emptyText.promise })])
      return true
    } catch {
      return performance.now() - askedAtMs > AT_ONCE_MS
    }
  }
  const isGone = write()

  return () => {
    // Chromium took no plain text here before its version 133.
    emptyText.resolve(new Blob([], { type: 'text/plain' }))
    return isGone
  }
}
