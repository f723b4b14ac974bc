/**
 * Puts one click or one typed text into a class of actions.
 *
 * What is judged has been read from the live page, so the agent can't relabel it. But pages label badly, or lie. So the
 * order is cautious: deletions and security first, then payments, then sending. Only a short list of harmless labels is
 * `read` or `form_fill`; the rest is `unknown`, and the owner is asked. A click that sends a change always is, unless it fills
 * a basket or only searches. So is one on a page with a socket, which can send anything past the gate. What the page shows to be
 * a payment is one, whatever its button says.
 */
import type { ActionClass } from '@orvane-tavra/desktop-bridge'
import type { JudgedClass } from '../rules/action-rules.ts'
import {
  BASKET_PLACES,
  BASKET_WORDS,
  CARD_FIELD_NAMES,
  DAILY_PLACES,
  DELETE_PATH,
  DELETE_WORDS,
  FILL_SUBMIT_WORDS,
  isSensitivePath,
  KEPT_THINGS,
  LAST_LINK_DEEDS,
  LINK_DEEDS,
  LOGIN_WORDS,
  LOGOUT_WORDS,
  PAY_WORDS,
  PAYMENT_PATH,
  PLAIN_WORDS,
  READ_WORDS,
  RISKY_LABEL,
  SEARCH_WORDS,
  SECURITY_PATH,
  SECURITY_WORDS,
  SEND_WORDS,
  STEP_WORDS,
  TAKE_OUT_WORDS,
} from '../words/action-words.ts'
import { folded, isOnly } from '../words/word-list.ts'
import { mayAct, onlyShows } from './acting-address.ts'

// biome-ignore format: a list of words
const PLAIN_INPUTS = [
  'checkbox', 'radio', 'range', 'color', 'date', 'time', 'number', 'text', 'search', 'email', 'tel', 'url',
]
const PLAIN_CONTROLS = ['select', 'option', 'textarea']
const MENU_ROLES = ['tab', 'menuitem', 'link']
const RANK: Partial<Record<JudgedClass, number>> = { delete: 3, account_security: 2, pay_buy: 1 }

type Judged = ReturnType<typeof readDescriptor>

/** Never throws: what is missing in the description, or has another type, counts as empty. */
export function classifyAction(descriptor: unknown): JudgedClass {
  const { kind } = record(descriptor)
  if (kind === 'navigate') return 'read'
  const action = readDescriptor(descriptor)
  if (kind === 'type') return classOfTyping(action)
  if (kind !== 'click') return 'unknown'

  const actionClass = classOfSending(action)
  if (action.showsKeys && !action.isLink && actionClass !== 'delete') return 'account_security'
  // A link that costs something says so itself.
  const isPayment = action.pays && !action.isLink && ['send_post', 'unknown'].includes(actionClass)
  return isPayment ? 'pay_buy' : actionClass
}

/** With what the click sends in sight. */
function classOfSending(action: Judged): JudgedClass {
  const actionClass = classOfClick(action)
  if (actionClass !== 'read' && actionClass !== 'form_fill') return actionClass
  if ((!action.isContent && RISKY_LABEL.test(action.label)) || isRiskyAddress(action)) return 'unknown'
  if (!action.sendsChange && !(action.hasSocket && mayUseSocket(action))) return actionClass
  // "Save" can share a folder with somebody, and "Continue" close an account.
  return BASKET_WORDS.test(action.label) || isSearch(action.label) ? 'form_fill' : 'unknown'
}

/** All but what leads elsewhere, shows more of the page, or puts the cursor into a field. */
function mayUseSocket({ tag, type, label, isLink, opens }: Judged): boolean {
  if (isLink || opens) return false
  if (['checkbox', 'radio'].includes(type)) return true
  const isField = PLAIN_CONTROLS.includes(tag) || (tag === 'input' && PLAIN_INPUTS.includes(type))
  return !isField && (!isHarmless(label, READ_WORDS) || STEP_WORDS.test(label))
}

