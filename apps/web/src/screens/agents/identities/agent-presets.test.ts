/*
 * Checks how typed text leads to an agent id, which agents may be given access, and which run at
 * their provider alone. Known names are matched first, then text that is already a valid id is
 * kept, and the rest is turned into a short id.
 */
import { expect, it } from 'vitest'
import { AGENT_LABELS } from './agent-names.ts'
import { agentCanConnect, isHostedOnly, normaliseAgentId } from './agent-presets.ts'

// The long cases meet at 63 characters. 62 letters and " z" are cut right after the hyphen, which
// is then dropped, leaving 62. 129 letters are one too many for an id, so they are shortened like
// a name.
it.each([
  ['the id of a known agent', 'claude-orvane-tavra', 'claude-orvane-tavra'],
  ['its name, however it is spaced', '  Claude   Desktop ', 'claude-desktop-orvane-tavra'],
  ['a name that could be an id itself', 'Gemini', 'gemini-orvane-tavra'],
  ['a name that its apps share', 'Claude', 'claude-orvane-tavra'],
  ['such a name in small letters', 'chatgpt', 'chatgpt-orvane-tavra'],
  ['an id of an own agent', ' ResearchAgent ', 'ResearchAgent'],
  ['an id with every sign that it may have', 'team:agent_1.2-b', 'team:agent_1.2-b'],
  ['a name that nobody knows', 'My Agent (beta)', 'my-agent-beta'],
  ['a name with too little in it', 'a!', ''],
  ['a very long name', `x ${'y'.repeat(200)}`, `x-${'y'.repeat(61)}`],
  ['a name that is cut at a space', `${'y'.repeat(62)} z`, 'y'.repeat(62)],
  ['an id that is too long', 'y'.repeat(129), 'y'.repeat(63)],
  ['nothing', '  ', ''],
])('finds the agent that a person means with %s', (_about, typed, agentId) => {
  expect(normaliseAgentId(typed)).toBe(agentId)
})

it.each([
  ['an agent of their own', 'research-agent', true],
  ['an agent that runs at its provider', 'gemini-orvane-tavra', true],
  ['a known agent on their computer, before Shield is released', 'codex-orvane-tavra', false],
])('lets the owner give access to %s: %s, %s', (_about, agentId, canConnect) => {
  expect(agentCanConnect(agentId)).toBe(canConnect)
})

// The names come in the order of AGENT_LABELS, so a change of that order changes this list too.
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
