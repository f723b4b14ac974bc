/**
 * How secrets get to the clipboard: what was copied is wiped half a minute after the last copy, or when the vault locks
 * before that. A page can't see whether the clipboard still holds it, so there it is wiped in any case.
 *
 * Browsers let a page write only while it has the focus, and some only right after a press. A wipe that is refused is
 * therefore tried again as soon as the person comes back to the page or presses something in it. The desktop app wipes at
 * any time: its window seldom has the focus by then, since people copy a password to paste it elsewhere. It can look first,
 * and leaves alone what the person has copied since.
 */
import { desktopBridge } from '@orvane-tavra/desktop-bridge'

const CLEAR_AFTER_MS = 30_000
const NEXT_CHANCES = ['focus', 'pointerup', 'keydown']

let newestCopy = { text: '' }
/** Runs while the newest copy still has time. */
let timer: ReturnType<typeof setTimeout> | undefined

/** Fails when the browser refuses to copy. An earlier copy is then still wiped in its time. */
export async function copyWithAutoClear(text: string): Promise<void> {
  await navigator.clipboard.writeText(text)
  newestCopy = { text }
  clearTimeout(timer)
  timer = setTimeout(clearCopyNow, CLEAR_AFTER_MS)
  // The desktop app still wipes it if this page hangs or is gone by then.
  const told = desktopBridge()?.clearClipboard(text, CLEAR_AFTER_MS)
  told?.catch(() => console.error('The desktop app could not be told of a copy.'))
}

/** Wipes what `copyWithAutoClear` copied last, if that hasn't begun yet. Returns at once and never fails. */
export function clearCopyNow(): void {
  if (timer === undefined) return
  clearTimeout(timer)
  timer = undefined
  void clearAfter(newestCopy)
}

/** Copies a text that stays in the clipboard, such as a sharing code. The wipe of an earlier copy doesn't remove it. */
export async function copyToKeep(text: string): Promise<void> {
  await navigator.clipboard.writeText(text)
  newestCopy = { text: '' }
  clearTimeout(timer)
  timer = undefined
}

async function clearAfter(copy: typeof newestCopy): Promise<void> {
  while (copy === newestCopy) {
    try {
      await wipe(copy.text)
      copy.text = ''
      return
    } catch {
      await nextChance()
    }
  }
}

async function wipe(copied: string): Promise<void> {
  const desktop = desktopBridge()
  await (desktop ? desktop.clearClipboard(copied) : navigator.clipboard.writeText(''))
}

function nextChance(): Promise<void> {
  const waiting = new AbortController()
  return new Promise((resolve) => {
    const end = () => {
      waiting.abort()
      resolve()
    }
    for (const event of NEXT_CHANCES) window.addEventListener(event, end, { signal: waiting.signal })
  })
}
