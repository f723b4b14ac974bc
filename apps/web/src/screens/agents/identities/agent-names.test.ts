import { expect, it } from 'vitest'
import { AGENT_LABELS, agentName, isHostedOnly } from './agent-names.ts'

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
