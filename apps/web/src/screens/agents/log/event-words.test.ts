/*
 * Checks how verbOfEvent words a failed use of a grant, depending on the detail.
 */
import { expect, it } from 'vitest'
import { verbOfEvent } from './event-words.ts'

// Only an exact limit code or a missing detail speaks of a limit. The two not_tried details are
// known by their beginning, so text may follow.
it.each([
  ['agent_velocity_paused', 'was refused (limit reached)'],
  ['approval required; source {"kind":"shield"}', 'had to ask first'],
  ['passport_never; source {"kind":"none"}', 'was refused'],
  ['not_tried_after_many_refusals; more', 'was refused too often and had to wait'],
  ['not_tried_after_many_uses; more', 'did too much within a day and had to wait'],
  [null, 'was refused (limit reached)'],
])('speaks of a limit only where one was reached: %s', (detail, words) => {
  expect(verbOfEvent({ eventType: 'grant.consume_failed', detail })).toBe(words)
})
