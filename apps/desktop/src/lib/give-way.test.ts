/*
 * Checks that long work on the one thread leaves room for other events between its pieces. Both
 * tests block the thread for 15 ms, longer than the 12 ms in which `giveWay` returns at once, so
 * the next call has to wait for its turn.
 */
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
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
  // Adds `others` once in each turn, so two pieces of work that ran in the same turn would stand
  // side by side as `work work`.
  while (order.filter((what) => what === 'work').length < 3) {
    order.push('others')
    await nextTurn()
  }
  await working
  expect(order.join(' ')).not.toContain('work work')
})

it('lets go first what arrives while the data of a socket is worked on', async () => {
  const server = createServer()
  await once(server.listen(0, '127.0.0.1'), 'listening')
  async function aConnection() {
    const near = connect((server.address() as AddressInfo).port, '127.0.0.1')
    const [[far]] = await Promise.all([once(server, 'connection'), once(near, 'connect')])
    return { near, far: far as Socket }
  }
  const [feed, other] = [await aConnection(), await aConnection()]
  const onData = vi.fn()
  other.near.on('data', onData)
  feed.far.write('records')
  await once(feed.near, 'data')
  // Nothing is awaited between this write and `giveWay`, so `onData` can only be called while
  // `giveWay` waits.
  other.far.write('click')
  const endsAt = performance.now() + 15
  while (performance.now() < endsAt);
  await giveWay()
  expect(onData).toHaveBeenCalled()
  for (const { near } of [feed, other]) near.destroy()
  server.close()
})
