import { expect, it } from 'vitest'
import { formatAgentTime } from './agent-time.ts'

it('writes a time with its day and without its year', () => {
  expect(formatAgentTime(new Date(2026, 2, 5, 16, 7).getTime())).toMatch(/^5 Mar, 4:07\spm$/)
})

it.each(['yesterday', '', null, undefined])('leaves out a time that can’t be read: %j', (time) => {
  expect(formatAgentTime(time)).toBe('')
})
