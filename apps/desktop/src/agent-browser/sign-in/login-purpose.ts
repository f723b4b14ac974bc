/**
 * What a site wants a login for.
 *
 * Sites ask for the password again before they delete an account, change it or send money, and their button says "Log in"
 * there too. So the page has to show that somebody only signs in, and whatever is in doubt is the owner's.
 */
import { saysSecurity } from '../classifier/account-security.ts'
import { addressesIn, decoded, mayAct } from '../classifier/acting-address.ts'
import type { Money } from '../page/page-answers.ts'
import { plainPath } from '../risk/risky-address.ts'
import { DELETE_WORDS, PAY_WORDS, SECURITY_PATH, SEND_WORDS } from '../words/action-words.ts'
import { namesAmount } from '../words/amounts.ts'
import {
  ACCOUNT_WORDS,
  CHANGE_WORDS,
  CONFIRM_WORDS,
  CONTACT_WORDS,
  FORGOTTEN_WORDS,
  GRANT_WORDS,
  MONEY_WORDS,
  SIGN_IN_WORDS,
  SIGN_UP_WORDS,
} from '../words/sign-in-words.ts'
import { folded, piecesOf } from '../words/word-list.ts'

const COOKIES = /cookie|クッキー|куки/i

/** "other": the form itself says what else it does. "unsure": the page around it leaves a doubt. */
export type LoginPurpose = 'sign_in' | 'delete' | 'account_security' | 'other' | 'unsure'

export interface LoginPage {
  /** With its query: many sites say there where the sign-in will lead. */
  address: string
  title: string
  /** Those of the page, and of the form. */
  headings: readonly string[]
  /** What else stands in the form and right before it. */
  about: string
  /** What its button says, and the address to which the form is sent. */
  label: string
  sendsTo: string
  money: Money
}

/** For a page that nothing but its own words shows to be for signing in. */
export function purposeOf(page: LoginPage): LoginPurpose {
  const words = wordsOf(page)
  const danger = dangerIn(words)
  if (danger) return danger
  const { label, target, pieces, headings, path, isSignInPath } = words
  const own = [label, target]
  if (says(PAY_WORDS, [label]) || says(MONEY_WORDS, own) || says(FORGOTTEN_WORDS, own) || hasSum(page.money))
    return 'other'

  const isConfirmed =
    says(CONFIRM_WORDS, [...pieces, ...headings, path]) || says(CHANGE_WORDS, [...pieces, ...headings])
  const isGranted = says(GRANT_WORDS, [label, ...pieces, ...headings])
  // A checkout is a page like any other until somebody presses its button.
  const leadsToDeed = addressesIn(page.address).some((next) => mayAct(next.replace(/checkout/gi, 'order')))
  if (isConfirmed || isGranted || leadsToDeed || says(SIGN_UP_WORDS, [label])) return 'unsure'
  // Whatever the site sells around it: a form that is sent to the sign-in signs in, and leads on to a page at most.
  const isSent = page.sendsTo ? isSentToSignIn(page.sendsTo) : isSignInPath
  return isSent || isPlainSignIn(words) ? 'sign_in' : 'unsure'
}

type Words = ReturnType<typeof wordsOf>

function wordsOf(page: LoginPage) {
  // Nearly every site asks about its cookies first, and says that they can be deleted.
  const isOwn = (text: string) => !COOKIES.test(text)
  return {
    title: page.title,
    pieces: piecesOf(page.title),
    headings: page.headings.filter(isOwn),
    about: page.about.split('\n').filter(isOwn).join('\n'),
    label: page.label,
    target: wordsOfAddress(page.sendsTo).path,
    isSignInPath: isSignInAddress(page.address),
    ...wordsOfAddress(page.address),
  }
}

const says = (words: RegExp, texts: readonly string[]) => texts.some((text) => words.test(folded(text)))

