/*
 * Pins the words for both kinds of request, the countdown, and the sentence after each answer.
 * Objects are matched in part, so a field that no row names, such as the tone, isn't checked.
 */
import type { ShieldRequest } from '@orvane-tavra/desktop-bridge'
import { expect, it } from 'vitest'
import { at, NOW } from '../test/shield-records.ts'
import { countdownText, requestOutcome, requestSummary } from './request-summary.ts'

const dollars = { kind: 'usd', amount: 5 } as const
const calls = { kind: 'requests', amount: 200 } as const
const ask: ShieldRequest = {
  ...{ id: 'request', kind: 'ask', app: 'codex', provider: 'openai', model: 'gpt-5-codex' },
  ...{ expiresAt: at(271_000), spentToday: 31, dailyCap: calls },
}
const limit: ShieldRequest = { ...ask, kind: 'limit', app: 'orvane-code', dailyCap: dollars }

it('asks whether an app may use a provider', () => {
  // The request ends 271 seconds after now, which is 4 times 60 and 31 more, hence 4:31.
  expect(requestSummary(ask, NOW)).toMatchObject({
    eyebrow: 'Waiting for you · 4:31',
    title: 'Codex wants to use OpenAI',
    model: 'gpt-5-codex',
    why: "Codex's ticket says Ask for OpenAI",
    spent: '31 calls of its 200 calls cap',
  })
  expect(requestSummary({ ...ask, model: null }, NOW)).toMatchObject({ model: '—' })
})

// The offer keeps the unit of the cap and doubles its amount, so 200 calls become 400 calls.
it.each([
  [dollars, 'Orvane Code reached its $5.00 daily cap', { kind: 'usd', amount: 10 }],
  [calls, 'Orvane Code reached its 200 calls daily cap', { kind: 'requests', amount: 400 }],
])('offers to double a cap that was reached: %j', (dailyCap, title, raiseTo) => {
  expect(requestSummary({ ...limit, dailyCap }, NOW)).toMatchObject({ title, raiseTo })
})

// 9.4 seconds round to 9 and are padded to two digits. A time already past stays at zero.
it.each([
  [60_000, '1:00'],
  [9_400, '0:09'],
  [-60_000, '0:00'],
])('counts down %d ms as %s', (left, text) => {
  expect(countdownText(at(left), NOW)).toBe(text)
})

// Each answer is paired with the kind of request that offers it. "raise" names both the doubled
// cap and the one that returns.
it.each([
  ['once', ask, 'ALLOWED', 'Allowed once. tavra will ask again next time.'],
  ['always', ask, 'ALWAYS', 'Codex can now use OpenAI without asking.'],
  ['deny', ask, 'DENIED', 'Denied. Codex was told tavra refused the call.'],
  ['keep', limit, 'KEPT', 'Limit kept. Orvane Code can try again after midnight UTC.'],
  ['raise', limit, 'RAISED', 'Orvane Code can spend up to $10.00 today. Back to $5.00 at midnight UTC.'],
] as const)('says what the answer "%s" has done', (answer, request, tag, sentence) => {
  expect(requestOutcome(answer, request)).toMatchObject({ tag, sentence })
})
