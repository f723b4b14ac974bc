import { expect, it } from 'vitest'
import { stoppedMessage } from './use-stop-all.ts'

const rotation = { kind: 'rotation', id: 'rail', message: 'changed_elsewhere' } as const
const grant = { kind: 'grant', id: 'grant-1', message: 'offline' } as const

it.each([
  ['a log that can’t be read', null, [], 'All agents stopped. We couldn’t check which secrets they have touched.'],
  ['nothing touched', 0, [], 'All agents stopped. Access is revoked and waiting requests are denied.'],
  ['two secrets touched', 2, [], 'All agents stopped. 2 secrets need rotating.'],
  ['a grant that is left over', 1, [grant], 'All agents stopped. 1 secret needs rotating.'],
  ['an item that has no flag', 1, [rotation], "Flagged 0 of 1; 1 couldn't be flagged (open them to check)"],
])('tells how a stop ended: %s', (_what, touched, failures, message) => {
  const flagged = (touched ?? 0) - failures.filter(({ kind }) => kind === 'rotation').length
  expect(stoppedMessage({ revoked: 1, denied: 0, flagged, failures: [...failures] }, touched)).toBe(message)
})