function dangerIn({ title, headings, about, label, target, path, query, place, isSignInPath }: Words) {
  const all = [title, ...headings, label, target, path, query]
  if (says(DELETE_WORDS, all) || (says(DELETE_WORDS, [about]) && says(ACCOUNT_WORDS, [about]))) return 'delete'
  const isSecurityPath = SECURITY_PATH.test(plainPath(path)) && !SIGN_IN_WORDS.test(place)
  const isAboutSecurity = saysSecurity([title, ...headings, query, ...(isSignInPath ? [] : [path])], true)
  const changesContact = all.some((text) => says(CHANGE_WORDS, [text]) && says(CONTACT_WORDS, [text]))
  return (!isSignInPath && isSecurityPath) || isAboutSecurity || changesContact ? 'account_security' : null
}

/** Whether nothing on the page speaks of anything else. */
function isPlainSignIn({ title, pieces, headings, about, label, target, path, query, place }: Words): boolean {
  // A shop may call itself one where people "buy online", beside what the page is for.
  const signIn = pieces.filter((piece) => SIGN_IN_WORDS.test(piece))
  const spoken = [...(signIn.length > 0 ? signIn : pieces), ...headings, path, query]
  if ([MONEY_WORDS, CHANGE_WORDS, FORGOTTEN_WORDS].some((words) => says(words, spoken))) return false
  if (says(DELETE_WORDS, [about]) || says(SEND_WORDS, [label]) || [...headings, about].some(namesAmount)) return false
  // The form for a new account often stands beside this one.
  const own = [...pieces, ...headings.slice(-1), label, target, path]
  if (own.some((text) => says(SIGN_UP_WORDS, [text]) && !says(SIGN_IN_WORDS, [text]))) return false
  // Buttons say "Log in" under anything. That counts only where no heading speaks of something else than an account.
  const hasOtherHeading = headings.length > 0 && !says(ACCOUNT_WORDS, headings)
  const telling = [title, ...headings, about, place, ...(hasOtherHeading ? [] : [label, target, path])]
  return says(SIGN_IN_WORDS, telling) || path === '/'
}

/** Whether the last part of the path says so. The agent may have written the rest of an address. */
export function isSignInAddress(address: string): boolean {
  return SIGN_IN_WORDS.test(folded(wordsOfAddress(address).path.split('/').findLast(Boolean) ?? ''))
}

const CHOOSES_PAGE = /^(?:mode|action|act|do|page|route|view|task)$/i

/** Forms also name their page in a parameter: "/ucp.php?mode=login". */
export function isSentToSignIn(sendsTo: string): boolean {
  const chosen = [...(URL.parse(sendsTo)?.searchParams ?? [])].filter(([name]) => CHOOSES_PAGE.test(name))
  return isSignInAddress(sendsTo) || chosen.some(([, value]) => SIGN_IN_WORDS.test(folded(value)))
}

const hasSum = ({ amount, ambiguous }: Money) => amount !== null || ambiguous === true

/** For a page to which Tavra's own user name or password has led. It may well be called "Two-step verification". */
export function purposeOfNext(page: LoginPage): LoginPurpose {
  const { address, title, headings, about, label, money } = page
  const { path } = wordsOfAddress(address)
  const texts = [title, ...headings, label, wordsOfAddress(page.sendsTo).path, path].map(folded)
  if ([...texts, folded(about)].some((text) => DELETE_WORDS.test(text))) return 'delete'
  const hasMoney = hasSum(money) || [...headings, about, label].some(namesAmount)
  return hasMoney || texts.some((text) => MONEY_WORDS.test(text)) ? 'other' : 'sign_in'
}

function wordsOfAddress(address: string) {
  const { hostname = '', pathname = '', search = '', hash = '' } = URL.parse(address) ?? {}
  // An address in an address is escaped twice.
  const plain = (text: string) => decoded(decoded(text))
  const path = plain(pathname + (/^#!?(\/[^?]*)/.exec(hash)?.[1] ?? ''))
  return { path, query: plain(search), place: folded(`${hostname} ${path}`) }
}
