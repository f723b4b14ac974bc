/*
 * Checks a known agent's shared name and the fallback to the id.
 */
import { expect, it } from 'vitest'
import { agentName } from './agent-names.ts'

it('calls an agent by its name, or by its id where it has none', () => {
  expect(agentName('claude-orvane-tavra')).toBe('Claude')
  expect(agentName('tax-helper')).toBe('tax-helper')
})
