import { expect, it } from 'vitest'
import { isLocalAgentKey } from './agent-ids.ts'

it.each([
  ['codex', true],
  ['cursor', false],
  ['constructor', false],
  [['codex'], false],
])('says whether we can change the settings of the app %j', (name, canChange) => {
  expect(isLocalAgentKey(name)).toBe(canChange)
})
