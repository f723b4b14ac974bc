import { createHash } from 'node:crypto'
import type { SubmitRequest } from '../page/page-answers.ts'
import { NO_FORM, type PlayedElement, type PlayedPage, type PlayedWindow } from './a-played-browser.ts'

export const SHOP = 'https://shop.example'

/** A button's form as the browser sends it, and the press that does so and goes on to the next page. */
export function posting(path: string, body: string, next: string) {
  const submit: SubmitRequest = { method: 'POST', url: SHOP + path, body }
  const request = {
    url: submit.url,
    method: 'POST',
    resourceType: 'mainFrame',
    navigation: true,
    bodyDigest: createHash('sha256').update(body).digest('hex'),
  }
  return {
    submit,
    request,
    press: (window: PlayedWindow) => window.send(request) && window.go(SHOP + next, { isRedirect: true }),
  }
}

const login = { passwordId: 'e2', usernameId: 'e1', hasUserName: true, submitId: 'e3', passwordFilled: false }
const otp = { inputId: 'e1', submitId: 'e3', filled: false }

/** A sign-in form that leads to another page. */
export function loginPage(next = '/home', button: PlayedElement = {}): PlayedPage {
  const { submit, press } = posting('/login', 'all-of-it', next)
  const form = { ...NO_FORM, fieldCount: 2, passwordCount: 1 }
  return { probe: { login }, elements: { e1: {}, e2: {}, e3: { label: 'Sign in', form, submit, press, ...button } } }
}

/** A form that asks for the user name alone. */
export function userNamePage(next: string, button: PlayedElement = {}): PlayedPage {
  const { submit, press } = posting('/who', 'all-of-it', next)
  const form = { ...NO_FORM, fieldCount: 1 }
  return {
    probe: { userName: { ...otp, isCertain: false } },
    elements: { e1: {}, e3: { label: 'Next', form, submit, press, ...button } },
  }
}

export function codePage(next = '/home', button: PlayedElement = {}): PlayedPage {
  const { submit, press } = posting('/code', 'all-of-it', next)
  const form = { ...NO_FORM, fieldCount: 1, hasOneTimeCode: true }
  return { probe: { otp }, elements: { e1: {}, e3: { label: 'Verify', form, submit, press, ...button } } }
}
