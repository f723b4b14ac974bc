/** Looks for what a sign-in asks for: a user name, a password, a code, or a proof that no program is at work. */

import { SIGN_IN_WORDS } from '../../words/sign-in-words.ts'
import { folded } from '../../words/word-list.ts'
import type { PageProbe } from '../page-answers.ts'
import { pageUrl, resolve } from './addresses.ts'
import { allOf, filled, idOf, isBefore, isDisabled, isTypeable, isVisible } from './elements.ts'
import { aboutOf, headingsOf } from './form-texts.ts'
import { formInfo, formOf, sendingOf } from './forms.ts'
import { attribute, call, lower, namesOf, read } from './members.ts'
import type { Element, PageDocument } from './page-types.ts'
import { labelOf } from './texts.ts'

declare const document: PageDocument

const CODE_NAME = /otp|totp|2fa|mfa|verification|authenticator|security.?code|auth.?code/i
/** In a field's name, hint or label. */
const USER_NAME =
  /user|e.?mail|e.?post|correo|login|account|konto|cuenta|compte|kennung|benutzer|kund|identif|utilisateur|usu[aá]rio|utente|gebruiker|anv[aä]ndar|bruger|bruker|member|nummer|n[uú]mero|number|u[zż]ytkownik|u[zž]ivatel|kullan[iı]c[iı]|логин|почт|пользовател|ユーザ|メール|会員|ログイン|用户|用戶|账号|帳號|邮箱|手机|아이디|이메일|البريد|משתמש/i
/** Such a button shows the password, or helps who has forgotten it. */
const PASSWORD_BUTTON =
  /pass|kennwort|contrase|senha|wachtwoord|l[oö]senord|adgangskode|salasana|has[lł]|heslo|jelsz|parol|[sş]ifre|парол|パスワード|密码|密碼|비밀번호|سر|סיסמ|^(?:show|hide|anzeigen|afficher|voir|mostrar|ver|mostra|toon|visa|vis|表示|显示|보기)$/i
const CAPTCHA_SRC = /recaptcha|hcaptcha|turnstile|arkoselabs|funcaptcha|geetest|challenges\.cloudflare\.com/i
const CAPTCHA_WIDGET = '.g-recaptcha, .h-captcha, .cf-turnstile, [data-sitekey]'

export function probe(): PageProbe {
  const inputs = allOf('input').filter(isVisible)
  const passwords = inputs.filter(isAskedPassword)
  const unfilled = passwords.filter((input) => !filled.has(input))
  const password = unfilled.find((input) => !isForNewAccount(input)) ?? unfilled[0] ?? passwords[0]
  const passwordsUser = password && userNameFor(password)
  const code = inputs.find(isCode)
  const isCertain = (input: Element) => /(?:^|\s)username(?:\s|$)/.test(lower(input, 'autocomplete'))
  const plain = password || code ? [] : inputs.filter(isPlain)
  const userName = plain.find(isCertain) ?? plain.find(isForUserName)
  const asked = (input: Element | undefined) =>
    input ? { inputId: idOf(input), submitId: submitIdFor(input), filled: filled.has(input) } : null
  const field = password ?? code ?? userName
  const frames = [...call(document, 'querySelectorAll', 'iframe')]
  return {
    login: password
      ? {
          passwordId: idOf(password),
          usernameId: passwordsUser ? idOf(passwordsUser) : null,
          hasUserName: !!passwordsUser && saysUserName(passwordsUser),
          submitId: submitIdFor(password),
          passwordFilled: filled.has(password),
        }
      : null,
    otp: asked(code),
    userName: userName ? { ...asked(userName)!, isCertain: isCertain(userName) } : null,
    sendsTo: field ? targetOf(field) : '',
    frame: password || code ? null : (frames.filter(isVisible).map(asksIn).find(Boolean) ?? null),
    about: field ? aboutOf(field) : '',
    headings: field ? headingsOf(field) : [],
    captcha:
      frames.some((frame) => CAPTCHA_SRC.test(attribute(frame, 'src'))) ||
      call(document, 'querySelector', CAPTCHA_WIDGET) !== null,
  }
}

