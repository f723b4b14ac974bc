/*
 * Checks which names count as keys of `LOCAL_AGENTS`, and that this table covers the same apps as
 * `AI_APPS`.
 */
import { expect, it } from 'vitest'
import { AI_APPS, isLocalAgentKey, LOCAL_AGENTS } from './agent-ids.ts'

// Objects inherit "constructor", and `['codex']` would turn into "codex" as a property name.
it.each([
  ['codex', true],
  ['cursor', false],
  ['constructor', false],
  [['codex'], false],
])('says whether we can change the settings of the app %j', (name, canChange) => {
  expect(isLocalAgentKey(name)).toBe(canChange)
})

it('can connect every AI app that runs on the computer', () => {
  const onComputer = Object.entries(AI_APPS).flatMap(([id, { runs }]) => (runs === 'at its provider' ? [] : id))
  expect(new Set(Object.values(LOCAL_AGENTS).map(({ id }) => id))).toEqual(new Set(onComputer))
})
