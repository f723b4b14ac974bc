/*
 * Checks the texts that a stop ends with, calling the message functions directly instead of
 * rendering the hook.
 */
import type { TouchedItem } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { inTime } from '../../../lib/in-time.ts'
import { notStoppedMessage, stoppedMessage } from './use-stop-all.ts'

const ALL_STOPPED = 'All agents stopped. '
/**
 * Every slot holds the same object, which is enough because only the lengths of the lists count.
 */
const secrets = (count: number) => Array<TouchedItem>(count).fill({ itemId: 'rail' } as TouchedItem)

it.each([
  ['a log that can’t be read', 0, 0, false, 'All agents stopped. We couldn’t check which secrets they have touched.'],
  ['nothing touched', 0, 0, true, 'All agents stopped. Access is revoked and waiting requests are denied.'],
  ['two secrets touched', 2, 0, true, 'All agents stopped. 2 secrets need rotating.'],
  ['one known secret, and a vault that can’t be read', 1, 0, false, 'All agents stopped. 1 secret needs rotating.'],
  ['an item that has no flag', 1, 1, true, "Flagged 0 of 1; 1 couldn't be flagged (open them to check)"],
])('tells how a stop ended: %s', (_what, count, failed, isComplete, message) => {
  expect(stoppedMessage(ALL_STOPPED, { touched: secrets(count), flagged: [], isComplete }, failed)).toBe(message)
})

// One touched and two flagged make 3. With one failure, 3 - 1 = 2 count as flagged.
it('counts what an earlier stop has flagged, and never says that all are stopped where some are left', () => {
  const [touched, flagged] = [secrets(1), secrets(2)]
  expect(stoppedMessage(ALL_STOPPED, { touched, flagged, isComplete: true }, 1)).toMatch(/^Flagged 2 of 3; 1 /)
  expect(stoppedMessage('', { touched, flagged, isComplete: true }, 0)).toBe('3 secrets need rotating.')
  // An empty start comes back as it is, so nothing claims that access is revoked.
  expect(stoppedMessage('', { touched: [], flagged: [], isComplete: true }, 0)).toBe('')
})

it('asks once to try again, whatever kept the agents running', async () => {
  // The promise never settles, so the limit of 0 ms has to end it, and the catch keeps that error
  // as a value.
  const late = await inTime(new Promise(() => {}), 0).catch((error) => error)
  const unreachable = new Error("The server can't be reached. Check your connection and try again.")
  for (const failure of [late, unreachable, new Error('You are offline.'), null]) {
    // The lookahead is case-sensitive: it forbids "try again" within the reason but lets the
    // closing "Try again." through.
    expect(notStoppedMessage(failure)).toMatch(/^Agents weren't stopped: (?!.*try again).+\. Try again\.$/)
  }
})