function isSearch(label: string): boolean {
  return SEARCH_WORDS.test(label) && isOnly(label, SEARCH_WORDS, DAILY_PLACES, PLAIN_WORDS)
}

function isRiskyAddress({ hrefFull, isLink, isByPeople }: Judged): boolean {
  // Somebody can write a link into a message that does more for whoever follows it.
  const isOffered = !isLink || !isByPeople || !hrefFull.includes('?') || onlyShows(hrefFull)
  return hrefFull !== '' && (mayAct(hrefFull) || !isOffered)
}

function classOfTyping({ label, field, form, pagePath, addressClass }: Judged): JudgedClass {
  const says = (words: RegExp) => words.test(label) || words.test(field.name)
  if (field.type === 'password' || /new-password|current-password|one-time-code/.test(field.autocomplete)) {
    return 'account_security'
  }
  if (field.isProtected) return 'account_security'
  if (/(?:^|\s)cc-/.test(field.autocomplete) || CARD_FIELD_NAMES.test(field.name)) return 'pay_buy'
  if (field.type === 'file' || field.type === 'hidden') return 'unknown'
  if (addressClass) return addressClass
  if (says(DELETE_WORDS)) return 'delete'
  if (says(SECURITY_WORDS)) return 'account_security'
  if (says(PAY_WORDS)) return 'pay_buy'
  if (form.hasPayment) return 'pay_buy'
  if (form.setsPassword) return 'account_security'
  if (isSensitivePath(pagePath) && !READ_WORDS.test(label)) return 'unknown'
  return 'form_fill'
}

function classOfClick(action: Judged): JudgedClass {
  const { label, hasLabel, tag, type, role, isLink, href, hrefFull, form, pagePath, addressClass, isItem, isContent } =
    action
  const says = (words: RegExp) => !isContent && words.test(label)
  if (addressClass) {
    const labelClass = says(DELETE_WORDS) ? 'delete' : says(SECURITY_WORDS) ? 'account_security' : 'unknown'
    return (RANK[labelClass] ?? 0) > (RANK[addressClass] ?? 0) ? labelClass : addressClass
  }
  if (says(DELETE_WORDS)) return takesOutOfBasket(action) ? 'unknown' : 'delete'
  if (says(SECURITY_WORDS) || form.setsPassword) return 'account_security'
  if (form.hasOneTimeCode && !says(LOGIN_WORDS)) return 'account_security'
  if (isLink && isSensitivePath(href) && !isItem) return 'unknown'
  if (form.hasPayment || (says(PAY_WORDS) && !(isLink && says(DAILY_PLACES)))) return 'pay_buy'
  if ((tag === 'input' && PLAIN_INPUTS.includes(type)) || PLAIN_CONTROLS.includes(tag)) return 'form_fill'
  if (says(LOGOUT_WORDS)) return 'unknown'
  if (says(SEND_WORDS) && !isItem) return 'send_post'
  if (isLink && !isContent && namesDeed(label)) return 'unknown'
  if (isLink) return href && hasLabel && !/^\s*javascript:/i.test(hrefFull) ? 'read' : 'unknown'
  if (says(LOGIN_WORDS)) return form.isSmallLogin ? 'form_fill' : 'unknown'
  if (BASKET_WORDS.test(label)) return 'form_fill'
  // It only opens an address, which the agent could do as well.
  if (form.method === 'get' && form.fieldCount <= 1 && hrefFull && !action.leadsHere) return 'read'
  if (action.opens || isHarmless(label, READ_WORDS)) return 'read'
  if (MENU_ROLES.includes(role)) return 'unknown'
  const isSensitive = isSensitivePath(pagePath) || isSensitivePath(form.action)
  return isHarmless(label, FILL_SUBMIT_WORDS) && !isSensitive ? 'form_fill' : 'unknown'
}

