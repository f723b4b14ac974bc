/**
 * How secrets get to the clipboard: what was copied is wiped half a minute after the last copy, or when the vault locks
 * before that. A page can't see whether the clipboard still holds it, so there it is wiped in any case, unless the person
 * has copied something else in the page itself.
 *
 * Browsers let a page write only while it has the focus, and some only right after a press. The wipe is therefore handed to
 * the browser right after the copy, while the press still counts: `leave-wipe-to-browser.ts`. If the browser refuses that,
 * the page wipes as soon as the person comes back to it or presses something in it, and says so. The desktop app wipes at
 * any time: its window seldom has the focus by then, since people copy a password to paste it elsewhere. It can look first,
 * and leaves alone what the person has copied since.
 *
 * The browser keeps the time at which the newest copy is due, and nothing of the copy itself. Whichever page of the vault is
 * open or opened next sees to it then, also when the one that has copied is gone.
 */
import { desktopBridge } from '@orvane-tavra/desktop-bridge'
import { readLasting, writeLasting } from './lasting-storage.ts'
import { leaveWipeToBrowser } from './leave-wipe-to-browser.ts'
import { createStore } from './store.ts'

const CLEAR_AFTER_MS = 30_000
/** Holds when the newest copy is due, until that copy is gone. */
const DUE_KEY = 'orvane-tavra.clipboardDue'
const NEXT_CHANCES = ['focus', 'pointerup', 'keydown']

interface Copy {
  /** Tells this copy from those that any page makes after it. */
  dueAtMs: number
  /** Kept only for the desktop app, which compares it with what the clipboard holds. */
  text: string
  wipeByBrowser?: ReturnType<typeof leaveWipeToBrowser>
}

/** Whether the time of a copy is over, but the browser lets the page wipe it only at the next press. */
export const wipeAwaitsPress = createStore(false)

/** The copy that this page sees to. */
let newestCopy: Copy = { dueAtMs: 0, text: '' }
/** Runs while that copy still has time. */
let timer: ReturnType<typeof setTimeout> | undefined

const dueAtMs = () => Number(readLasting(DUE_KEY))

/** Fails when the browser refuses to copy. An earlier copy is then still wiped in its time. */
export async function copyWithAutoClear(text: string): Promise<void> {
  await navigator.clipboard.writeText(text)
  const due = Date.now() + CLEAR_AFTER_MS
  writeLasting(DUE_KEY, String(due))
  seeTo({ dueAtMs: due, ...(desktopBridge() ? { text } : { text: '', wipeByBrowser: leaveWipeToBrowser() }) })
  // The desktop app still wipes it if this page hangs or is gone by then.
  const told = desktopBridge()?.clearClipboard(text, CLEAR_AFTER_MS)
  told?.catch(() => console.error('The desktop app could not be told of a copy.'))
}

/** Also sees to what other pages of the vault have copied, from before this one was loaded or since. */
export function resumeAutoClear(): void {
  if (desktopBridge()) return
  seeToOthers()
  window.addEventListener('focus', seeToOthers)
  window.addEventListener('copy', () => {
    // With nothing selected, the clipboard stays as it is.
    if (window.getSelection()?.toString()) forgetCopy()
  })
}

function seeToOthers() {
  const due = dueAtMs()
  if (due && due !== newestCopy.dueAtMs) seeTo({ dueAtMs: due, text: '' })
}

function seeTo(copy: Copy) {
  newestCopy = copy
  wipeAwaitsPress.set(false)
  watchTime()
}

/** Looks at the clock every second, since timers stand still while the computer sleeps. */
function watchTime() {
  clearTimeout(timer)
  const leftMs = newestCopy.dueAtMs - Date.now()
  // More time than that is left only if somebody has set the clock back.
  const isOver = leftMs <= 0 || leftMs > CLEAR_AFTER_MS
  if (isOver) clear()
  else timer = setTimeout(watchTime, Math.min(leftMs, 1000))
}

/** Wipes what `copyWithAutoClear` copied last, if that hasn't begun yet. Returns at once and never fails. */
export function clearCopyNow(): void {
  if (timer !== undefined) clear()
}

/** Copies a text that stays in the clipboard, such as a sharing code. The wipe of an earlier copy doesn't remove it. */
export async function copyToKeep(text: string): Promise<void> {
  await navigator.clipboard.writeText(text)
  forgetCopy()
}

/** Something else is in the clipboard now. */
function forgetCopy() {
  writeLasting(DUE_KEY, null)
  newestCopy = { dueAtMs: 0, text: '' }
  wipeAwaitsPress.set(false)
  endTime()
}

function endTime() {
  clearTimeout(timer)
  timer = undefined
}

function clear() {
  endTime()
  void clearAfter(newestCopy)
}

async function clearAfter(copy: Copy): Promise<void> {
  // Another page may have wiped this copy, or have made a newer one.
  while (copy === newestCopy && copy.dueAtMs === dueAtMs()) {
    try {
      await wipe(copy)
      if (copy.dueAtMs === dueAtMs()) writeLasting(DUE_KEY, null)
    } catch {
      if (copy === newestCopy) wipeAwaitsPress.set(true)
      await nextChance()
    }
  }
  copy.text = ''
  if (copy === newestCopy) wipeAwaitsPress.set(false)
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
