/** Whether pressing a button pays something at all, whether the money goes to somebody else than the site, and to whom. */
import { FILL_SUBMIT_WORDS, PAY_WORDS, READ_WORDS, RISKY_LABEL, SEND_WORDS } from '../../words/action-words.ts'
import { namesAmount } from '../../words/amounts.ts'
import {
  AGREEING_WORDS,
  BALANCE_WORDS,
  BID_WORDS,
  BILL_WORDS,
  BUYING_WORDS,
  HANDING_WORDS,
  KEEPING_WORDS,
  SENDING_WORDS,
  TOP_UP_WORDS,
} from '../../words/payment-words.ts'
import { CONFIRM_WORDS, MONEY_WORDS } from '../../words/sign-in-words.ts'
import { folded } from '../../words/word-list.ts'
import type { Given } from './given-sums.ts'
import type { Payees } from './payee.ts'
import { DUE, isKnown, type ShownSum } from './shown-sums.ts'

interface Found {
  label: string
  /** It sends a form. */
  submits: boolean
  headings: string[]
  given: Given
  /** The sum that the text around the button names. */
  near: ShownSum | null | undefined
  hasSum: boolean
  shown: ShownSum[]
  around: Payees
}

interface Purpose {
  isForOthers: boolean
  pays: boolean
  recipient: string | null
  /** There where the page's text names the recipient. */
  quote?: string
}

export function purposeOf({ label: text, submits, headings, given, near, hasSum, shown, around }: Found): Purpose {
  const label = folded(text)
  const says = (...lists: RegExp[]) => lists.some((words) => words.test(label))
  const isHeaded = (...lists: RegExp[]) => lists.some((words) => headings.some((heading) => words.test(heading)))
  const hasPayee = given.payees.length + given.accounts.length > 0
  // People put the sum together on keys, in a purse of their own.
  const hasBalance = shown.some(({ words }) => BALANCE_WORDS.test(words))
  const isPurse = says(SEND_WORDS) && near?.rank === 0 && hasBalance && !given.hasLongText
  const isForOthers =
    isPurse ||
    (says(HANDING_WORDS) && namesAmount(text) && isKnown(label, HANDING_WORDS)) ||
    hasPayee ||
    around.areSure ||
    (around.hasNote && near?.rank === 1) ||
    says(SENDING_WORDS, BILL_WORDS) ||
    isHeaded(SENDING_WORDS, BILL_WORDS) ||
    (given.sums.some(({ isFree }) => isFree) && !says(BID_WORDS, TOP_UP_WORDS))

  const isConfirmed =
    says(CONFIRM_WORDS, RISKY_LABEL, SEND_WORDS, FILL_SUBMIT_WORDS, AGREEING_WORDS) && !given.hasLongText
  // Whatever the button is called, as long as it isn't known for something else.
  const isSettled = submits && near?.rank === DUE && !given.hasLongText && !says(KEEPING_WORDS, READ_WORDS)
  const isPriced = hasSum || given.isDoubtful || given.needsTotal
  const rank = near?.rank ?? 0
  const pays =
    isPurse ||
    isSettled ||
    namesAmount(text) ||
    (isPriced && around.areSure && says(CONFIRM_WORDS) && !given.hasLongText) ||
    (isPriced && says(PAY_WORDS, MONEY_WORDS, SENDING_WORDS, BUYING_WORDS, BID_WORDS, TOP_UP_WORDS)) ||
    (given.sums.length > 0 && (hasPayee || isHeaded(MONEY_WORDS, SENDING_WORDS) || !says(KEEPING_WORDS))) ||
    (isConfirmed && (rank === DUE || (isPriced && isHeaded(SENDING_WORDS)) || (rank > 0 && isHeaded(MONEY_WORDS))))
  return { isForOthers, pays, ...(isForOthers ? recipientOf(given, around) : { recipient: null }) }
}

const MAX_NAME = 60
/** The owner is shown all of it. */
const MAX_RECIPIENT = 130

/** Banks go by the account, whatever name somebody has typed beside it. */
function recipientOf({ payees, accounts }: Given, { named }: Payees): Pick<Purpose, 'recipient' | 'quote'> {
  const [shown, ...others] = named
  const parts = payees.length > 0 ? payees : shown && others.length === 0 ? [shown.name] : []
  const recipient = [...parts, ...accounts].join(', ')
  const isDisguised = accounts.length > 0 && parts.some((name) => /\d{4}/.test(name))
  const isTooLong = parts.some((name) => name.length > MAX_NAME) || recipient.length > MAX_RECIPIENT
  if (parts.length === 0 || isDisguised || isTooLong) return { recipient: null }
  return { recipient, ...(payees.length === 0 && { quote: shown!.quote }) }
}
