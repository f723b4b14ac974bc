/*
 * Checks which audit rows are kept and which are refused. Both tables start from one good row and
 * change a single field, so a result can be traced to that field.
 */
import { expect, it } from 'vitest'
import { type BrowserAuditRow, createBrowserAudit, validateAuditEntry } from './browser-audit.ts'

const row = {
  sessionId: 'session-1',
  grantId: 'tb_1',
  agentId: 'owner-started',
  runId: 'session-1',
  purpose: 'Order 😀 paper',
  site: 'shop.example',
  actionClass: 'read',
  outcome: 'allowed',
} as const

// The emoji takes two UTF-16 units, so this purpose has a length of 400 but still counts as 200
// characters.
it.each<[string, Partial<BrowserAuditRow>]>([
  ['a host with a port', { site: '127.0.0.1:4010' }],
  ['an IPv6 address', { site: '[::1]:4010' }],
  ['a host with an underscore', { site: 'my_shop.example' }],
  ['no site', { site: 'unknown' }],
  ['an action of no class', { actionClass: 'unknown' }],
  ['200 characters of two units each', { purpose: '😀'.repeat(200) }],
])('keeps a row with %s', (_what, change) => {
  const audit = createBrowserAudit({ clock: () => 5 })
  expect(audit.record({ ...row, ...change })).toBe(true)
  expect(audit.rows()).toEqual([{ ...row, ...change, at: 5 }])
})

// An extra field makes ten keys instead of nine. An undefined runId keeps the count at nine, so
// there the check of the value must refuse it.
it.each([
  ['another field', { label: 'Pay' }],
  ['a missing field', { runId: undefined }],
  ['no time', { at: 0 }],
  ['a line break in its purpose', { purpose: 'a\nb' }],
  ['201 characters of purpose', { purpose: 'x'.repeat(201) }],
  ['a path', { site: 'shop.example/cart' }],
  ['a class that is none', { actionClass: 'approve' }],
  ['an outcome that is none', { outcome: 'denied' }],
  ['a list as class', { actionClass: ['read'] }],
])('refuses a row with %s', (_what, change) => {
  expect(validateAuditEntry({ at: 5, ...row })).toBe(true)
  expect(validateAuditEntry({ at: 5, ...row, ...change })).toBe(false)
})

it('refuses a field that the row only inherits', () => {
  const { site, ...rest } = { at: 5, ...row }
  // The extra field brings the own keys back to nine, so the count passes and only the check for
  // an own site can refuse the row.
  expect(validateAuditEntry(Object.assign(Object.create({ site }), { ...rest, other: 1 }))).toBe(false)
})
