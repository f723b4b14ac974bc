/*
 * Each piece of work blocks the thread for 15 ms, longer than the 12 ms of a turn, so it uses up
 * its turn. Two `work` in a row would mean that nobody else ran in between.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { giveWay } from './give-way.ts'

it('lets others go first between any two pieces of long work, however many wait', async () => {
  const order: string[] = []
  async function work() {
    await giveWay()
    order.push('work')
    const endsAt = performance.now() + 15
    while (performance.now() < endsAt);
  }
  const working = Promise.all([work(), work(), work()])
  while (order.filter((what) => what === 'work').length < 3) {
    order.push('others')
    await nextTurn()
  }
  await working
  expect(order.join(' ')).not.toContain('work work')
})
