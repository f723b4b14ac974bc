/**
 * Whether a button signs in.
 *
 * A password field also stands above "Delete my account" or "Send money", and Tavra must never press those. So the button is
 * judged like a click of the agent before anything is typed, and whatever isn't plainly a sign-in is the owner's.
 */
import { folded, hasWord, LOGIN_WORDS } from '../classifier/action-words.ts'
import { classifyAction } from '../classifier/classify-action.ts'
import type { ElementDescriptor } from '../page/page-answers.ts'

const SIGN_IN_PATH = /(?:^|\/)(?:(?:log|sign).?in|sessions\/new)(?=$|[/_.-])/i
const SIGN_IN_WORDS = ['sign in', 'log in', 'login', 'signin']

export function isSignInButton(button: ElementDescriptor): boolean {
  if (button.form?.passwordCount !== 1 || classifyAction(button) !== 'form_fill') return false
  const label = folded(button.label)
  return hasWord(label, LOGIN_WORDS) || (label === 'continue' && SIGN_IN_PATH.test(button.page.path))
}

/**
 * For a page that asks for a password at an address such as `/settings/password` or `/login/password`. The second is for
 * signing in, whatever the language of its button.
 */
export function isPlainSignIn(address: string, label: string): boolean {
  return SIGN_IN_PATH.test(address) || hasWord(folded(label), SIGN_IN_WORDS)
}

/** Pages for a forgotten password often stand below this one. */
const SIGN_IN_PAGE = /(?:^|\/)(?:log|sign).?in(?:\.\w+|\/)?$/i
const SIGN_IN_LABELS = ['next', 'continue', ...SIGN_IN_WORDS]

/** For a form that asks for the user name alone, or also whether to remember it. The next page asks for the password. */
export function isUserNameButton(button: ElementDescriptor): boolean {
  const { fieldCount = 0, passwordCount = 0 } = button.form ?? {}
  return (
    fieldCount <= 2 &&
    passwordCount === 0 &&
    SIGN_IN_PAGE.test(button.page.path) &&
    SIGN_IN_LABELS.includes(folded(button.label)) &&
    ['form_fill', 'unknown'].includes(classifyAction(button))
  )
}

/** For the page that follows Tavra's own sign-in. What a form with a code in it is called says little. */
export function isCodeButton(button: ElementDescriptor): boolean {
  const actionClass = classifyAction(button)
  return button.form?.passwordCount === 0 && !['delete', 'pay_buy', 'send_post'].includes(actionClass)
}
