/**
 * When a page wants something of the owner herself.
 *
 * A page's words are weak signs, so they count only where somebody signs in, and nothing of them is kept but the reason.
 * The agent hears one fixed sentence for each reason.
 */

export const NEEDS_OWNER_TEXT = Object.freeze({
  captcha:
    "The site is showing a captcha. Tavra can't solve it for your agent. Open the Tavra browser on your PC, solve it, then say you're done.",
  passkey:
    "The site wants a passkey or security key. Tavra can't use one for your agent. Approve it on your PC, then say you're done.",
  new_device:
    "The site is checking that it's really you signing in from a new device. Complete that check on your PC, then say you're done.",
  two_factor_code:
    "The site wants a verification code and this login has no authenticator code saved in Tavra. Complete it on your PC, then say you're done.",
  sign_in_failed:
    "Tavra tried the saved login and the site didn't accept it. Check the saved login, or sign in on your PC, then say you're done.",
  sign_in_unsupported:
    "Tavra couldn't find a sign-in form it can fill safely on this page. Sign in on your PC, then say you're done.",
  password_again:
    "The site wants the password for something other than signing in. Tavra doesn't type it there. If you want this, do it on your PC, then say you're done.",
  password_unsure:
    "The site wants the password, and Tavra isn't sure what for. If you want this, do it on your PC, then say you're done.",
  code_again:
    "The site wants a code, maybe for something other than signing in. Tavra doesn't type it there. If you want this, do it on your PC, then say you're done.",
  way_stopped:
    "The site has received what was sent, but Tavra has stopped its page on the way on, since that could change something else. Look at it on your PC, then say you're done.",
  no_saved_login:
    "The site is asking to sign in and this session has no saved login. Sign in on your PC in the Tavra browser, then say you're done.",
})

export type NeedsOwnerReason = keyof typeof NEEDS_OWNER_TEXT

/** What is looked at: the page's text, its path, and what the page controller has found there. */
export interface PageSigns {
  text?: string
  path?: string
  probe?: { login?: unknown; otp?: unknown; captcha?: boolean } | null
}

const READ_LENGTH = 20_000

const SIGN_IN_PATH =
  /(?:^|\/)(?:log.?in|sign.?in|auth|verify|verification|challenge|two.?factor|2fa|mfa|security|checkpoint|session)(?=$|[/_.-])/i

/** Below it, words such as "passkey" name what can be changed there. */
const SETTINGS_PATH = /(?:^|\/)settings?\//i

const CAPTCHA_WORDS = anyOf(
  'captcha',
  "i['’]?m not a robot",
  'verify (?:that )?(?:you are )?(?:a )?human',
  'are you a human',
  "prove you['’]?re (?:not a robot|human)",
)
const PASSKEY_WORDS = anyOf(
  'passkeys?',
  'security key',
  'touch id',
  'face id',
  'windows hello',
  'use your fingerprint',
  'biometric',
)
const NEW_DEVICE_WORDS = anyOf(
  'new device',
  'unrecogni[sz]ed (?:device|browser|sign.?in)',
  'unusual (?:sign.?in|activity|login)',
  'suspicious (?:activity|sign.?in|login)',
  "(?:verify|confirm) it['’]?s you",
  'confirm this was you',
  'we sent (?:you )?(?:an? )?(?:code|link|email|text)',
  'check your (?:email|phone|inbox)',
  'approve (?:(?:this|the) )?(?:sign.?in|login)',
  'approve on your (?:phone|device)',
)

export function detectNeedsOwner({ text = '', path = '', probe }: PageSigns): NeedsOwnerReason | null {
  if (probe?.captcha) return 'captcha'
  const isSignInPath = SIGN_IN_PATH.test(path) && !SETTINGS_PATH.test(path)
  if (!probe?.login && !probe?.otp && !isSignInPath) return null
  const words = text.slice(0, READ_LENGTH)
  if (CAPTCHA_WORDS.test(words)) return 'captcha'
  if (PASSKEY_WORDS.test(words)) return 'passkey'
  return NEW_DEVICE_WORDS.test(words) ? 'new_device' : null
}

/** Whole words, in any case. A page may break its lines anywhere between them. */
function anyOf(...phrases: string[]): RegExp {
  return new RegExp(`\\b(?:${phrases.join('|').replaceAll(' ', '\\s+')})\\b`, 'i')
}
