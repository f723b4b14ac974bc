import { expect, it } from 'vitest'
import { AGENT_LABELS, agentName, formatAgentTime, isHostedOnly, verbOfEvent } from './agent-names.ts'

it('calls an agent by its name, or by its id where it has none', () => {
  expect(agentName('claude-orvane-tavra')).toBe('Claude Code')
  expect(agentName('tax-helper')).toBe('tax-helper')
})

it('knows which agents run at their provider', () => {
  expect(AGENT_LABELS.filter(([agentId]) => isHostedOnly(agentId)).map(([, name]) => name)).toEqual([
    'ChatGPT',
    'Cursor',
    'Grok',
    'Antigravity',
    'Gemini',
  ])
  expect(isHostedOnly('tax-helper')).toBe(false)
})

it.each([
  ['agent_velocity_paused', 'was refused (limit reached)'],
  ['approval required; source {"kind":"shield"}', 'had to ask first'],
  ['passport_never; source {"kind":"none"}', 'was refused'],
  ['not_tried_after_many_refusals; more', 'was refused too often and had to wait'],
  [null, 'was refused (limit reached)'],
])('speaks of a limit only where one was reached: %s', (detail, words) => {
  expect(verbOfEvent({ eventType: 'grant.consume_failed', detail })).toBe(words)
})

it('writes a time with its day and without its year', () => {
  expect(formatAgentTime(new Date(2026, 2, 5, 16, 7).getTime())).toMatch(/^5 Mar, 4:07\spm$/)
})

it.each(['yesterday', '', null, undefined])('leaves out a time that can’t be read: %j', (time) => {
  expect(formatAgentTime(time)).toBe('')
})
