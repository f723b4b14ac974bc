/**
 * What a site wants a login for.
 *
 * Sites ask for the password again before they delete an account, change it or send money, and their button says "Log in"
 * there too. So the page has to show that somebody only signs in, and whatever is in doubt is the owner's.
 */
import { saysSecurity } from '../classifier/account-security.ts'
import { DELETE_WORDS, PAY_WORDS, SECURITY_PATH, SEND_WORDS } from '../classifier/action-words.ts'
import { folded, piecesOf } from '../classifier/word-list.ts'
import type { Money } from '../page/page-answers.ts'
import { plainPath } from '../risk/risky-address.ts'
import { namesAmount } from './amounts.ts'
import {
  ACCOUNT_WORDS,
  CHANGE_WORDS,
  CONFIRM_WORDS,
  CONTACT_WORDS,
  FORGOTTEN_WORDS,
  MONEY_WORDS,
  SIGN_IN_WORDS,
  SIGN_UP_WORDS,
} from './sign-in-words.ts'

const COOKIES = /cookie|クッキー|куки/i

export type LoginPurpose = 'sign_in' | 'delete' | 'account_security' | 'other'

export interface LoginPage {
  /** With its query: many sites say there where the sign-in will lead. */
  address: string
  title: string
  /** Those of the page, and of the form. */
  headings: readonly string[]
  /** What else stands in the form and right before it. */
  about: string
  /** What its button says, and the path to which that leads. */
  label: string
  action: string
  money: Money
}

/** For a page that nothing but its own words shows to be for signing in. */
export function purposeOf(page: LoginPage): LoginPurpose {
  const { title, label, action } = page
  // Nearly every site asks about its cookies first, and says that they can be deleted.
  const headings = page.headings.filter((text) => !COOKIES.test(text))
  const about = page.about
    .split('\n')
    .filter((text) => !COOKIES.test(text))
    .join('\n')
  const { path, query, place } = wordsOfAddress(page.address)
  const says = (words: RegExp, texts: readonly string[]) => texts.some((text) => words.test(folded(text)))
  const all = [title, ...headings, label, action, path, query]
  const deletes = says(DELETE_WORDS, [about])
  if (says(DELETE_WORDS, all) || (deletes && says(ACCOUNT_WORDS, [about]))) return 'delete'

  const isSignInPath = isSignInAddress(page.address)
  if (!isSignInPath && SECURITY_PATH.test(plainPath(path)) && !SIGN_IN_WORDS.test(place)) return 'account_security'
  if (saysSecurity([title, ...headings, query, ...(isSignInPath ? [] : [path])], true)) return 'account_security'
  if (all.some((text) => says(CHANGE_WORDS, [text]) && says(CONTACT_WORDS, [text]))) return 'account_security'

  // A shop may call itself one where people "buy online", beside what the page is for.
  const pieces = piecesOf(title)
  const signIn = pieces.filter((piece) => SIGN_IN_WORDS.test(piece))
  const spoken = [...(signIn.length > 0 || isSignInPath ? signIn : pieces), ...headings, label, action, path, query]
  if (hasMoney(page) || [MONEY_WORDS, CHANGE_WORDS].some((words) => says(words, spoken))) return 'other'
  if (deletes || says(PAY_WORDS, [label]) || says(SEND_WORDS, [label])) return 'other'
  if (says(FORGOTTEN_WORDS, spoken) || says(CONFIRM_WORDS, [...pieces, ...headings, path, query])) return 'other'
  // The form for a new account often stands beside this one.
  const own = [...pieces, ...headings.slice(-1), label, action, path]
  if (own.some((text) => says(SIGN_UP_WORDS, [text]) && !says(SIGN_IN_WORDS, [text]))) return 'other'
  // Buttons say "Log in" under anything. That counts only where no heading speaks of something else than an account.
  const telling = headings.length > 0 && !says(ACCOUNT_WORDS, headings) ? [title, ...headings, query] : all
  return says(SIGN_IN_WORDS, [...telling, about, place]) || path === '/' ? 'sign_in' : 'other'
}

/** Whether the last part of the path says so. */
export function isSignInAddress(address: string): boolean {
  return SIGN_IN_WORDS.test(folded(wordsOfAddress(address).path.split('/').findLast(Boolean) ?? ''))
}

/** For a page to which Tavra's own user name or password has led. It may well be called "Two-step verification". */
export function purposeOfNext(page: LoginPage): LoginPurpose {
  const { address, title, headings, about, label, action } = page
  const { path } = wordsOfAddress(address)
  const texts = [title, ...headings, label, action, path].map(folded)
  if ([...texts, folded(about)].some((text) => DELETE_WORDS.test(text))) return 'delete'
  return hasMoney(page) || texts.some((text) => MONEY_WORDS.test(text)) ? 'other' : 'sign_in'
}

function hasMoney({ money, headings, about, label }: LoginPage): boolean {
  return money.amount !== null || money.ambiguous === true || [...headings, about, label].some(namesAmount)
}

function wordsOfAddress(address: string) {
  const { hostname = '', pathname = '', search = '', hash = '' } = URL.parse(address) ?? {}
  const path = decoded(pathname + (/^#!?(\/[^?]*)/.exec(hash)?.[1] ?? ''))
  return { path, query: decoded(search), place: folded(`${hostname} ${path}`) }
}

/** An address in an address is escaped twice. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(decodeURIComponent(text))
  } catch {
    return text
  }
}
