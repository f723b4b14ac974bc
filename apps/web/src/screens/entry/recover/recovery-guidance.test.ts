/*
 * Checks which sentence `recoveryGuidance` gives for an incomplete form, and that a full key
 * passes however it is spaced.
 */
import { encodeRecoveryKey } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { recoveryGuidance } from './recovery-guidance.ts'

/**
 * The content of the key doesn't matter here, since the guidance only counts its symbols.
 */
const recoveryKey = encodeRecoveryKey(new Uint8Array(32).fill(9))
const complete = { email: 'maya@example.org', recoveryKey, password: 'Abcdefghi12!', confirmation: 'Abcdefghi12!' }

// Each row but the last spoils one part of `complete`. The last leaves everything empty, so it
// shows that the e-mail is asked for first.
it.each([
  ['nothing but the e-mail', { ...complete, email: '' }, 'Enter your account email.'],
  [
    'the last symbol of the key',
    { ...complete, recoveryKey: recoveryKey.slice(0, -1) },
    'Enter your full recovery key.',
  ],
  [
    'variety in the password, which a new account could do without',
    { ...complete, password: 'abcdefghijkl' },
    'Choose a new password with at least 12 characters, upper and lower case letters, a number and a symbol.',
  ],
  ['the confirmation', { ...complete, confirmation: '' }, 'Type your new password again to confirm it.'],
  [
    'everything, in the order of the form',
    { email: '', recoveryKey: '', password: '', confirmation: '' },
    'Enter your account email.',
  ],
])('asks for what is missing: %s', (_case, form, sentence) => {
  expect(recoveryGuidance(form)).toBe(sentence)
})

// White space and hyphens are removed before counting, so neither layout changes the length. The
// null e-mail also shows that a vault without an account passes.
it.each([
  ['with spaces in place of hyphens, in lower case', recoveryKey.replaceAll('-', ' ').toLowerCase()],
  ['as the kit lays it out', recoveryKey.replaceAll('-', ' - ')],
])('takes a key typed %s', (_case, typed) => {
  expect(recoveryGuidance({ ...complete, email: null, recoveryKey: typed })).toBeNull()
})
