/*
 * Checks the sentence for an environment variable and the one for a file, and that they keep the
 * order of the warnings.
 */
import { expect, it } from 'vitest'
import { warningSentences } from './warning-sentences.ts'

it('says how to remove what lets an app skip Shield', () => {
  expect(
    warningSentences([
      { kind: 'env', provider: 'anthropic', name: 'ANTHROPIC_API_KEY' },
      { kind: 'file', name: '~/auth.json' },
    ]),
  ).toEqual([
    'Remove the ANTHROPIC_API_KEY environment variable.',
    'Remove the file ~/auth.json, or run "opencode auth logout".',
  ])
})
