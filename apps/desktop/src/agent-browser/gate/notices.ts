/**
 * What the agent has to know beside the answer to its call: what the gate has refused to the page, and what was sent although the
 * answer says nothing of it.
 *
 * A page that counts its visitors looks the same to the gate as one that fetches what it shows. So the agent hears that the page
 * may be incomplete, and no doubt falls on what was sent before.
 */
import type { BrowserSession } from '../sessions/browser-session.ts'
import type { Refusal } from './browser-refusal.ts'
import { SENT } from './what-was-sent.ts'

const ACTION_REFUSED =
  'After your last click or text, Tavra has refused something that the page wanted to send. If the page says that it was sent or done, that may be wrong.'
const PAGE_REFUSED =
  'The page may be incomplete: it wanted to send something by itself, as many pages do to fetch what they show, and Tavra has refused that.'
const HAS_BEEN_SENT = "What you did last has been sent. Don't do it again."

/** Returns what adds the notices to the answer of a call that begins now. */
export function noticeTeller(session: BrowserSession) {
  // The call itself may begin to watch for others.
  const isDue = refusalIn(session) === 'of_action'
  return <Answer extends { ok: boolean } | Refusal>(answer: Answer): Answer => {
    const refusal = refusalIn(session)
    const isOfAction = isDue || refusal === 'of_action'
    const isOfPage = refusal === 'of_page' && answer.ok
    const isSent = (session.isSentUntold && !saysSent(answer)) || (isOfPage && hasSent(session))
    // Who repeats a call until the owner is done hears only the last answer.
    if (answer.ok) session.isSentUntold = false
    if (refusal === 'of_action') session.lateRefusal = 'told'
    const notices = [isSent && HAS_BEEN_SENT, isOfAction && ACTION_REFUSED, isOfPage && PAGE_REFUSED]
    const notice = notices.filter(Boolean).join(' ')
    return notice ? { ...answer, notice } : answer
  }
}

function refusalIn({ lateRefusal, changeWindow }: BrowserSession) {
  // Once the change has gone that the action was for, the page only wants more.
  return lateRefusal === 'of_action' && changeWindow?.isSent ? 'of_page' : lateRefusal
}

const saysSent = (answer: object) => 'message' in answer && answer.message === SENT

function hasSent({ changeWindow }: BrowserSession): boolean {
  return changeWindow?.isSent === true && !changeWindow.isSignIn && changeWindow.actionClass !== 'read'
}
