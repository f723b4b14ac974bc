/*
 * Checks how the snapshot's availability and switch become the words about AI access. Rows are
 * matched in part, so each names just the fields it is about; the last shows that an unavailable
 * desktop app outweighs `accessOn`.
 */
import { expect, it } from 'vitest'
import { accessSummary } from './access-summary.ts'

it.each([
  ['on', { available: true, status: { on: true, accessOn: true } }, { on: true, refused: 0 }],
  ['off without more', { available: true, status: { on: true } }, { on: false, offFor: 'until you turn it back on' }],
  [
    'off for an hour',
    { available: true, status: { on: true, accessOn: false, accessKeepOff: 'hour', refusedSinceOff: 3 } as const },
    { on: false, offFor: 'for the next hour', refused: 3 },
  ],
  ['not known', { available: false, status: { on: true, accessOn: true } }, { on: false, word: '—' }],
])('says how AI access stands when it is %s', (_about, data, summary) => {
  expect(accessSummary(data)).toMatchObject(summary)
})