/** Whether the label of a link names something to do, as "End contract" does. Longer ones are titles. */
export function namesDeed(text: string): boolean {
  const label = folded(text)
  if (label.split(' ').filter((word) => /\D/.test(word)).length > 4) return false
  if (isHarmless(label, READ_WORDS) && !RISKY_LABEL.test(label)) return false
  const last = LAST_LINK_DEEDS.exec(label)
  const beginsWithDeed = [LINK_DEEDS, RISKY_LABEL].some((words) => words.exec(label)?.index === 0)
  return beginsWithDeed || (last !== null && label.endsWith(last[0]))
}

function takesOutOfBasket({ label, pagePath }: Judged): boolean {
  return BASKET_PLACES.test(folded(pagePath)) && TAKE_OUT_WORDS.test(label) && !KEPT_THINGS.test(label)
}

/** "Close" is, and "Close the deal" isn't: no other word may stand beside those that are known. */
function isHarmless(label: string, words: RegExp): boolean {
  return words.test(label) && isOnly(label, words, READ_WORDS, FILL_SUBMIT_WORDS, DAILY_PLACES, PLAIN_WORDS, /\d+/)
}

/** Returns the class that the addresses speak for: those of the page, the link and the form. */
export function classOfAddresses(addresses: string[]): ActionClass | null {
  const isOn = (path: RegExp) => addresses.some((address) => path.test(address))
  if (isOn(DELETE_PATH)) return 'delete'
  if (isOn(SECURITY_PATH)) return 'account_security'
  return isOn(PAYMENT_PATH) ? 'pay_buy' : null
}

/**
 * A message or a product has its own words for a name, such as "Please remove the old sofa" or "Trash bags 50 l". They tell
 * nothing of the link. Whatever it says, the gate lets it load its address and change nothing.
 */
const ONE_OF_MANY = /^[^?#]*\/[\w.-]*\d[\w.-]*\/?(?:[?#]|$)|[?&][\w-]+=\d+(?:[&#]|$)/
const TITLE_IN_PATH = /^[^?#]*\/[\w%]+(?:-[\w%]+){4,}\/?(?:[?#]|$)/
const isTitle = (label: string) => label.split(' ').length > 3

function readDescriptor(descriptor: unknown) {
  const element = record(descriptor)
  const form = record(element.form)
  const field = record(element.field)
  const pagePath = lower(record(element.page).path)
  const href = lower(element.href)
  const action = lower(form.action)
  const passwordCount = Number(form.passwordCount ?? 0)
  const label = folded(text(element.label))
  /** A link that stays on its page does what a script makes of it. */
  const leadsHere = element.leadsHere === true
  const isLink = lower(element.tag) === 'a' && !leadsHere
  const isItem = isLink && ONE_OF_MANY.test(href) && [folded(href), label].some((words) => DAILY_PLACES.test(words))
  return {
    tag: lower(element.tag),
    type: lower(element.type),
    role: lower(element.role),
    label,
    /** Folded, a label of signs alone is empty. */
    hasLabel: text(element.label) !== '',
    isLink,
    isItem,
    isContent:
      isLink && isTitle(label) && [ONE_OF_MANY, TITLE_IN_PATH].some((form) => form.test(text(element.hrefFull))),
    leadsHere,
    opens: element.opens === true,
    hasSocket: element.hasSocket === true,
    isByPeople: element.isByPeople === true,
    showsKeys: element.showsKeys === true,
    href,
    hrefFull: text(element.hrefFull),
    sendsChange: Boolean(element.submit),
    pays: record(element.money).pays === true,
    pagePath,
    addressClass: classOfAddresses([pagePath, href, action].filter(Boolean)),
    field: {
      type: lower(field.type),
      autocomplete: lower(field.autocomplete),
      name: folded(text(field.name)),
      isProtected: field.protected === true,
    },
    form: {
      action,
      method: lower(form.method),
      fieldCount: Number(form.fieldCount ?? 0),
      hasPayment: form.hasPayment === true,
      hasOneTimeCode: form.hasOneTimeCode === true,
      setsPassword: form.hasNewPassword === true || passwordCount >= 2,
      isSmallLogin: passwordCount === 1 && Number(form.fieldCount) <= 4,
    },
  }
}

function record(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function lower(value: unknown): string {
  return text(value).toLowerCase()
}