/** Returns where the form of a field is sent. Where it names no address of its own, the query is that of whoever led here. */
function targetOf(field: Element): string {
  const form = formOf(field)
  if (!form) return ''
  const button = submitFor(field) ?? form
  const isOwn = call(form, 'matches', '[action]') || call(button, 'matches', '[formaction]')
  return isOwn ? (sendingOf(button, form).url?.href ?? '') : pageUrl()
}

/** Settings show a password that is theirs. Nobody is asked for it. */
const isAskedPassword = (input: Element) =>
  input.type === 'password' && (filled.has(input) || !read(input, 'defaultValue'))

/** Returns the address of a frame in which somebody is asked for a password, as far as that can be seen from here. */
function asksIn(frame: Element): string | null {
  const address = resolve(attribute(frame, 'src'))?.href ?? ''
  const inner = read(frame, 'contentDocument')
  // The frame of another site keeps its page to itself.
  if (!inner) return SIGN_IN_WORDS.test(folded(attribute(frame, 'title'))) ? address : null
  const inputs = [...call(inner, 'querySelectorAll', 'input')]
  return inputs.some((input) => isAskedPassword(input) && isVisible(input)) ? address : null
}

const scopeOf = (field: Element) => read(field, 'form') ?? call(field, 'getRootNode')

function submitFor(field: Element): Element | undefined {
  const buttons = call(scopeOf(field), 'querySelectorAll', 'button, input[type="submit"], input[type="image"]')
  const isSubmit = (button: Element) =>
    !['button', 'reset'].includes(lower(button, 'type')) && isVisible(button) && !isDisabled(button)
  /** The higher, the less it looks like the one that sends the form. */
  function doubt(button: Element): number {
    const isToggle = call(button, 'matches', '[aria-pressed], [aria-controls]')
    const isUnsaid = lower(button, 'type') !== 'submit'
    return (
      (isToggle || PASSWORD_BUTTON.test(labelOf(button)) ? 4 : 0) +
      (isBefore(field, button) ? 0 : 2) +
      (isUnsaid ? 1 : 0)
    )
  }
  return [...buttons].filter(isSubmit).sort((one, other) => doubt(one) - doubt(other))[0]
}

function submitIdFor(field: Element): string | null {
  const button = submitFor(field)
  return button ? idOf(button) : null
}

const isPlain = (input: Element) => ['text', 'email', 'tel', ''].includes(lower(input, 'type'))
const isForUserName = (input: Element) =>
  /user|email|login|mail/i.test(`${namesOf(input)} ${attribute(input, 'autocomplete')}`)
const saysUserName = (input: Element) =>
  lower(input, 'type') === 'email' ||
  USER_NAME.test(`${namesOf(input)} ${attribute(input, 'autocomplete')} ${labelOf(input)}`)

function userNameFor(password: Element): Element | undefined {
  const isCandidate = (input: Element) =>
    input !== password && isPlain(input) && isVisible(input) && call(input, 'matches', ':read-write')
  const candidates = [...call(scopeOf(password), 'querySelectorAll', 'input')].filter(isCandidate)
  return candidates.find(isForUserName) ?? candidates.find(saysUserName) ?? candidates[0]
}

function isCode(input: Element): boolean {
  if (!isTypeable(input)) return false
  if (lower(input, 'autocomplete').includes('one-time-code')) return true
  if (input.type === 'password' || input.maxLength! > 8) return false
  return CODE_NAME.test(`${namesOf(input)} ${labelOf(input)}`)
}

/** Where a page can also make a new account, that form is another one. */
function isForNewAccount(password: Element): boolean {
  const form = formInfo(password)
  return lower(password, 'autocomplete').includes('new-password') || (form?.passwordCount ?? 0) > 1
}
