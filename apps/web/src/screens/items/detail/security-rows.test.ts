/*
 * Checks the rows that `securityRows` makes from hand-made payloads and password states, without
 * rendering anything. The table looks at the first row only, which is about the password whenever
 * there is such a row.
 */
import type { ItemPayload } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { securityRows } from './security-rows.ts'

const known = { issues: [], isPending: false }
/**
 * Differs from `known` only in the unfinished check, which is what holds back "Strong password".
 */
const pending = { issues: [], isPending: true }
const hourAgo = new Date(Date.now() - 3_600_000).toISOString()

// In the pinned case `updatedAt` is now, yet the age stays 1h because `secretChangedAt` goes
// first. The bad password is pending too, but has issues, so its row shows at once, with the
// unknown issue under its raw name.
it.each<[string, ItemPayload, Parameters<typeof securityRows>[1], string[]]>([
  ['a good password', { password: 'x', updatedAt: hourAgo }, known, ['good', 'Strong password', 'Last changed 1h ago']],
  [
    'a good password of an item that was pinned since',
    { password: 'x', createdAt: '2020', secretChangedAt: hourAgo, updatedAt: new Date().toISOString(), pinned: true },
    known,
    ['good', 'Strong password', 'Last changed 1h ago'],
  ],
  ['a good password without a date', { password: 'x' }, known, ['good', 'Strong password', 'Checked on this device']],
  [
    'a bad password',
    { password: 'x' },
    { issues: ['short', 'insecure_url', 'from_a_newer_client'], isPending: true },
    ['warn', 'Short password · Website uses http · from_a_newer_client', 'Checked on this device'],
  ],
  [
    'a passkey alone',
    { password: '', passkeys: [{ rpId: 'bank.example' }, {}] },
    pending,
    ['good', 'Passkey saved', '2 for bank.example'],
  ],
  ['neither a password nor a passkey', {}, pending, ['warn', 'No password saved', 'Add one, or use a passkey']],
])('begins with %s', (_case, payload, password, [state, title, detail]) => {
  expect(securityRows(payload, password)[0]).toEqual({ subject: 'password', state, title, detail })
})

it('calls no password strong before the check has finished', () => {
  const rows = securityRows({ password: 'x', totpSecret: 'GEZDGNBV' }, pending)
  // The password row is missing altogether here, not idle. Recovery is good because the third
  // argument defaults to true.
  expect(rows.map(({ subject, state }) => [subject, state])).toEqual([
    ['recovery', 'good'],
    ['one-time code', 'good'],
    ['breaches', 'idle'],
  ])
})

it('never says that a recovery key is set up which may not work', () => {
  const recovery = securityRows({ password: 'x' }, known, false).find(({ subject }) => subject === 'recovery')
  expect(recovery).toMatchObject({ state: 'warn', title: 'No confirmed recovery key' })
})
