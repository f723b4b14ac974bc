/**
 * What a page may send because of one action of the agent.
 *
 * The window opens before the action and closes after eight seconds. Within it goes the one change that the action was seen
 * to cause, and the one address that it asked for. What the site answers to them may come.
 */
import { createHash } from 'node:crypto'
import type { SubmitRequest } from '../page/page-answers.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import type { BrowserSession, ChangeWindow } from '../sessions/browser-session.ts'

export const WINDOW_MS = 8000
/** A payment may take its time, and the page that tells of it has to come all the same. */
const ANSWER_MS = 30_000

export interface WindowOpening {
  actionClass: JudgedClass
  site: string
  linkTarget?: string
  submit?: SubmitRequest | null
  isSignIn?: boolean
}

export function openChangeWindow(
  session: BrowserSession,
  { actionClass, site, linkTarget, submit, isSignIn = false }: WindowOpening,
): ChangeWindow {
  const changeWindow: ChangeWindow = {
    untilMs: session.services.clock() + WINDOW_MS,
    actionClass,
    site,
    fromUrl: session.driver.url(),
    linkTarget: linkTarget ? withoutFragment(linkTarget) : null,
    expected: submit
      ? {
          method: submit.method,
          url: withoutFragment(submit.url),
          bodyDigest: createHash('sha256').update(submit.body).digest('hex'),
        }
      : null,
    isSignIn,
    sentTo: new Set(),
    isSent: false,
    answerUntilMs: 0,
    isOwnWay: false,
    hasRefusedWay: false,
    hasRefusedChange: false,
    hasRefusedWindow: false,
    declined: null,
  }
  session.changeWindow = changeWindow
  return changeWindow
}

/** Each goes once. */
export function letThrough(changeWindow: ChangeWindow, url: string, nowMs: number) {
  changeWindow.sentTo.add(withoutFragment(url))
  changeWindow.expected = null
  changeWindow.linkTarget = null
  changeWindow.isSent = true
  changeWindow.isOwnWay = false
  changeWindow.answerUntilMs = nowMs + ANSWER_MS
}

export function withoutFragment(address: string): string {
  const url = URL.parse(address)
  if (!url) return address
  url.hash = ''
  return url.href
}
