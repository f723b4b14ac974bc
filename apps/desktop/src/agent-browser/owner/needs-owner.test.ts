/*
 * Runs detectNeedsOwner over a table of small pages and compares the reason it returns, or null.
 * The rows fix where a page's words count, which is on a sign-in path or beside a login form, and
 * which reason wins when two would fit. A captcha found by the probe counts on any path.
 */
import { expect, it } from 'vitest'
import { detectNeedsOwner } from './needs-owner.ts'

/**
 * Even an empty login object is truthy, so the words are read although "/" is no sign-in path.
 */
const login = { login: {}, otp: null, captcha: false }

// In the row of blanks, "we sent" is followed by 19,993 blanks, which the pattern must run through
// before it fails.
it.each([
  ['a captcha widget anywhere', { path: '/shop', probe: { captcha: true } }, 'captcha'],
  ['captcha words on an ordinary page', { path: '/shop', text: 'How a captcha works' }, null],
  ['captcha words beside a login form', { path: '/', text: 'I’m not a robot', probe: login }, 'captcha'],
  ['captcha words before passkey words', { path: '/login', text: 'Use a passkey or solve the captcha' }, 'captcha'],
  ['a fingerprint on a login page', { path: '/login', text: 'Use your fingerprint' }, 'passkey'],
  ['passkey words inside another word', { path: '/login', text: 'biometrically' }, null],
  ['a code by mail', { path: '/signin', text: 'We sent you a code' }, 'new_device'],
  ['a sentence over two lines', { path: '/auth', text: 'Check your\n  inbox' }, 'new_device'],
  ['an expired session', { path: '/account/session-expired', text: 'We sent you a code' }, 'new_device'],
  ['a path that only begins like one', { path: '/sessions', text: 'We sent you a code' }, null],
  ['the settings of account security', { path: '/settings/security', text: 'Passkeys' }, null],
  ['another such path', { path: '/authorize', text: 'We sent you a code' }, null],
  ['words far down the page', { path: '/login', text: `${' '.repeat(20_000)}captcha` }, null],
  ['a page of blanks', { path: '/login', text: 'we sent'.padEnd(20_000) }, null],
  ['nothing at all', {}, null],
])('%s: %j', (_what, page, reason) => {
  expect(detectNeedsOwner(page)).toBe(reason)
})
