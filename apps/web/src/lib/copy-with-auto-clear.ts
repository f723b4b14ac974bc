/**
 * How secrets get to the clipboard: what was copied is wiped half a minute after the last copy, or when the vault locks
 * before that. A page can't see whether the clipboard still holds it, so there it is wiped in any case.
 *
 * Browsers let a page write only while it has the focus, and some only right after a press. The wipe is therefore handed to
 * the browser right after the copy, while the press still counts: `leave-wipe-to-browser.ts`. If the browser refuses that,
 * the page wipes as soon as the person comes back to it or presses something in it, and says so. The desktop app wipes at
 * any time: its window seldom has the focus by then, since people copy a password to paste it elsewhere. It can look first,
 * and leaves alone what the person has copied since.
 */
import { desktopBridge } from '@orvane-tavra/desktop-bridge'
import { readStored, writeStored } from './browser-storage.ts'
import { leaveWipeToBrowser } from './leave-wipe-to-browser.ts'
import { createStore } from './store.ts'

const CLEAR_AFTER_MS = 30_000
/** When the newest copy is due, for the same tab after a reload. */
const DUE_KEY = 'orvane-tavra.clipboardDue'
const NEXT_CHANCES = ['focus', 'pointerup', 'keydown']

interface Copy {
  /** Kept only for the desktop app, which compares it with what the clipboard holds. */
  text: string
  wipeByBrowser?: ReturnType<typeof leaveWipeToBrowser>
}

/** Whether the time of a copy is over, but the browser lets the page wipe it only at the next press. */
export const wipeAwaitsPress = createStore(false)

let newestCopy: Copy = { text: '' }
/** Runs while the newest copy still has time. */
let timer: ReturnType<typeof setTimeout> | undefined

/** Fails when the browser refuses to copy. An earlier copy is then still wiped in its time. */
export async function copyWithAutoClear(text: string): Promise<void> {
  await navigator.clipboard.writeText(text)
  newestCopy = desktopBridge() ? { text } : { text: '', wipeByBrowser: leaveWipeToBrowser() }
  wipeAwaitsPress.set(false)
  clearTimeout(timer)
  timer = setTimeout(clearCopyNow, CLEAR_AFTER_MS)
  writeStored('session', DUE_KEY, String(Date.now() + CLEAR_AFTER_MS))
  // The desktop app still wipes it if this page hangs or is gone by then.
  const told = desktopBridge()?.clearClipboard(text, CLEAR_AFTER_MS)
  told?.catch(() => console.error('The desktop app could not be told of a copy.'))
}

/** Goes on with the time of what was copied before the page was loaded again. */
export function resumeAutoClear(): void {
  const leftMs = Number(readStored('session', DUE_KEY)) - Date.now()
  if (leftMs > 0 && !desktopBridge()) timer = setTimeout(clearCopyNow, leftMs)
}

/** Wipes what `copyWithAutoClear` copied last, if that hasn't begun yet. Returns at once and never fails. */
export function clearCopyNow(): void {
  if (timer === undefined) return
  endTime()
  void clearAfter(newestCopy)
}

/** Copies a text that stays in the clipboard, such as a sharing code. The wipe of an earlier copy doesn't remove it. */
export async function copyToKeep(text: string): Promise<void> {
  await navigator.clipboard.writeText(text)
  newestCopy = { text: '' }
  wipeAwaitsPress.set(false)
  endTime()
}

function endTime() {
  clearTimeout(timer)
  timer = undefined
  writeStored('session', DUE_KEY, null)
}

async function clearAfter(copy: Copy): Promise<void> {
  while (copy === newestCopy) {
    try {
      await wipe(copy)
      copy.text = ''
      if (copy === newestCopy) wipeAwaitsPress.set(false)
      return
    } catch {
      if (copy === newestCopy) wipeAwaitsPress.set(true)
      await nextChance()
    }
  }
}

async function wipe({ text, wipeByBrowser }: Copy): Promise<void> {
  const desktop = desktopBridge()
  if (desktop) await desktop.clearClipboard(text)
  else if (!(await wipeByBrowser?.())) await navigator.clipboard.writeText('')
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
