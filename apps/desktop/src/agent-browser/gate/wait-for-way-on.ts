/** Waits for what a click sends, and for the page to which that leads. */
import { setTimeout } from 'node:timers/promises'
import type { BrowserSession, ChangeWindow } from '../sessions/browser-session.ts'
import { readFromPage } from './ask-page.ts'

/** Many pages fetch a token first, or ask whether something is in stock. */
const SENDING_MS = 3000
/** A page that only leads on often waits a moment. */
const WAY_MS = 1000
const STEP_MS = 100

/** What the gate has refused may be no more than a count of clicks, with the change itself right behind it. */
const AFTER_REFUSAL_MS = 1000

/** Waits until the change has gone, but not for ever. */
export async function waitForSending(session: BrowserSession, changeWindow: ChangeWindow): Promise<void> {
  let untilMs = performance.now() + SENDING_MS
  let isRefused = false
  while (!changeWindow.isSent && !session.hasEnded && performance.now() < untilMs) {
    await setTimeout(STEP_MS)
    if (isRefused || !(changeWindow.hasRefusedChange || changeWindow.hasRefusedWindow)) continue
    isRefused = true
    untilMs = Math.min(untilMs, performance.now() + AFTER_REFUSAL_MS)
  }
}

/** Returns false when the next page was on its way and never came. */
export async function waitForWayOn(session: BrowserSession, changeWindow: ChangeWindow): Promise<boolean> {
  const untilMs = performance.now() + WAY_MS
  let hasCome = await session.driver.settle()
  while (hasCome && !changeWindow.hasRefusedWay && performance.now() < untilMs && (await isBetweenPages(session))) {
    await setTimeout(STEP_MS)
    hasCome = await session.driver.settle()
  }
  return hasCome
}

/** Nobody can do anything there. */
async function isBetweenPages(session: BrowserSession): Promise<boolean> {
  const page = await readFromPage(session, 'snapshotInternal', []).catch(() => null)
  return page !== null && page.elements.length === 0
}
