/*
 * Checks when formatAgentTime names the year and what it returns for input that is no time.
 */
import { expect, it } from 'vitest'
import { formatAgentTime } from './agent-time.ts'

it('writes a time with its day, and names the year where it is another one', () => {
  const time = new Date(2026, 2, 5, 16, 7).getTime()
  expect(formatAgentTime(time, new Date(2026, 11, 31).getTime())).toMatch(/^5 Mar, 4:07\spm$/)
  // The log keeps its events for as long as the account.
  expect(formatAgentTime(time, new Date(2027, 2, 5).getTime())).toMatch(/^5 Mar 2026, 4:07\spm$/)
})

// null needs care: new Date(null) would be a valid time in 1970.
it.each(['yesterday', '', null, undefined])('leaves out a time that can’t be read: %j', (time) => {
  expect(formatAgentTime(time)).toBe('')
})
