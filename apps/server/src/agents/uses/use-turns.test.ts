/*
 * Checks that three agents waiting at once get turns in three different rounds of the event loop,
 * counted by an immediate that reschedules itself.
 */
import { expect, it } from 'vitest'
import { createUseTurns } from './use-turns.ts'

it('lets everybody else go on between the turns of two agents', async () => {
  const nextTurn = createUseTurns()
  let round = 0
  let timer = setImmediate(function count() {
    round++
    timer = setImmediate(count)
  })
  const rounds = await Promise.all([1, 2, 3].map(() => nextTurn().then(() => round)))
  clearImmediate(timer)
  expect(new Set(rounds).size).toBe(3)
})
