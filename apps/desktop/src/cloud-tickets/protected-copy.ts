/**
 * Puts a ticket on the clipboard, the only way on which one leaves the main process. It disappears from there after half a
 * minute, unless the owner has copied something else since.
 */
export const CLIPBOARD_CLEAR_MS = 30_000

interface SystemClipboard {
  readText(): string | Promise<string>
  writeText(text: string): unknown
}

export function createProtectedCopy({ clipboard }: { clipboard: SystemClipboard }) {
  if (typeof clipboard?.writeText !== 'function' || typeof clipboard.readText !== 'function') {
    throw new TypeError('A clipboard is required')
  }
  let timer: NodeJS.Timeout | undefined

  async function clearIfHeld(copied: string) {
    // Otherwise it would hold the text until the next copy.
    timer = undefined
    try {
      if ((await clipboard.readText()) === copied) await clipboard.writeText('')
    } catch {
      // Another program holds the clipboard. There is nothing more to do about it.
    }
  }

  return async function copyProtected(text: string): Promise<void> {
    if (typeof text !== 'string' || text === '') throw new TypeError('Nothing to copy')
    await clipboard.writeText(text)
    clearTimeout(timer)
    timer = setTimeout(clearIfHeld, CLIPBOARD_CLEAR_MS, text)
    timer.unref()
  }
}
