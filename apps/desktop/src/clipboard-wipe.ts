import type { DesktopRuntime } from './runtime/desktop-runtime.ts'

export function createClipboardWipe(clipboard: DesktopRuntime['clipboard']) {
  let last: Promise<void> | undefined

  async function wipeIfHeld(copied: unknown) {
    const held = await clipboard.readText()
    if (withPlainLineEnds(held) === withPlainLineEnds(String(copied))) await clipboard.writeText('')
  }

  return {
    /** Empties the clipboard if it still holds what the vault has copied there. What the owner has copied since stays. */
    wipe(copied: unknown): Promise<void> {
      last = wipeIfHeld(copied)
      return last
    },
    /** The page wipes when the app quits, too. */
    finish: () => last,
  }
}

/** Windows gives a copied text line ends of its own. */
const withPlainLineEnds = (text: string) => text.replaceAll('\r\n', '\n')
