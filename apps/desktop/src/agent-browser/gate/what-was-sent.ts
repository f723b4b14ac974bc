/**
 * What has become of a click that was to send something. The agent hears no more than is known: "done" only when the gate has
 * let it through, and never that nothing went out.
 */
import type { ElementDescriptor } from '../page/page-answers.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import type { ChangeWindow } from '../sessions/browser-session.ts'
import { BrowserRefusal } from './browser-refusal.ts'

export const SENT = 'This was sent. Only the answer of the site is missing.'
export const REFUSED =
  'Tavra has refused something that the page wanted to send for this, whatever the page says. Look there before you try again: a part may have gone another way.'
const UNSEEN =
  "Tavra can't tell whether this has done anything. Read the page before you try again: it may want more first, or have sent it another way."

/** Whether something may go out because of a click, maybe later and by a script. */
export function isForSending(actionClass: JudgedClass, { tag, type, role, submit }: ElementDescriptor): boolean {
  if (actionClass === 'read') return false
  const isField =
    (tag === 'input' && !['submit', 'image', 'button'].includes(type)) || ['select', 'textarea'].includes(tag)
  return actionClass !== 'form_fill' || submit !== null || !(isField || role === 'checkbox')
}

/**
 * Returns what the agent has to know of a click whose change wasn't let through. The page may have wanted a new window, or to
 * send it by script. It can also have sent it another way that the gate doesn't see into: over a socket, for example.
 */
export function failureOf(
  { actionClass, isSent, hasRefusedWindow, hasRefusedChange }: ChangeWindow,
  isSamePage: boolean,
  hasMoreFields: boolean,
): string | null {
  if (isSent) return null
  if (hasRefusedWindow && isSamePage) {
    return 'No window was opened, since new windows are refused. If the element has an href, open that.'
  }
  const isReading = actionClass === 'read'
  if (hasRefusedChange && (isSamePage || !isReading)) return REFUSED
  if (isReading || actionClass === 'form_fill') return null
  // "Reply" often opens the field for it, and other buttons the next page. A page can thank for an order that never left.
  const hasNextStep = hasMoreFields || (actionClass === 'unknown' && !isSamePage)
  return hasNextStep && actionClass !== 'pay_buy' ? null : UNSEEN
}

/** Told only that there is no page, an agent would pay again, or take an order for placed. */
export function withMessage(error: unknown, message: string): unknown {
  if (!(error instanceof BrowserRefusal) || error.answer.message) return error
  const { ok, code, ...fields } = error.answer
  return new BrowserRefusal(code, { ...fields, message })
}
