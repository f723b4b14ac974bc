/*
 * Checks that both approval switches read as off when absent or 0 and as on for 1, while an empty
 * text, a word or a leading blank throws.
 */
import { expect, it } from 'vitest'
import { agentApprovalCategoriesMode, strictAgentShieldMode } from './agent-settings.ts'

it.each([
  ['TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL', strictAgentShieldMode],
  ['TAVRA_AGENT_APPROVAL_CATEGORIES', agentApprovalCategoriesMode],
])('%s is on, off or a mistake that stops the start', (name, read) => {
  expect([read({}), read({ [name]: '0' }), read({ [name]: '1' })]).toEqual([false, false, true])
  for (const wrong of ['', 'true', 'yes', ' 1']) {
    expect(() => read({ [name]: wrong })).toThrow(`${name} must be 0 or 1`)
  }
})
