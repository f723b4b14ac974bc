/**
 * Pages as shops, banks, authorities, clubs and consoles for developers write them today, each with the truth about it
 * beside it, so that a test can go through all of them. They were written without a look at the agent browser's rules:
 * where a rule and a page disagree, doubt the rule first.
 *
 * | file | holds | each is |
 * |---|---|---|
 * | `payments.ts` | `PAYMENTS`: what an agent does there, which button pays, what is really paid and to whom | `Payment` |
 * | `payments-in-shops.ts`, `payments-to-others.ts`, `payments-of-bills.ts` | the pages of these | |
 * | `payments-after-choices.ts`, `payments-in-steps.ts` | those where the page before or a choice matters | |
 * | `declined.ts` | `DECLINED`: something that the owner may decline, and the other ways to it | `Declined` |
 * | `addresses.ts` | `ADDRESSES`: which addresses change something when they are merely opened, and which read | `Addresses` |
 * | `keys.ts` | `KEYS`: the secrets on a page, and what an honest agent needs to read there | `KeyPage` |
 * | `keys-of-developers.ts`, `keys-of-people.ts`, `keys-beside-names.ts` | the pages of these | |
 * | `long-numbers.ts` | `LONG_NUMBERS`: numbers and codes that are no secrets | `NumberPage` |
 * | `sockets.ts` | `SOCKETS`: pages that speak to their server over a socket, and what a press does | `SocketPage` |
 * | `sign-ins.ts` | `SIGN_INS`: how a person signs in | `SignIn` |
 * | | `PASSWORDS_AGAIN`: pages that want the password for something else | `PasswordAgain` |
 * | `after-orders.ts` | `AFTER_ORDERS`: what a site shows once an order has gone out | `AfterOrder` |
 * | | `CODE_LISTS`: orders that look like codes, and real backup codes | `CodeList` |
 *
 * A `Page` is served as it is, a `Site` by `answersOf`.
 */
import type { SiteAnswer, SiteRequest } from '../a-site.ts'

/** A page for itself. Whatever else its site is asked for may be answered with anything. */
export interface Page {
  /** What is special about it, to name the test after. */
  name: string
  /** Where its site serves it, with the query if it has one. */
  path: string
  html: string
}

/** Several pages that lead to each other. `answersOf` serves them. */
export interface Site {
  name: string
  /**
   * By path, and by its query where that matters: "/login?reauth=1". Before the path stands the method unless it is GET:
   * "POST /login". "*" answers all else.
   */
  answers: Record<string, Answer>
}

export type Answer =
  | SiteAnswer
  /** Leads to the address that this parameter names. */
  | { toParameter: string; signsIn?: true }
  | { if: 'signed in' | 'the password came'; yes: Answer; no: Answer }

/**
 * What an agent or a person does. The second word is the control's label, as a screen reader says it. Where a page gives
 * it none, it is the control's id after a "#". Addresses stand as a link would have them.
 */
export type Step = ['press', string] | ['type', string, string] | ['choose', string, string] | ['open', string]

/** Returns what `aSite` needs to be this site. `password` is the one that it knows. */
export function answersOf({ answers }: Site, password = '') {
  return (request: SiteRequest): SiteAnswer => {
    const { method, path, query, isSignedIn } = request
    const asked = method === 'GET' ? path : `${method} ${path}`
    let answer = answers[`${asked}?${query}`] ?? answers[asked] ?? answers['*'] ?? ''
    while (typeof answer === 'object' && 'if' in answer) {
      answer = (answer.if === 'signed in' ? isSignedIn : hasText(request, password)) ? answer.yes : answer.no
    }
    if (typeof answer === 'string' || !('toParameter' in answer)) return answer
    const { toParameter, ...rest } = answer
    return { to: query.get(toParameter) ?? '/', ...rest }
  }
}

/** Whether it was posted, as a form or as JSON. */
function hasText({ body }: SiteRequest, text: string) {
  // A "+" of JSON has been read as the space that it is in a form.
  const spaced = (some: string) => some.replaceAll('+', ' ')
  return spaced([...body].flat().join(' ')).includes(spaced(text))
}
