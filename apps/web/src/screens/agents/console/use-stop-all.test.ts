/*
 * Checks the sentences that tell the owner how an attempt to stop every agent ended. Both message
 * functions are called directly, so no hook is rendered and no server is needed. Apostrophes
 * matter when a text is edited, since some messages use a curly one and others a straight one.
 */
import { expect, it } from 'vitest'
import { inTime } from '../../../lib/in-time.ts'
import { notStoppedMessage, stoppedMessage } from './use-stop-all.ts'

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

it('asks once to try again, whatever kept the agents running', async () => {
  // The inner promise never settles, so with a limit of 0 the value kept here is the error that
  // inTime itself rejects with.
  const late = await inTime(new Promise(() => {}), 0).catch((error) => error)
  const unreachable = new Error("The server can't be reached. Check your connection and try again.")
  for (const failure of [late, unreachable, new Error('You are offline.'), null]) {
    // The lookahead is case-sensitive: it bars a lower-case "try again" inside the reason but lets
    // the closing "Try again." pass. The unreachable error thus has to lose its " and try again."
    // before the fixed ending is added.
    expect(notStoppedMessage(failure)).toMatch(/^Agents weren't stopped: (?!.*try again).+\. Try again\.$/)
  }
})
