/** The sentence by which the owner decides. A page or an agent may have written parts of it, but never its frame. */
import type { ActionDetail, ApprovalRequest, OwnerRequest } from './owner-queue.ts'

const ACTION_PHRASES: Partial<Record<string, string>> = {
  pay_buy: 'make a payment',
  send_post: 'send or post something',
  form_fill: 'fill in a form',
  read: 'read a page',
}

const HAND_OVER_PHRASES: Partial<Record<string, string>> = {
  captcha: 'The site is showing a captcha.',
  passkey: 'The site wants a passkey or security key.',
  new_device: 'The site is checking it is really you.',
  two_factor_code: 'The site wants a verification code Tavra does not have.',
  sign_in_failed: 'The saved login was not accepted.',
  no_saved_login: 'The site is asking to sign in and this session has no saved login.',
  password_again: 'The site wants the password for something other than signing in.',
  password_unsure: 'The site wants the password, and Tavra is not sure what for.',
  code_again: 'The site wants a code, maybe for something other than signing in.',
  way_stopped: 'Tavra has stopped the site on its way on, since that could change something else.',
  sign_in_unsupported: 'Tavra could not find a sign-in form it can fill safely.',
}

const SHOWN_VALUE = 120
const SHOWN_ADDRESS = 120
/** A name, and the account by which the money finds its way. */
const SHOWN_RECIPIENT = 130

export function ownerSentence(request: OwnerRequest): string {
  if (request.kind === 'approve_action') return approvalSentence(request)
  const phrase = HAND_OVER_PHRASES[request.reason] ?? 'Your agent needs you.'
  return `${phrase} Do it in the Tavra browser on this PC, then choose Done.`
}

function approvalSentence({ actionClass, site, detail = {} }: ApprovalRequest): string {
  const { page, what, heading, value, destination, readFrom = [] } = detail
  // Nothing is paid while somebody types.
  const isPaymentForm = actionClass === 'pay_buy' && typeof value === 'string'
  const phrase = isPaymentForm ? 'fill in a payment' : ACTION_PHRASES[actionClass]
  return [
    `Your agent wants to ${phrase ?? 'do something Tavra is not sure about'}`,
    money(detail),
    ` on ${site || 'a site'}`,
    page && `, page ${asWords(page, SHOWN_ADDRESS)}`,
    what && `, pressing "${asWords(what, 80)}"`,
    heading && ` under "${asWords(heading, 100)}"`,
    value && `, typing "${asWords(value, SHOWN_VALUE)}"`,
    destination && `, going to ${asWords(destination, SHOWN_ADDRESS)}`,
    '.',
    // An agent could otherwise hide the rest behind blanks.
    value && value.length > SHOWN_VALUE && ' It types more than is shown here.',
    destination && destination.length > SHOWN_ADDRESS && ' The address is longer than is shown here.',
    readFrom.length > 0 && ` It read from ${readFrom.join(', ')} first.`,
    ' This approves this one action only.',
  ]
    .filter(Boolean)
    .join('')
}

function money({ amount, currency, recipient }: ActionDetail): string {
  if (!amount || !currency) return ''
  const blank = currency.length > 2 ? ' ' : ''
  return ` of ${asWords(`${currency}${blank}${amount}`, 60)}${recipient ? ` to ${asName(recipient)}` : ''}`
}

/** A plain name stands for itself. Whatever else a page gives out for one could pass for a part of the question. */
function asName(text: string): string {
  const name = asWords(text, SHOWN_RECIPIENT)
  return /^(?:[\p{Lu}\d][\p{L}\d'-]*(?: |$))+$/u.test(name) ? name : `"${name}"`
}

/**
 * Returns foreign text so that it can't end its quotation marks, turn the direction of writing or begin another line.
 * Without that, a page could write the rest of the question itself.
 */
function asWords(text: string, maxLength: number): string {
  const words = text.replace(/\s/g, ' ').replace(/["“”„‟″＂❝❞〝〞〟ʺˮ˝״〃\p{Cc}\p{Cf}\p{Cs}]/gu, '')
  // Two single ones look like a double one.
  const unquoted = words.replace(/['‘’`´′]{2,}/g, "'")
  const start = unquoted.replace(/ +/g, ' ').trim().slice(0, maxLength)
  // The cut may have left half a character.
  return start.replace(/[\uD800-\uDBFF]$/, '')
}
